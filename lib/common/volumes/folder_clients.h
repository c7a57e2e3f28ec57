// Who goes on changing what a folder holds while it moves.
#pragma once

#include <string>

// Whoever has a file open goes on writing to it, also in a folder that has got another name. This cuts off the clients of shares
// that are known to lie in the folder, and gives others 10 seconds; false is logged: it is still in use.
bool EndClients(const std::string &folder, const std::string &now);

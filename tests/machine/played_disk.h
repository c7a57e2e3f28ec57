// A disk whose answers a test makes up.
#pragma once

#include <stdint.h>

#include <functional>

// Answers the ATA commands that the library sends to any file, from now on. It gets the command's four registers (command,
// LBA, feature, count) and fills the 512 bytes of one that reads; false refuses the command.
void PlayDisk(std::function<bool(const uint8_t *registers, uint8_t *data)> answer);

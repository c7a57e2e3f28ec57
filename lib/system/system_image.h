// What a system image says about itself, and what its platform's name tells where it doesn't.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>

// The first line of a file in the image's information folder. What it is for goes into the log.
std::optional<std::string> ImageInformation(const char *root, const char *file, const char *what);
std::optional<int> ImageNumber(const char *root, const char *file, const char *what);

bool BeginsWithOneOf(const char *platform, std::initializer_list<const char *> prefixes);

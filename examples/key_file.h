#pragma once

#include <string>

// The key with which clients log in at a server: one line of 64 characters in a file.

// Throws for a file that can't be read, or has something else.
std::string ReadKeyFile(const std::string& path);
// A missing file gets a random key, and only its owner can read it.
std::string ReadOrMakeKeyFile(const std::string& path);

// Converts the arguments of main().
#pragma once

#include <string>
#include <vector>

// Passwords among them are gone from the list of processes afterwards, which everybody on the machine can read.
std::vector<std::string> takeArguments(int count, char** words);

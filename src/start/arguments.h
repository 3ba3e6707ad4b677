#pragma once

#include <string>
#include <vector>

// Returns the arguments of main(), and removes passwords from the system's list of processes.
std::vector<std::string> takeArguments(int count, char** words);

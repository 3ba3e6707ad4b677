// Converts the arguments of main().
#pragma once

#include <string>
#include <vector>

// Removes passwords in the arguments from the list of processes, which all users of the machine can read.
std::vector<std::string> takeArguments(int count, char** words);

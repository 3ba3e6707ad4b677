// The calling thread's stack in a readable form, for reports of internal errors.
#pragma once

#include <string>
#include <vector>

// One line a call, the innermost first: the routine with the offset in it, and the program file with the address in
// it, which addr2line turns into source file and line.
std::vector<std::string> stackLines();
std::string stackText(); // the same lines, each with a line break and two blanks before it

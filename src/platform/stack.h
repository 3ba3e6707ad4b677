// The calling thread's stack in readable form, for reports of internal errors, and the routines of the program.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// A call in each line, the innermost first: the routine and offset, and the program file and address for addr2line.
std::vector<std::string> stackLines();
std::string stackText(); // the same lines, each with a line break and two blanks before it

struct ProgramRoutine {
    std::uintptr_t address; // in the program file, as in the lines above
    std::size_t size;
    std::string name;
};
std::vector<ProgramRoutine> programRoutines(); // sorted by address; empty: the file has no symbols or cannot be read

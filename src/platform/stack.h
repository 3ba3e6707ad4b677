// The calling thread's stack in readable form, and the routines of the program.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// A call in each line, the innermost first: the routine and offset, and the program file and address for addr2line.
std::vector<std::string> stackLines();
std::string stackText(); // the same lines

struct ProgramRoutine {
    std::uintptr_t address; // in the program file
    std::size_t size;
    std::string name;
};
std::vector<ProgramRoutine> programRoutines(); // sorted by address; empty: the file has no symbols

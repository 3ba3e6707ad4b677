// The calling thread's stack in a readable form, for reports of internal errors, and the program's routines.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// One line a call, the innermost first: the routine with the offset in it, and the program file with the address in
// it, which addr2line turns into source file and line.
std::vector<std::string> stackLines();
std::string stackText(); // the same lines, each with a line break and two blanks before it

struct ProgramRoutine {
    std::uintptr_t address; // in the program file, as the lines above tell it
    std::size_t size;
    std::string name;
};
std::vector<ProgramRoutine> programRoutines(); // by address; empty: the file has no symbols or cannot be read

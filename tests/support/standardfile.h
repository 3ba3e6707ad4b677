// Replaces standard input, output or errors by another open file within a scope.
#pragma once

#include <unistd.h>

#include <cstdio>

class StandardFile
{
public:
    StandardFile(int standard, int other) : standard(standard), saved(dup(standard))
    {
        std::fflush(stdout);
        dup2(other, standard);
    }
    ~StandardFile()
    {
        dup2(saved, standard);
        close(saved);
    }
    StandardFile(const StandardFile&) = delete;
    StandardFile& operator=(const StandardFile&) = delete;

private:
    const int standard, saved;
};

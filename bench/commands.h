// Common parts of benchmarks that run a server in their own process and give it commands.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <string>

#include "bench.h"
#include "command/rc.h"
#include "session/smruncommand.h"

inline void must(bool holds, const std::string& what)
{
    if (holds) return;
    std::fprintf(stderr, "failed: %s\n", what.c_str());
    std::_Exit(1);
}

inline void command(const std::string& text)
{
    std::string answer;
    const int rc = smExecuteCommand({"JOE", text, 200, [&](std::string_view line) { answer += line; }});
    must(rc == RC_OK, text + "\n" + answer);
}

inline void run(const std::string& line) // runs a shell command; shows its output if it fails
{
    std::string said;
    FILE* const shell = popen((line + " 2>&1").c_str(), "r");
    must(shell, line);
    for (int next = std::fgetc(shell); next != EOF; next = std::fgetc(shell)) said += static_cast<char>(next);
    must(pclose(shell) == 0, line + "\n" + said);
}

inline void printBesideDd(const char* what, double megabytes, double korbSeconds, double ddSeconds)
{
    std::printf("%-12s korb %6.0f MB/s   dd %6.0f MB/s   %3.0f %%\n", what, megabytes / korbSeconds,
                megabytes / ddSeconds, ddSeconds / korbSeconds * 100);
}

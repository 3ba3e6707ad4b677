// The file that a trace is written to. When it is full, it goes on behind its first 64 KB, over its oldest lines; what
// was written last then ends with a marked line. Every line is with the system when append() returns.
#pragma once

#include <string_view>

#include "platform/file.h"

inline constexpr std::string_view traceTitle = "This trace begins on"; // stands in the first line of every trace

class TraceFile
{
public:
    [[nodiscard]] int open(const std::string& path, std::uint64_t maxBytes); // 0: no limit; EEXIST: this is no trace
    [[nodiscard]] int append(std::string lines);
    [[nodiscard]] int sync() { return file.sync(); } // may run beside append()
    const std::string& path() const { return file.path(); }

private:
    [[nodiscard]] int startOver();

    File file;
    std::uint64_t limit = 0;
    std::uint64_t position = 0;  // where the next line goes
    std::uint64_t startSize = 0; // of the lines that stay
    bool isOver = false;         // older lines stand behind the position
};

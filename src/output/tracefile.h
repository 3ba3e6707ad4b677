// The file of a trace. When it is full, writing continues after its first 64 KB and replaces the oldest lines.
#pragma once

#include <string_view>

#include "platform/file.h"

inline constexpr std::string_view traceTitle = "This trace begins on"; // part of every trace's first line

class TraceFile
{
public:
    [[nodiscard]] int open(const std::string& path, std::uint64_t maxBytes); // EEXIST: the file is no trace
    [[nodiscard]] int append(std::string lines);
    [[nodiscard]] int sync() { return file.sync(); } // may run at the same time as append()
    const std::string& path() const { return file.path(); }

private:
    [[nodiscard]] int startOver();

    File file;
    std::uint64_t limit = 0;
    std::uint64_t position = 0;  // the end of the newest line
    std::uint64_t startSize = 0; // size of the lines that are never replaced
    bool isOver = false;         // older lines follow the position
};

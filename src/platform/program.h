// A program that this process starts, without a shell, and talks to by lines.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

class Program
{
public:
    Program() = default;
    ~Program() { end(0); }
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;

    // Results are 0 or the system's error number.
    [[nodiscard]] int start(const std::string& path);
    // EPIPE: the program reads no more.
    [[nodiscard]] int write(std::string_view text);
    // Reads one line without its line end, cut to `longest`. ETIMEDOUT: nothing has come in time; EPIPE: the program
    // writes no more.
    [[nodiscard]] int readLine(std::string& line, std::size_t longest, std::uint32_t milliseconds);
    // Closes the program's input, and waits at most this time until the program has ended. It is never killed.
    void end(std::uint32_t milliseconds);
    bool isRunning() const { return process > 0; }

private:
    int process = 0, input = -1, output = -1;
    std::string said{};
};

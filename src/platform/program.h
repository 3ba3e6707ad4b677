// Another program that this process starts and talks to by lines, through pipes to its standard input and output. The
// file is started directly, without a shell.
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
    // EPIPE: the program has ended.
    [[nodiscard]] int write(std::string_view text);
    // Reads one line without its line end, cut to `longest`, and drops what follows. ETIMEDOUT: nothing has come in
    // time; EPIPE: the program has ended. Text without a line end counts as a line when nothing more comes in time.
    [[nodiscard]] int readLine(std::string& line, std::size_t longest, std::uint32_t milliseconds);
    // Closes the program's input and waits at most this time for its end. The program is never killed.
    void end(std::uint32_t milliseconds);
    bool isRunning() const { return process > 0; }

private:
    int process = 0, input = -1, output = -1; // the program's process id, and pipes to and from it
    std::string said{};
};

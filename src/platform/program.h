// Another program that this process starts and talks with by lines: its standard input and output are pipes to here. It
// is started as the file that it is, without a shell.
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

    // Each 0 or the system's error number.
    [[nodiscard]] int start(const std::string& path);
    // What the program has said and nobody has read is forgotten: the next line answers this. EPIPE: it has ended.
    [[nodiscard]] int write(std::string_view text);
    // One line, without its end, and cut where it is too long. ETIMEDOUT: not yet; EPIPE: it has ended. A program that
    // leaves out the end of a line is understood when it says nothing more for that time.
    [[nodiscard]] int readLine(std::string& line, std::size_t longest, std::uint32_t milliseconds);
    // Its input ends, and it has so long to end, too; it is never killed.
    void end(std::uint32_t milliseconds);
    bool isRunning() const { return process > 0; }

private:
    int process = 0, input = -1, output = -1; // as the program sees them
    std::string said{};
};

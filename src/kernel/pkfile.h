// Buffered files, for texts and small binary files. A relative name is completed with the folder of this instance.
//
//     PkFile file;
//     if (const int error = file.open("plan", "w")) ...
//     file.puts("first line\n");
//     if (const int error = file.close()) ...
//
// Errors are the system's numbers. The first error is kept until the file is closed. Use fileReplace for files that
// must never be half written.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

#include "platform/file.h"

class PkFile
{
public:
    PkFile() = default;
    ~PkFile(); // writes the rest of the buffer; an error is reported

    // "r" reads, "w" writes a new or emptied file, "a" appends.
    [[nodiscard]] int open(const std::string& name, const char* mode);
    [[nodiscard]] int close(); // the first error since the file was opened
    int error() const { return firstError; }

    bool gets(std::string& line);                  // reads a line, without its end; false: end of file, or an error
    std::size_t read(std::span<std::byte> buffer); // less than the buffer: the end, or an error
    int write(std::span<const std::byte> data);
    int puts(std::string_view text) { return write(std::as_bytes(std::span(text))); }

private:
    bool fill();
    void flush();

    File file;
    std::string buffer; // data that was read and not taken, from `next` on; or data to be written
    std::size_t next = 0;
    bool writes = false;
    int firstError = 0;
};

// Opens a file that browsers ask for.
[[nodiscard]] int pkFopenWebFile(PkFile& file, std::string_view language, std::string_view name);

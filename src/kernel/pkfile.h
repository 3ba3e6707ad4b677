// Buffered files, for texts and small binary files. A relative name lies in the folder of this instance.
//
//     pkFile file;
//     if (const int error = file.open("plan", "w")) ...
//     file.puts("first line\n");
//     if (const int error = file.close()) ...
//
// Errors are the system's numbers. The first one stays until the file is closed: whoever reads or writes on and on gets
// it from close, and need not look before. What must never be half written is replaced whole by fileReplace.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

#include "platform/file.h"

class pkFile
{
public:
    pkFile() = default;
    ~pkFile(); // writes what is left, and says so when that fails

    // "r" reads, "w" writes a new or emptied file, "a" adds at the end, unless the file is somebody else's.
    [[nodiscard]] int open(const std::string& name, const char* mode);
    [[nodiscard]] int close(); // the first error since the file was opened
    int error() const { return firstError; }

    bool gets(std::string& line);                  // without its end; false: there is none, or an error
    std::size_t read(std::span<std::byte> buffer); // less than the buffer: the end, or an error
    int write(std::span<const std::byte> data);
    int puts(std::string_view text) { return write(std::as_bytes(std::span(text))); }
    int seek(std::uint64_t offset);

private:
    bool fill();
    void flush();

    File file;
    std::string buffer; // read and not taken yet, from next on; or written and not in the file yet
    std::size_t next = 0;
    bool writes = false;
    int firstError = 0;
};

// Files for browsers, whose names come from outside: what would lead out of their folder does not exist. Images lie in
// "webimage", pages and scripts in "webhelp" or its folder for the language.
[[nodiscard]] int pkFopenWebFile(pkFile& file, std::string_view language, std::string_view name);

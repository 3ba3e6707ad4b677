// Modules that are loaded while the program runs, such as those that come with a device.
#pragma once

#include <span>
#include <string>

// Whether only the system's administrator, or the user of this program, can have made and changed the file.
bool moduleIsSafe(const std::string& file);

class Module
{
public:
    Module() = default;
    ~Module() { close(); } // nobody may call its routines any more
    Module(Module&& other) noexcept;
    Module& operator=(Module&& other) noexcept;

    // Loads the file and finds the routines by their names, all or nothing: an empty text, or what went wrong.
    [[nodiscard]] std::string open(const std::string& file, std::span<const char* const> names,
                                   std::span<void*> routines);
    void close();
    void keep() { handle = nullptr; } // loaded until the process ends

private:
    void* handle = nullptr;
};

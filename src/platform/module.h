// Shared libraries that are loaded at run time, such as those that come with a device.
#pragma once

#include <span>
#include <string>

// Whether only the system's administrator or the user of this program can have written the file.
bool moduleIsSafe(const std::string& file);

class Module
{
public:
    Module() = default;
    ~Module() { close(); } // the module's routines must not be called afterwards
    Module(Module&& other) noexcept;
    Module& operator=(Module&& other) noexcept;

    // Loads the file and finds all named routines, or none. The result is empty, or an error text.
    [[nodiscard]] std::string open(const std::string& file, std::span<const char* const> names,
                                   std::span<void*> routines);
    void close();
    void keep() { handle = nullptr; } // the module stays loaded until the process ends

private:
    void* handle = nullptr;
};

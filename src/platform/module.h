// Shared libraries that are loaded at run time.
#pragma once

#include <span>
#include <string>

// Whether the file belongs to root or to this program's user, and only its owner may write it.
bool moduleIsSafe(const std::string& file);

class Module
{
public:
    Module() = default;
    ~Module() { close(); }
    Module& operator=(Module&& other) noexcept;

    // Loads the file and finds all named routines, or none. The result is empty, or an error text.
    [[nodiscard]] std::string open(const std::string& file, std::span<const char* const> names,
                                   std::span<void*> routines);
    void close();
    void keep() { handle = nullptr; } // the module stays loaded

private:
    void* handle = nullptr;
};

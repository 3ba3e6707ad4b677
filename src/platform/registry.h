// The registry: a text file that says where each server and storage agent of this machine has its files:
//
//     [Server/server1]
//     Path = /var/lib/korb/server1
#pragma once

#include <string>
#include <string_view>
#include <vector>

class Registry
{
public:
    // 0 or the system's error number. A missing file is an empty registry.
    [[nodiscard]] int open(const std::string& name);
    std::string value(std::string_view key, std::string_view name, std::string_view otherwise = {}) const;
    bool has(std::string_view key) const;
    void set(std::string_view key, std::string_view name, std::string_view value);
    [[nodiscard]] int save() const; // keeps comments and the order of lines

private:
    std::size_t findKey(std::string_view key) const;
    std::size_t findName(std::size_t keyLine, std::string_view name) const;

    std::string file;
    std::vector<std::string> lines;
};

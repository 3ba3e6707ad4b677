// VOLRANGE and VOLLIST of the commands on volumes in libraries.
#pragma once

#include <string>
#include <vector>

#include "command/admchange.h"

struct VolumeSelection {
    std::vector<std::string> names{}; // a list, or
    std::string prefix{}, suffix{};   // all names of this length with a number between them
    std::uint64_t low = 0, high = 0;
    std::size_t length = 0; // 0: no range

    bool isGiven() const { return !names.empty() || length; }
    bool contains(const std::string& name) const; // all when nothing is given
    std::uint64_t count() const;                  // of names
    std::string nameAt(std::uint64_t index) const;
};

// How a command reads them; a volume of its own excludes both.
struct VolumeOperands {
    std::string range{};
    std::vector<std::string> list{};
    std::vector<AdmKeyword> keywords();
    [[nodiscard]] AdmRc read(const admCmdDesc& cmd, const std::string& volume, VolumeSelection& selection);
};

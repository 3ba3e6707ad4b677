// The operands VOLRANGE and VOLLIST of commands on library volumes.
#pragma once

#include <string>
#include <vector>

#include "command/admchange.h"

struct VolumeSelection {
    std::vector<std::string> names{}; // either a list of names,
    std::string prefix{}, suffix{};   // or names of the same length: prefix, number, suffix
    std::uint64_t low = 0, high = 0;
    std::size_t length = 0; // 0: no range

    bool isGiven() const { return !names.empty() || length; }
    bool contains(const std::string& name) const; // without a selection: all names
    std::uint64_t count() const;
    std::string nameAt(std::uint64_t index) const;
};

// Reads VOLRANGE and VOLLIST.
struct VolumeOperands {
    std::string range{};
    std::vector<std::string> list{};
    std::vector<AdmKeyword> keywords();
    [[nodiscard]] AdmRc read(const AdmCmdDesc& cmd, const std::string& volume, VolumeSelection& selection);
};

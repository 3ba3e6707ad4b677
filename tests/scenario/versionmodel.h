// The versions that must exist after clients have stored, changed and deleted files.
#pragma once

#include <cstdint>
#include <map>
#include <string>

// Keeps an in-memory record of the versions that storing, deactivating, rebinding and removing
// files leave behind, and describes how two such records differ. Version::rule is an index into
// rules. Storing, deactivating and rebinding a backup version end by trimming the inactive
// versions of its name as the rule demands, while archives are left alone. A test can hold what it
// found in one Model and what it expects in another, and compare them with == or differences.
struct Rule { // of a management class
    const char* name;
    std::size_t existing, deleted; // number of inactive versions kept
};
inline constexpr std::size_t noLimit = SIZE_MAX;
inline constexpr Rule rules[] = {{"DEFAULT", noLimit, noLimit}, {"FEW", 1, 1}};

struct Version {
    std::string name{};
    std::uint64_t size = 0;
    bool isArchive = false, isActive = false;
    int rule = 0;
    bool operator==(const Version&) const = default;
};
class Model // versions by their numbers, in the order in which they were stored
{
public:
    void store(std::uint32_t number, const Version& version)
    {
        // The old active version must be found before the new one is in the map, or findActive
        // could return the new one.
        if (!version.isArchive) replaceActive(version);
        versions[number] = version;
        if (!version.isArchive) trim(version.name, rules[version.rule].existing);
    }
    void deactivate(const std::string& name)
    {
        // The name must have an active version.
        Version& active = *findActive(name);
        active.isActive = false;
        trim(name, rules[active.rule].deleted);
    }
    void rebind(const std::string& name, int rule)
    {
        for (auto& [number, version] : versions)
            if (!version.isArchive && version.name == name) version.rule = rule;
        // Without an active version the file counts as deleted, so the limit for deleted files
        // applies.
        trim(name, findActive(name) ? rules[rule].existing : rules[rule].deleted);
    }
    void remove(std::uint32_t number)
    {
        // A copy, since the name is needed after the erase; at throws for an unknown number.
        const Version removed = versions.at(number);
        versions.erase(number);
        if (!removed.isActive) return;
        // The newest backup left takes over: of 1, 2 and 3, removing the active 3 makes 2 active.
        for (auto each = versions.rbegin(); each != versions.rend(); ++each)
            if (!each->second.isArchive && each->second.name == removed.name) {
                each->second.isActive = true;
                return;
            }
    }
    Version* findActive(const std::string& name)
    {
        for (auto& [number, version] : versions)
            if (version.isActive && version.name == name) return &version;
        return nullptr;
    }
    bool operator==(const Model&) const = default;

    std::map<std::uint32_t, Version> versions;

private:
    void replaceActive(const Version& by)
    {
        Version* const active = findActive(by.name);
        // When a deleted file is stored again, its older versions keep their rule even if the new
        // version has another.
        if (!active) return;
        active->isActive = false;
        if (active->rule == by.rule) return;
        for (auto& [number, version] : versions)
            if (!version.isArchive && version.name == by.name) version.rule = by.rule;
    }
    void trim(const std::string& name, std::size_t most)
    {
        // Goes from the newest to the oldest, so the oldest are lost. With FEW, storing 3 after 1
        // and 2 keeps 2 and erases 1. erase returns the successor, from which the next step back
        // reaches the predecessor.
        for (auto each = versions.end(); each != versions.begin();) {
            --each;
            const Version& version = each->second;
            if (version.isArchive || version.isActive || version.name != name) continue;
            if (most == 0)
                each = versions.erase(each);
            else
                most--;
        }
    }
};

// A number that both models hold with different contents gives two lines, one from either pass;
// equal models give an empty text.
inline std::string differences(const Model& there, const Model& expected)
{
    std::string text;
    const auto show = [&](const Model& model, const Model& other, const char* what) {
        for (const auto& [number, version] : model.versions) {
            const auto found = other.versions.find(number);
            if (found != other.versions.end() && found->second == version) continue;
            text += std::string(what) + ": " + std::to_string(number) + " " + version.name + ", " +
                    std::to_string(version.size) + " bytes, " + rules[version.rule].name +
                    (version.isArchive  ? ", archive"
                     : version.isActive ? ", active"
                                        : ", inactive") +
                    "\n";
        }
    };
    show(there, expected, "there");
    show(expected, there, "expected");
    return text;
}

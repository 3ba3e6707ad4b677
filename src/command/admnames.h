// Lists of names in commands: whole names, patterns and, among nodes, node groups.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "command/admdirectory.h"
#include "command/operands.h"

struct AdmNames {
    std::set<std::string, std::less<>> names{}; // in capitals
    std::vector<std::string> patterns{};        // encoded

    bool fits(std::string_view name) const;
    std::string prefix() const; // with which everything begins that fits
};
AdmNames admNames(const std::vector<std::string>& items); // none: everything
AdmNames admNames(const std::string& item);
// The same of nodes, where node groups stand for their members.
[[nodiscard]] AdmRc admReadNodeNames(const admCmdDesc& cmd, const std::vector<std::string>& items, AdmNames& names);

// Tells of a name that has no such object. Whoever does not watch the command hears that it has failed, though it goes
// on with the others.
void admPassOver(const admCmdDesc& cmd, Message<Text, Text> message, const std::string& name);

// Gives the work each entry that fits, by name, until it answers false. The directory is read in pieces, so the work
// may take its time.
template <typename Entry, typename Work>
void admForEach(const Directory<Entry>& directory, const AdmNames& wanted, Work work)
{
    constexpr std::size_t piece = 100;
    if (wanted.patterns.empty()) {
        for (const std::string& name : wanted.names)
            if (const auto entry = directory.find(name); entry && !work(*entry)) return;
        return;
    }
    const std::string prefix = wanted.prefix();
    for (std::string next = prefix;;) {
        const auto entries = directory.from(next, piece);
        for (const auto& entry : entries) {
            if (!entry->name.starts_with(prefix)) return;
            if (wanted.fits(entry->name) && !work(*entry)) return;
        }
        if (entries.size() < piece) return;
        next = entries.back()->name + '\0';
    }
}

AdmRc admNothingFits(const admCmdDesc& cmd); // says so: RC_NOTFOUND

// The names of the entries that fit. None: says so, and answers RC_NOTFOUND; a whole name that is not there is missed
// by the message, which has the command and the name as inserts.
template <typename Entry>
[[nodiscard]] AdmRc admFind(const admCmdDesc& cmd, const Directory<Entry>& directory, const AdmNames& wanted,
                            Message<Text, Text> missing, std::vector<std::string>& found)
{
    for (const std::string& name : wanted.names)
        if (!directory.find(name)) return admReply(cmd, 1, {{1, missing, RC_NOTFOUND}}, name);
    admForEach(directory, wanted, [&found](const Entry& entry) {
        found.push_back(entry.name);
        return true;
    });
    return found.empty() ? admNothingFits(cmd) : RC_OK;
}
// Nodes of a list, with those of its node groups.
[[nodiscard]] AdmRc admFindNodes(const admCmdDesc& cmd, const std::vector<std::string>& items,
                                 std::vector<std::string>& found);
// The same, but names that are no nodes are told and passed over.
[[nodiscard]] AdmRc admFindKnownNodes(const admCmdDesc& cmd, const std::vector<std::string>& items,
                                      std::vector<std::string>& found);

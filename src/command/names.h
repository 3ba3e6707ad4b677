// Lists of names in commands: whole names, patterns and, among nodes, node groups.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/accounts.h"
#include "command/operands.h"

struct AdmNames {
    std::set<std::string, std::less<>> names{}; // in capitals
    std::vector<std::string> patterns{};        // encoded

    bool fits(std::string_view name) const;
    std::string prefix() const; // the beginning that all matching names have in common
};
AdmNames admNames(const std::vector<std::string>& items); // without items every name fits
AdmNames admNames(const std::string& item);
// As admNames, for nodes; a node group stands for its members.
[[nodiscard]] AdmRc admReadNodeNames(const AdmCmdDesc& cmd, const std::vector<std::string>& items, AdmNames& names);

// Reports a name that no object has. Scripts and schedules see a failure.
void admReportUnknownName(const AdmCmdDesc& cmd, Message<Text, Text> message, const std::string& name);

// Calls `work` for each matching entry, sorted by name, until `work` returns false. No latch is held during the calls.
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

AdmRc admNothingFits(const AdmCmdDesc& cmd); // reports that no object matches; RC_NOTFOUND

// Finds the names of the matching entries. RC_NOTFOUND, after a message: no entry matches, or a name in the list has no
// entry, which `missing` reports.
template <typename Entry>
[[nodiscard]] AdmRc admFind(const AdmCmdDesc& cmd, const Directory<Entry>& directory, const AdmNames& wanted,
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
// Finds the nodes of a list, and the members of its node groups.
[[nodiscard]] AdmRc admFindNodes(const AdmCmdDesc& cmd, const std::vector<std::string>& items,
                                 std::vector<std::string>& found);
// As admFindNodes, but names that are no nodes are reported and skipped.
[[nodiscard]] AdmRc admFindKnownNodes(const AdmCmdDesc& cmd, const std::vector<std::string>& items,
                                      std::vector<std::string>& found);

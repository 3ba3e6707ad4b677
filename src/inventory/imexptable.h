// Repairs the entries by which expiration finds objects.
#pragma once

#include <cstdint>
#include <vector>

#include "inventory/imexpire.h"

// Corrects the entries of these nodes in a thread, and deletes the remains of objects that have lost their own rows. No
// expiration can run meanwhile.
ImExpirationRc imVerifyExpirationTable(std::uint32_t firstNode, std::uint32_t lastNode);

enum class ImEventDates { unused, used, restored }; // whether the retention of archives can begin with an event
struct ImExpirationRepair {
    bool isOfArchives = false;
    bool fix = false;
    ImEventDates events = ImEventDates::used; // restored: an archive without a retention start gets its entry's date
    std::vector<std::uint32_t> nodes{};       // empty: all
};
// Begins a background process, which checks the entries, and whether objects lack an entry.
[[nodiscard]] ProcRc imRepairExpiration(const ImExpirationRepair& wanted, ProcessNumber& process);

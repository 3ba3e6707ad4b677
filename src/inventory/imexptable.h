// Repairs the entries by which expiration finds objects. A wrong entry would let an object expire too early or never.
#pragma once

#include <cstdint>
#include <vector>

#include "inventory/imexpire.h"

// Corrects the entries of these nodes in a thread, and deletes the rest of objects that have lost their own rows. No
// expiration can run meanwhile. The results are written to the server's output.
ImExpirationRc imVerifyExpirationTable(std::uint32_t firstNode, std::uint32_t lastNode);

enum class ImEventDates { unused, used, restored }; // whether the retention of archives can begin with an event
struct ImExpirationRepair {
    bool isOfArchives = false; // false: of backups
    bool fix = false;
    ImEventDates events = ImEventDates::used; // restored: archives get the date of their entry
    std::vector<std::uint32_t> nodes{};       // empty: all
};
// Begins a background process, which checks the entries first, and then whether objects lack an entry.
[[nodiscard]] ProcRc imRepairExpiration(const ImExpirationRepair& wanted, ProcessNumber& process);

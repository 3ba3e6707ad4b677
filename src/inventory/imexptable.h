// The repair of the entries by which expiration finds what can expire. Each has to fit the object that it stands for: a
// wrong one would let the object go too early, or never.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "inventory/imexpire.h"

// Puts all entries of these nodes right, and deletes what is left of objects that are lost. It counts as an expiration
// and reports to the server's own output.
ImExpirationRc imVerifyExpirationTable(std::uint32_t firstNode, std::uint32_t lastNode);

enum class ImEventDates { unused, used, restored }; // whether the retention of some archives begins with an event
struct ImExpirationRepair {
    bool isOfArchives = false; // else of backups
    bool fix = false;
    ImEventDates events = ImEventDates::used; // restored: archives get the date with which their entry begins
    std::vector<std::uint32_t> nodes{};       // none: all
};
// As a background process: first the entries, then the objects that have none.
[[nodiscard]] ProcRc imRepairExpiration(const ImExpirationRepair& wanted, ProcessNumber& process);

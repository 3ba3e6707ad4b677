// The tables at the end of a backup set: for each node's part one with its objects, and a last one with all volumes and
// the places of the parts and their tables.
#pragma once

#include <deque>

#include "bitfile/bfgenset.h"
#include "inventory/imobjectset.h"
#include "movement/backupset.h"

inline constexpr std::uint8_t setFormatLevel = 4; // fixed: stored

struct BackupSetPart { // a node's part of the set, while it is written
    const BackupSetNode& node;
    std::uint64_t items = 0, failed = 0;
    BfSetPlace begin{};
    TocEntries contents{};
    BfSetPlace ofContents{}; // begin of its table; no position: it has none
};

// Writes the tables behind the last part. To be called when the output is settled. ssNoSpace: the set is complete, but
// lacks some of the tables. `parts` are in the order of the set's nodes.
[[nodiscard]] SsRc writeSetContents(BfSetOutput& output, const std::string& deviceClass, const ImObjectSet& set,
                                    std::deque<BackupSetPart>& parts);

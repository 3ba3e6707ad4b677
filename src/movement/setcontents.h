// The tables at the end of a backup set: for each node's part a table of its objects, and then a table of all volumes,
// which also has the places of the parts and of their tables.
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
    BfSetPlace ofContents{}; // where its table begins; no position: it has no table
};

// Writes the tables behind the last part. Call it after BfSetOutput::settle(). ssNoSpace: the set is complete, but
// lacks some of the tables. `parts` are in the order of the set's nodes.
[[nodiscard]] SsRc writeSetContents(BfSetOutput& output, const std::string& deviceClass, const ImObjectSet& set,
                                    std::deque<BackupSetPart>& parts);

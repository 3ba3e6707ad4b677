// The tables at the end of a backup set, for who has only its volumes: what is in each node's part, and last of all the
// volumes, and where the parts and their tables begin. That is found from the end of the last volume.
#pragma once

#include <deque>

#include "bitfile/bfgenset.h"
#include "inventory/imobjectset.h"
#include "movement/backupset.h"

inline constexpr std::uint8_t setFormatLevel = 4; // fixed: stored

struct BackupSetPart { // of a node, as it is written
    const BackupSetNode& node;
    std::uint64_t items = 0, failed = 0;
    BfSetPlace begin{};
    TocEntries contents{};
    BfSetPlace ofContents{}; // where their table begins; nowhere when it has no entries
};

// Once the stream is settled. ssNoSpace: the set is whole, and does without some of them. Each part belongs to the node
// of the set at the same place.
[[nodiscard]] SsRc writeSetContents(BfSetOutput& output, const std::string& deviceClass, const ImObjectSet& set,
                                    std::deque<BackupSetPart>& parts);

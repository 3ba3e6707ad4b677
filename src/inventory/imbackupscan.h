// What became of the backups of a filespace between two moments: a client compares that with what it has restored from
// an image. A version is the current one from when it was stored until it is deactivated.
#pragma once

#include "inventory/imbackupquery.h"

struct ImChangesWanted {
    std::uint32_t node = 0, fs = 0;
    ImBackupTypes types = ImBackupTypes::files;
    Date from{}, to{};
    bool removed = true; // names that had a current version at the first date and have none at the second
    bool stored = true;  // versions that came after the first date and are the current ones at the second
};

class ImBackupScan // used as an ImBackupQuery is
{
public:
    ImBackupScan(tmTxnDesc* txn, ImReader reader, ImChangesWanted wanted);
    // imEnd; imNotAuthorized: it is for those who may see everything in the filespace.
    [[nodiscard]] ImRc next();
    bool isRemoved() const { return !found.id; } // then there are only its names and its type
    const BackupObject& row() const { return found; }
    bool pause(); // false: it keeps its lock to its end

private:
    [[nodiscard]] ImRc begin();
    [[nodiscard]] ImRc checkReader() const;
    [[nodiscard]] ImRc openNext();
    [[nodiscard]] ImRc nextOfInactive();
    [[nodiscard]] ImRc nextOfActive();
    bool isNew(const BackupObject& version) const;
    [[nodiscard]] ImRc readVersions(bool& isGone);
    [[nodiscard]] ImRc hasActiveVersion(bool& has);

    tmTxnDesc* const txn;
    const ImReader reader;
    const ImChangesWanted wanted;
    std::optional<ImFsLocked> locked;
    std::vector<ImObject> types; // that are still to come, the next one last
    ImState state = ImState::active;
    ImObject type = ImObject::any;
    bool hasEnded = false;
    ImBackupRows rows;
    const BackupObject* ahead = nullptr; // the first version of the next name
    BackupObject found;
};

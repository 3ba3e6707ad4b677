// Finds out how the backups in a filespace changed between two dates. A version is current from its storing to its
// deactivation.
#pragma once

#include "inventory/imbackupquery.h"

struct ImChangesWanted {
    std::uint32_t node = 0, fs = 0;
    ImBackupTypes types = ImBackupTypes::files;
    Date from{}, to{};
    bool removed = true; // names with a current version at the first date, and none at the second
    bool stored = true;  // versions stored since the first date and current at the second
};

class ImBackupScan // used like ImBackupQuery
{
public:
    ImBackupScan(TmTxnDesc* txn, ImReader reader, ImChangesWanted wanted);
    // imNotAuthorized: the reader may not see the whole filespace.
    [[nodiscard]] ImRc next();
    bool isRemoved() const { return !found.id; } // true: row() has the name, but no version
    const BackupObject& row() const { return found; }
    bool pause(); // false: the scan keeps its lock until the end

private:
    [[nodiscard]] ImRc begin();
    [[nodiscard]] ImRc checkReader() const;
    [[nodiscard]] ImRc openNext();
    [[nodiscard]] ImRc nextOfInactive();
    [[nodiscard]] ImRc nextOfActive();
    bool isNew(const BackupObject& version) const;
    [[nodiscard]] ImRc readVersions(bool& isGone);
    [[nodiscard]] ImRc hasActiveVersion(bool& has);

    TmTxnDesc* const txn;
    const ImReader reader;
    const ImChangesWanted wanted;
    std::optional<ImFsLocked> locked;
    std::vector<ImObject> types; // still to be read, in reverse order
    ImState state = ImState::active;
    ImObject type = ImObject::any;
    bool hasEnded = false;
    ImBackupRows rows;
    const BackupObject* ahead = nullptr; // the first version of the next name
    BackupObject found;
};

// What libraries must know of volumes before they touch them.
#pragma once

#include <set>

#include "device/mms/mms.h"

bool MmsKnowsVolumes(); // false: a start mode, which has files in the place of tables
// Whether somebody may count on what is on it, or that cannot be found out now. Waits for whoever is about to take or
// give up the volume, so never ask while the libraries are locked.
bool MmsIsVolumeUsed(const std::string& volume);
// Where people have put it, if they have told the server; for those who are to bring it.
std::string MmsLocationOf(const std::string& volume);
// Those of its pools and of its volume history that belong into the library.
[[nodiscard]] MmsRc MmsListUsedVolumes(const std::string& library, std::set<std::string>& volumes);

// What those know of volumes who store data on them.
struct MmsPools {
    // Whether somebody counts on what is on it, or that cannot be found out; without a transaction, in a start mode,
    // files tell. Until the transaction ends nobody else takes it, nor anybody at all unless the caller does.
    bool (*isUsed)(tmTxnDesc* txn, const std::string& volume, bool takes);
    std::string (*locationOf)(tmTxnDesc* txn, const std::string& volume);
    MmsRc (*list)(tmTxnDesc* txn, const std::string& library, std::set<std::string>& volumes); // of the pools there
};
extern const MmsPools mmsPools;

// What the code for libraries needs to know about the data on volumes.
#pragma once

#include <set>

#include "device/mms/mms.h"

bool mmsKnowsVolumes(); // false: the server runs without its database
// Whether data on the volume may be needed. Waits for transactions that take or give up the volume, so it must not be
// called while the libraries are locked.
bool mmsIsVolumeUsed(const std::string& volume);
// The volume's location, as administrators have recorded it.
std::string mmsLocationOf(const std::string& volume);
// Lists the library's volumes that hold data of this server.
[[nodiscard]] MmsRc mmsListUsedVolumes(const std::string& library, std::set<std::string>& volumes);

// Routines of the components that store data on volumes.
struct MmsPools {
    // Whether the volume is used; also true if that is unknown. The volume's name stays locked until the transaction
    // ends, exclusively if `takes` is set.
    bool (*isUsed)(TmTxnDesc* txn, const std::string& volume, bool takes);
    bool (*isUsedWithoutDatabase)(const std::string& volume);
    std::string (*locationOf)(TmTxnDesc* txn, const std::string& volume);
    MmsRc (*list)(TmTxnDesc* txn, const std::string& library, std::set<std::string>& volumes); // only pool volumes
};
extern const MmsPools mmsPools;

// What storage pools tell the libraries of volumes, as these ask for it.
#pragma once

#include "device/mms/mmsvolumes.h"

bool ssIsVolumeUsed(tmTxnDesc* txn, const std::string& volume, bool takes);
std::string ssLocationOf(tmTxnDesc* txn, const std::string& volume);
[[nodiscard]] MmsRc ssListLibraryVolumes(tmTxnDesc* txn, const std::string& library, std::set<std::string>& volumes);

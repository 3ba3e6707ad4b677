// What libraries ask the storage pools about volumes.
#pragma once

#include "device/mms/mmsvolumes.h"

bool ssIsVolumeUsed(TmTxnDesc* txn, const std::string& volume, bool takes);
std::string ssLocationOf(TmTxnDesc* txn, const std::string& volume);
[[nodiscard]] MmsRc ssListLibraryVolumes(TmTxnDesc* txn, const std::string& library, std::set<std::string>& volumes);

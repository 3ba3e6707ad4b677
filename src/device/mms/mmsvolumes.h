// What libraries must know of volumes before they touch them.
#pragma once

#include <set>

#include "device/mms/mms.h"

// Whether somebody may count on what is on it: a storage pool or the volume history knows it, or that cannot be found
// out now.
bool MmsIsVolumeUsed(const std::string& volume);
// Where people have put it, if they have told the server; for those who are to bring it.
std::string MmsLocationOf(const std::string& volume);
// Those of its pools and of its volume history that belong into the library.
[[nodiscard]] MmsRc MmsListUsedVolumes(const std::string& library, std::set<std::string>& volumes);

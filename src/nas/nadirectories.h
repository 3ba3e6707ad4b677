// The directories of a path to a drive of a FILE library: where another server finds those of the device classes on
// that library, which has them in the same order.
#pragma once

#include "device/pvrclass.h"
#include "nas/na.h"

inline const std::string fileDevice = "FILE"; // the device of such a path

std::vector<DevClassPointer> naClassesOf(const std::string& library);
[[nodiscard]] NaRc naPutDirectories(tmTxnDesc* txn, const NaPath& path, const std::vector<std::string>& directories);
[[nodiscard]] NaRc naRemoveDirectories(tmTxnDesc* txn, const NaPath& path);
[[nodiscard]] int naReadDirectories(tmTxnDesc* txn, const NaPath& path, std::vector<std::string>& directories); // TbRc

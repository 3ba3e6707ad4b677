// Another server can have other names for the directories of a FILE library. A path from that server to a drive lists
// these names, in the order of the directories in the library's device classes.
#pragma once

#include "db/tb.h"
#include "device/pvrclass.h"
#include "nas/na.h"

inline const std::string fileDevice = "FILE";

std::vector<DevClassPointer> naClassesOf(const std::string& library);
[[nodiscard]] NaRc naPutDirectories(TmTxnDesc* txn, const NaPath& path, const std::vector<std::string>& directories);
[[nodiscard]] NaRc naRemoveDirectories(TmTxnDesc* txn, const NaPath& path);
[[nodiscard]] TbRc naReadDirectories(TmTxnDesc* txn, NaPath& path);
// Under which names the path's source finds the directories that the class has here.
std::map<std::string, std::string> naDirectoriesOf(const NaPath& path, const DevClass& devClass);

// Removable media with a file system, such as disk cartridges. A drive is a folder where an operator mounts media.
#pragma once

#include <string>

// The label of the file system that is mounted at the folder. A folder without a mounted medium can be used as a drive,
// too; its label is the first line of its file "korb.label". ENOMEDIUM: no medium; ENODATA: no label.
[[nodiscard]] int mediumLabel(const std::string& folder, std::string& label);

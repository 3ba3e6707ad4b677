// Removable media with a file system. A drive is a folder where an operator mounts media.
#pragma once

#include <string>

// Finds the label of the file system that is mounted at the folder. Without one, the first line of the folder's file
// "korb.label" is the label. ENOMEDIUM: no medium; ENODATA: no label.
[[nodiscard]] int mediumLabel(const std::string& folder, std::string& label);

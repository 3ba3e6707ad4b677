// Removable media with a file system, such as disk cartridges. A drive is a folder where an operator mounts media.
#pragma once

#include <string>

// Finds the label of the file system that is mounted at the folder. Without one, the first line of the folder's file
// "korb.label" is the label, so a plain folder can be used as a drive, too. ENOMEDIUM: no medium; ENODATA: no label.
[[nodiscard]] int mediumLabel(const std::string& folder, std::string& label);

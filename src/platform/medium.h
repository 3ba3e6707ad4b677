// Removable media with a file system, such as disk cartridges: each is mounted at the folder that stands for its drive,
// by whoever puts it in.
#pragma once

#include <string>

// The label of the file system that begins at the folder. A folder of another one can be used like a drive, too, and
// has then the label that stands in its file "korb.label". ENOMEDIUM: there is no medium; ENODATA: it has no label.
[[nodiscard]] int mediumLabel(const std::string& folder, std::string& label);

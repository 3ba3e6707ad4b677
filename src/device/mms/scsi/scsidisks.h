// Repair of optical disks in libraries with a changer. The result for each volume is written to the stream.
#pragma once

#include <functional>
#include <string>
#include <vector>

class outStreamDesc;

// Labels the other side of disks that have the volume's label on only one side.
void ScsiFixWormLabels(outStreamDesc* out, const std::string& library);
// Passes the recording format of each volume, as read from its disk, to `tell`.
void ScsiFixOpticalInfo(outStreamDesc* out, const std::string& library, const std::vector<std::string>& volumes,
                        const std::function<void(const std::string& volume, std::uint32_t format)>& tell);

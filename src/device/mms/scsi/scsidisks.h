// Repair of optical disks in libraries with a changer.
#pragma once

#include <functional>
#include <string>
#include <vector>

class OutStreamDesc;

// Labels sides without a readable label, if the disk's other side has the volume's label.
void scsiFixWormLabels(OutStreamDesc* out, const std::string& library);
// Reads the recording formats of the volumes from their disks, and passes them to `tell`.
void scsiFixOpticalInfo(OutStreamDesc* out, const std::string& library, const std::vector<std::string>& volumes,
                        const std::function<void(const std::string& volume, std::uint32_t format)>& tell);

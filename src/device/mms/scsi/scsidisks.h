// Repair of optical disks in libraries with a changer. What comes of each volume is written to the stream.
#pragma once

#include <functional>
#include <string>
#include <vector>

class outStreamDesc;

// Labels the other side where only one has the volume's label.
void ScsiFixWormLabels(outStreamDesc* out, const std::string& library);
// Tells the recording format of each of these volumes, as its disk has it.
void ScsiFixOpticalInfo(outStreamDesc* out, const std::string& library, const std::vector<std::string>& volumes,
                        const std::function<void(const std::string& volume, std::uint32_t format)>& tell);

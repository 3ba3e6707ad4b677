// Everything on a volume moves elsewhere: to another pool, or to other volumes of its own. Of sequential volumes
// aggregates can be written anew without their deleted files.
#pragma once

#include <string>

#include "bitfile/bf.h"
#include "process/process.h"

class outStreamDesc;

struct VolumeMoveRequest {
    std::string volume{}, pool{}; // the full name of a volume; where its data goes
    bool rebuilds = true;
    bool isOffsite = false;       // the data is read from other copies
    outStreamDesc* out = nullptr; // of one who waits: he is told everything, and the begin returns at the end
};
// bfInUse: somebody else works through the volume. With `out` any other result tells why not all was moved, after a
// message.
[[nodiscard]] BfRc bfMoveData(const VolumeMoveRequest& request, ProcessNumber& process);

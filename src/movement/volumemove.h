// Moves all data of a volume to another pool, or to other volumes of its own pool. Aggregates on sequential volumes can
// be written anew without their deleted files.
#pragma once

#include <string>

#include "bitfile/bf.h"
#include "process/process.h"

class OutStreamDesc;

struct VolumeMoveRequest {
    std::string volume{}, pool{}; // the volume's full name; the destination
    bool rebuilds = true;
    bool isOffsite = false;       // the data is read from other copies
    OutStreamDesc* out = nullptr; // of a user who waits: gets the messages, and bfMoveData() returns at the end
};
// Begins to move a volume's data. bfInUse: another process works through the volume. With `out` the result also tells
// why not all was moved, after a message.
[[nodiscard]] BfRc bfMoveData(const VolumeMoveRequest& request, ProcessNumber& process);

// The table extract: the rows of this server's database as one stream of verbs, from which a newer server makes its own
// database.
#pragma once

#include "db/icstream.h"

struct TbxiParms {
    const char* command;
    int threads = 4;
    bool hasEventRetention = true;                    // archives can wait for an event of their client
    bool hasArchives = false, hasNasContents = false; // told to the reader of the stream
};
enum class TbxiRc {
    whole,
    incomplete, // the stream has its end, but rows are missing in it
    failed
};
// Writes the extract to `output`. The database must be open, and must not change meanwhile.
[[nodiscard]] TbxiRc tbxiExtract(const TbxiParms& parms, IcOutput& output);
std::vector<std::byte> tbxiVolumeHeader();

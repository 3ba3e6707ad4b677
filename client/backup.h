// The two ways of a file. Whatever goes wrong with one of them is named, and the others go on; the counts tell.
#pragma once

#include "client/kept.h"

struct Outcome {
    std::size_t files = 0, troubles = 0;
    std::uint64_t bytes = 0;
};

Outcome backUp(ClientSession& session, const std::string& folder);
// What the server keeps of a file or of what is in a folder, into another folder.
Outcome restore(ClientSession& session, const std::string& path, const std::string& to, Date at);

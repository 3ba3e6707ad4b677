// A path that makes a server a storage agent.
#pragma once

#include "nas/nacatalogue.h"
#include "support/commit.h"

inline void definePathFrom(const std::string& server)
{
    const NaPath row{.source = server, .destination = "SHARED:DRIVE"};
    EXPECT_EQ(commit([&](TmTxnDesc* txn) { return admAnswerOfTable(naPaths.insert(txn, row)); }), admOk);
    naTakePath({"SHARED", "DRIVE"}, {server}, row);
}

// Stand-ins for routines that are still to be built. Each says so when it is called, and fails as its component does:
//
//     PENDING(int, bfOpenQuery, (tmTxnDesc*, const std::string&), bfInternal)
//
// Whoever builds the routine deletes its stand-in.
#pragma once

#include "output/outmsg.h"

#define PENDING(type, name, arguments, answer)                                                                         \
    type name arguments                                                                                                \
    {                                                                                                                  \
        outDiagf(HERE, "%s is not built yet.", #name);                                                                 \
        return answer;                                                                                                 \
    }

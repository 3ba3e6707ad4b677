// Keywords without which a command makes no sense.
#pragma once

#include <initializer_list>

#include "command/admchange.h"
#include "messages/admin.h"

struct AdmGiven {
    bool isThere;
    const char* keyword;
};

inline AdmRc admNeed(const admCmdDesc& cmd,
                     std::initializer_list<AdmGiven> needed) // names the first one that is missing
{
    for (const AdmGiven& one : needed)
        if (!one.isThere) return admRefuse(cmd, RC_SYNTAX, ADM_PARAMETER_MISSING, one.keyword);
    return RC_OK;
}

// Space triggers: the database and the recovery log grow before they are full.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "log/lvm.h"

struct SpcTrigger { // off while one of the percentages is 0
    int fullPct = 0;
    int expansionPct = 0;                    // size of a growth, in percent of the volumes' space
    std::string prefix;                      // folder and start of the names of new volumes
    std::array<std::string, 2> copyPrefixes; // for the volumes' copies; empty: the same as the previous prefix
    std::uint32_t maxMegabytes = 0;          // no growth from this size on; 0: no limit
};

void spcStart(); // at each start of the database, before its checkpoints begin; removes all triggers
void spcRegisterTrigger(LvId volume, const SpcTrigger& trigger);
void spcRemoveTrigger(LvId volume);

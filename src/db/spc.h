// Space triggers: the database and the recovery log grow by themselves before they are full. After each checkpoint the
// triggers are looked at; the growth is a background process that can be cancelled.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "log/lvm.h"

struct SpcTrigger { // acts when both percentages are above 0
    int fullPct = 0;
    int expansionPct = 0;                    // of what its volumes offer
    std::string prefix;                      // folder and beginning of the names of new volumes
    std::array<std::string, 2> copyPrefixes; // of their copies; empty: the same as before it
    std::uint32_t maxMegabytes = 0;          // from this size on it does not grow; 0: no such limit
};

void spcStart(); // at each start of the database, before its checkpoints begin; there are no triggers then
// Of the database or of the recovery log; replaces the trigger before.
void spcRegisterTrigger(LvId volume, const SpcTrigger& trigger);
void spcRemoveTrigger(LvId volume);
bool spcTriggerActive(LvId volume);

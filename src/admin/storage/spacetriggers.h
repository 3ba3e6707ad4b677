// The triggers that extend the database, the recovery log and storage pools before they are full.
#pragma once

#include <string>
#include <vector>

#include "command/command.h"

class AdmChange;
class tmTxnDesc;

// Activates the defined triggers. Called at the start, when tables can be read. Reports errors.
void admStartSpaceTriggers();

std::vector<std::string> admTriggerPrefixes(tmTxnDesc* txn); // prefixes of the names of new volumes

// A storage pool's trigger is stored under the pool's name. It is moved to the new name, or deleted if there is none.
[[nodiscard]] AdmRc admMovePoolTrigger(const admCmdDesc& cmd, AdmChange& change, const std::string& from,
                                       const std::string& to = {});

// The triggers that extend the database, the recovery log and storage pools before they are full.
#pragma once

#include <string>
#include <vector>

#include "command/command.h"

class AdmChange;
class TmTxnDesc;

// Activates the defined triggers. Called at the start, when tables can be read.
void admStartSpaceTriggers();

std::vector<std::string> admTriggerPrefixes(TmTxnDesc* txn); // prefixes of the names of new volumes

// Renames the trigger of a storage pool that is renamed to `to`, or deletes it if `to` is empty.
[[nodiscard]] AdmRc admMovePoolTrigger(const AdmCmdDesc& cmd, AdmChange& change, const std::string& from,
                                       const std::string& to = {});

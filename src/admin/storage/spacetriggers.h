// The triggers by which the database, the recovery log and storage pools grow before they are full.
#pragma once

#include <string>
#include <vector>

#include "command/command.h"

class AdmChange;
class tmTxnDesc;

// At the start, once tables can be read: those that are defined watch from now on. What fails has been reported.
void admStartSpaceTriggers();

std::vector<std::string> admTriggerPrefixes(tmTxnDesc* txn); // of the names of the volumes that they make

// The trigger of a storage pool goes by the pool's name. Without another name it ends.
[[nodiscard]] AdmRc admMovePoolTrigger(const admCmdDesc& cmd, AdmChange& change, const std::string& from,
                                       const std::string& to = {});

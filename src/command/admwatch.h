// Some commands change what belongs to a configuration profile. Whoever looks after profiles is asked before each
// change, and told of it in its transaction.
#pragma once

#include "command/command.h"

class tmTxnDesc;

struct AdmWatch {
    AdmRc (*mayChange)(const admCmdDesc& cmd, tmTxnDesc* txn); // RC_OK, or after a message
    AdmRc (*note)(const admCmdDesc& cmd, tmTxnDesc* txn);      // the change is there, and lasts when this answers RC_OK
    AdmAnswer (*notePassword)(tmTxnDesc* txn, const std::string& administrator); // the same, without a command
};
extern const AdmWatch admWatch;

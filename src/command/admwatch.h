// Some commands change what belongs to a configuration profile. Whoever looks after profiles is asked before each
// change, and told of it in its transaction; also of administrators who change without a command on them.
#pragma once

#include "command/admanswer.h"
#include "command/command.h"

class tmTxnDesc;

struct AdmWatch {
    AdmRc (*mayChange)(const admCmdDesc& cmd, tmTxnDesc* txn); // RC_OK, or after a message
    AdmRc (*note)(const admCmdDesc& cmd, tmTxnDesc* txn);      // the change is there, and lasts when this answers RC_OK
    AdmAnswer (*noteAdmin)(tmTxnDesc* txn, const std::string& name, bool isNew);
};
extern const AdmWatch admWatch;

// The component for configuration profiles is asked before a command changes something, and told of it afterwards.
#pragma once

#include <string>

#include "accounts/answer.h"

struct AdmCmdDesc;
enum AdmRc : int;
class TmTxnDesc;

struct AdmWatch {
    AdmRc (*mayChange)(const AdmCmdDesc& cmd, TmTxnDesc* txn); // RC_OK, or another code after a message
    AdmRc (*note)(const AdmCmdDesc& cmd, TmTxnDesc* txn);      // after the change, which commits only with RC_OK
    // After a new password, or the registration with a node.
    AdmAnswer (*noteAdmin)(TmTxnDesc* txn, const std::string& administrator, bool isNew);
    std::string (*managerOf)(const std::string& administrator); // who alone may change the administrator
};
extern const AdmWatch admWatch;

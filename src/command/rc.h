// The return codes of administrative commands. Their numbers and names are fixed.
#pragma once

#include <string_view>

enum AdmRc : int {
    RC_OK = 0,
    RC_CONFIRM = 1, // a question was asked; nothing was done yet
    RC_UNKNOWN = 2,
    RC_SYNTAX = 3,
    RC_ERROR = 4,
    RC_NOMEMORY = 5,
    RC_NOLOG = 6,
    RC_NODB = 7,
    RC_NOSTORAGE = 8,
    RC_NOAUTH = 9,
    RC_EXISTS = 10,
    RC_NOTFOUND = 11,
    RC_INUSE = 12,
    RC_ISREFERENCED = 13,
    RC_NOTAVAILABLE = 14,
    RC_IOERROR = 15,
    RC_NOTXN = 16,
    RC_NOLOCK = 17,
    RC_DENIED = 18, // has no name in scripts
    RC_NOTHREAD = 19,
    RC_INVDEST = 21,
    RC_IFILEOPEN = 22,
    RC_OFILEOPEN = 23,
    RC_OFILEWRITE = 24,
    RC_INVADMIN = 25,
    RC_SQLERROR = 26,
    RC_INVALIDUSE = 27,
    RC_NOTABLE = 28,
    RC_FS_NOTCAP = 29,
    RC_INVALIDADDR = 30,
    RC_INVALIDCG = 31,
    RC_OVERSIZE_VOL = 32,
    RC_DEFVOL_FAIL = 33,
    RC_DELVOL_FAIL = 34,
    RC_CANCELED = 35,
    RC_INVPOLICY = 36,
};

// The name and the severity of a code, such as "RC_NOTFOUND" and "WARNING".
struct AdmRcRow {
    std::string_view name, severity;
};
AdmRcRow admRcName(int returnCode);

// An IF condition: a code above 0, or names and severities (OK, WARNING, ERROR) in capitals.
bool admConditionMatches(std::string_view condition, int returnCode);
bool admConditionIsValid(std::string_view condition);

// Results of the services for nodes, administrators, servers and settings.
#pragma once

enum AdmAnswer : int { // fixed: storage agents get these numbers from their server
    admOk = 0,
    admNoNode = 1,
    admNodeExists = 2,
    admNodeLocked = 3,
    admNoAdmin = 4,
    admAdminLocked = 5,
    admBadName = 6,
    admBadPassword = 7, // not usable: against the rules, or cannot be decrypted
    admNoDomain = 8,
    admNoPolicySet = 9,
    admLockConflict = 10,
    admNoLogSpace = 11,
    admNoDbSpace = 12,
    admNoMemory = 13,
    admInternal = 14,
    admNotAuthorized = 15,
    admTxnAborted = 20,
    admAdminExists = 21,
    admNoServer = 26,
    admNoRow = 27,
    admServerAway = 100, // no transaction could begin; on a storage agent: its server is away
};
AdmAnswer admAnswerOfTable(int tbRc);
AdmAnswer admAnswerOfTxn(int tmRc);

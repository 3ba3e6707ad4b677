// The session manager's own state.
#pragma once

#include <vector>

#include "session/session.h"

struct SmGlobals {
    SmGlobals(bool refuseSessions);

    const bool refuseSessions;
    const FunctionMap serverFuncBitmap; // without hasRetention, which can change

    PkMutex mutex{"&SMV->mutex", LockRank::sessions};
    std::vector<Session> sessTable GUARDED_BY(mutex);
    std::uint32_t nextSessNum GUARDED_BY(mutex) = 0; // the last number that was given to a session
    int clientSessCount GUARDED_BY(mutex) = 0;       // node sessions, which MAXSESSIONS limits
    bool isHalting GUARDED_BY(mutex) = false;
    PkCondition changed;
};
extern SmGlobals* SMV; // null before the first start

bool smHasRoomForClient();

void smEndPreemption(SmSession& sess); // after a preemption: ends the session if that was requested meanwhile

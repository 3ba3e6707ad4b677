// Ending sessions from outside: by a command, for another component, or because work with a higher priority needs what
// they hold. No thread is stopped: the session gets its reason, whatever it waits for is broken off, and its own thread
// then ends it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "command/command.h"
#include "session/session.h"

struct TmLockWaiter;

AdmRc smCancelSessionCmd(admCmdDesc& cmd); // CANCEL SESSION number|ALL

// For transactions, which know no sessions.
std::shared_ptr<void> smWatchLockWait(const TmLockWaiter& waiter);
bool smIsSessionOver(); // that of the calling thread; it may have none

enum CancelRc { cancelDone = 0, cancelEndsAlready = 20, cancelNone = 21 };
int smCancelSessionByNum(std::uint32_t sessNum, outStreamDesc* out = nullptr, bool quiet = false); // CancelRc
int smCancelSessionPtr(SESSDESC& sess);                                                            // CancelRc

// A storage agent has its server note whose session a person has cancelled. Null: it is noted in the own database.
using CancelNote = void (*)(const std::string& node, const std::string& owner);
void smSetCancelNote(CancelNote note);

// Who keeps pooled sessions ends them himself. False: somebody uses this one, and it goes on.
using PoolCancel = bool (*)(const SESSDESC& sess);
void smSetPoolCancel(PoolCancel cancel);

// Ends the session because somebody needs its mount point, or this volume. 0, or 11: its storage agent did not end it,
// for which this can wait.
int smPreemptSession(SESSDESC& sess, const std::string& volume = {});

struct RemoteCancel { // a session of another server or storage agent
    std::string server;
    std::string name; // for whom the session is
    std::uint32_t sessNum = 0;
    bool preempts = false;
    std::string volume{}; // that is needed
};
int SrvCancelSession(const RemoteCancel& cancel); // 0, 2: the names cannot be right, 8: no answer, or ServRc

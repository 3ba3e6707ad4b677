// Ends sessions from other threads. No thread is stopped: the session gets the reason for its end, its wait is broken
// off, and its own thread ends it.
#pragma once

#include <cstdint>
#include <string>

#include "session/session.h"

struct TmLockWaiter;

// Cancels a session, or with the number 0 all sessions of nodes. The nodes' clients are told at their next sign-on.
// False: there is no such session.
bool smCancelByCommand(std::uint32_t sessNum, OutStreamDesc* out);

// Hooks for the transaction manager. A lock wait is limited in time while the result of smWatchLockWait exists.
std::shared_ptr<void> smWatchLockWait(const TmLockWaiter& waiter);
bool smIsSessionOver(); // whether the calling thread's session has ended; false if the thread has no session

enum CancelRc { cancelDone = 0, cancelEndsAlready = 20, cancelNone = 21 };
int smCancelSessionByNum(std::uint32_t sessNum); // CancelRc
int smCancelSessionPtr(SmSession& sess);         // CancelRc

// For storage agents: sets how their server is told that an administrator has cancelled a node's session.
using CancelNote = void (*)(const std::string& node, const std::string& owner);
void smSetCancelNote(CancelNote note);

// The owner of pooled sessions sets the routine that ends a pooled session. False: the session is in use, and goes on.
using PoolCancel = bool (*)(const SmSession& sess);
void smSetPoolCancel(PoolCancel cancel);

// Ends the session because other work needs its mount point, or `volume`. If the session works through a storage agent,
// waits until the agent has answered. 0, or 11: the agent did not end it.
int smPreemptSession(SmSession& sess, const std::string& volume = {});

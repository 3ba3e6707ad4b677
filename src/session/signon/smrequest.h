// Sessions that ask for one change, in a transaction that the peer begins and votes on: BeginTxn, the request, EndTxn.
#pragma once

#include <cstdint>
#include <functional>

#include "session/session.h"
#include "session/verbs/nodereason.h"

class TmTxnDesc;

enum RequestRc : int {
    requestDone = 0,
    requestNotDone = 1, // the peer has been told of the refusal, or has signed off without a request
    requestProtocol = 2,
    requestLost = 8, // the connection was lost; the change may have been made
};

// Serves the request inside the transaction, and returns its NodeReason.
using ServeRequest = std::function<std::uint8_t(TmTxnDesc* txn, const Verb& request)>;
// Runs a session for one request. With endsSession, the peer can only sign off afterwards.
[[nodiscard]] RequestRc smRunRequest(SmSession& sess, VerbCode request, const ServeRequest& serve, bool endsSession);

// Queries of client nodes about themselves.
#pragma once

#include "session/session.h"

enum NodeQueryRc : int {
    queryAnswered = 0,
    queryFailed = 1, // after a message
    queryNothing = 2,
    queryLost = -1, // the session has ended
};

// The policy of a node's domain: the classes to which the client binds files, and when it backs them up. Takes both
// forms of the question.
[[nodiscard]] int SmSendPSQryResp(SESSDESC& sess, const Verb& question);

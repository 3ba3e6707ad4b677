// Queries of client nodes about themselves.
#pragma once

#include "session/session.h"

enum NodeQueryRc : int {
    queryAnswered = 0,
    queryFailed = 1, // after a message
    queryNothing = 2,
    queryLost = -1, // the session has ended
};

// A domain's policy: the classes to which the client binds files, and when it backs them up. Takes both question forms.
[[nodiscard]] int SmSendPSQryResp(SESSDESC& sess, const Verb& question);

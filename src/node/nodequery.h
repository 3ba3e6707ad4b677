// Answers to queries of client nodes about their policy.
#pragma once

#include "session/session.h"

enum NodeQueryRc : int {
    queryAnswered = 0,
    queryFailed = 1, // after a message
    queryNothing = 2,
    queryLost = -1, // the session has ended
};

// Sends the policy for the node that the question names. The result is a NodeQueryRc.
[[nodiscard]] int nodeSendPSQryResp(SmSession& sess, const Verb& question);

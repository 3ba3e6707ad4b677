// Policy for storage agents: an agent asks for the domain of a node whenever it needs the node's policy.
#pragma once

#include "session/session.h"

// Handlers of an agent's verbs. False: the session is over.
bool doLoadDomain(SmSession& sess, const Verb& verb);
bool doUnLoadDomain(SmSession& sess, const Verb& verb); // has no answer

// A session can work for another node, if its own node has the right to do so.
#pragma once

#include "node/nodesession.h"

void nodeEndProxy(NodeSession& session); // returns to the session's own node; may wait for other sessions of the client

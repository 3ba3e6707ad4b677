// A session can work for another node, if its own node has the right to it. From then on it is the other node's session
// in all respects, until the client returns to its own node.
#pragma once

#include "node/node.h"

void nodeEndProxy(NodeSession& node); // returns to the session's own node; also at a session's end, before its summary

// A session can work for another node, as one that has the right to it: from then on it is that node's session in all
// respects, until the client returns to its own node.
#pragma once

#include "node/node.h"

void nodeEndProxy(NodeSession& node); // at the end of the session, before its summary; it works for its own node again

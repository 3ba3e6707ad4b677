// A session can work for another node, if its own node has the right to do so. Until the client returns to its own
// node, the session counts as one of the other node.
#pragma once

#include "node/node.h"

void nodeEndProxy(NodeSession& node); // returns to the session's own node; a session that ends calls this, too

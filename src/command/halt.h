// The server's controlled end. A request returns at once; the main thread then stops the components in reverse order.
#pragma once

#include "kernel/message.h"

int admHaltServer(Message<> cause); // 0, or -1 when the server is halting already

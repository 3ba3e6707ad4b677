// The server's controlled end. A request returns at once, and the main thread then stops the components.
#pragma once

#include "kernel/message.h"

int admHaltServer(Message<> cause); // 0, or -1 when the server is halting already

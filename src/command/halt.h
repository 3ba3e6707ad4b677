// The server's controlled end. A request returns at once.
#pragma once

#include "kernel/message.h"

int admHaltServer(Message<> cause); // 0, or -1 when the server is halting already

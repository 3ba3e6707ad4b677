// Halts the server in a controlled way. The call does not wait for the end.
#pragma once

#include "kernel/message.h"

int admHaltServer(Message<> cause); // 0, or -1 when the server is halting already

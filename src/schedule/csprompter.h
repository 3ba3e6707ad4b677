// Calls clients when one of their windows opens, instead of waiting until they ask.
#pragma once

#include "accounts/answer.h"
#include "schedule/cstables.h"

int csStartPrompter(); // 0, or -1: there is no thread

// Stores the address at which a client wants to be called; without an address, the client is not called any more.
[[nodiscard]] AdmAnswer csRegisterNodeAddress(const PromptAddress& address);
// Opens a further session with a client that has asked for it. False: its address is not known, or there is no thread.
[[nodiscard]] bool csCallAgain(std::uint32_t node);

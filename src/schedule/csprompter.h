// Calls clients when a window of theirs opens, instead of waiting until they ask. Only those are called that have said
// where they listen, and that nobody has reached yet for this window.
#pragma once

#include "command/admanswer.h"
#include "schedule/cstables.h"

int csStartPrompter(); // by the manager; 0, or not when no thread can be had

// Where a client wants to be called; without an address: nowhere any more.
[[nodiscard]] AdmAnswer csRegisterNodeAddress(const PromptAddress& address);
// For a further session that it asks for. False: nobody knows where, or no thread can be had.
[[nodiscard]] bool csCallAgain(std::uint32_t node);

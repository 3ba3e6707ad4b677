// How processes have ended.
#pragma once

#include <string>

#include "process/process.h"

// The end message of the calling thread's process says this instead: it "ended with" it.
void procSetOutcome(std::string text);

ProcessNumber procLastNumber(); // of all that have begun
// Waits for all from the one after `before` to `last`, or those of them that work for a schedule. False: one of them
// has failed.
[[nodiscard]] bool procHaveDoneWell(ProcessNumber before, ProcessNumber last, std::string_view schedule = {});

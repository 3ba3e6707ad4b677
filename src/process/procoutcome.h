// How processes have ended.
#pragma once

#include <string>

#include "process/process.h"
#include "process/scheduled.h"

// The end message of the calling thread's process says this instead: it "ended with" it.
void procSetOutcome(std::string text);

bool procAreAtWork(const std::shared_ptr<BegunWork>& work);
[[nodiscard]] bool procHaveDoneWell(const std::shared_ptr<BegunWork>& work); // waits for their end

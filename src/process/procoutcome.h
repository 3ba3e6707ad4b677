// Results of processes.
#pragma once

#include <string>

#include "process/process.h"
#include "process/scheduled.h"

// Sets the text that the end message of the calling thread's process shows instead of success or failure.
void procSetOutcome(std::string text);

bool procAreAtWork(const std::shared_ptr<BegunWork>& work);
// Waits until all processes of this work have ended. False: one has failed.
[[nodiscard]] bool procWaitForSuccess(const std::shared_ptr<BegunWork>& work);

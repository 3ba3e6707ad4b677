// How a process has ended, when neither "success" nor "failure" says it.
#pragma once

#include <string>

// The end message of the calling thread's process says this instead: it "ended with" it.
void procSetOutcome(std::string text);

// Loads modules that are not part of the program, and reports the result.
#pragma once

#include <span>
#include <string>

#include "kernel/message.h"

class Module;

// Loads the file and finds each of the names; 0, or -1 with none of the routines set. A message with number 0 is not
// issued, the others name the file. Without `module` the file stays loaded until the process ends.
[[nodiscard]] int pkLoadModule(const std::string& fileName, std::span<const char* const> names,
                               std::span<void*> routines, Message<Text> failure = {}, Message<Text> success = {},
                               Module* module = nullptr);

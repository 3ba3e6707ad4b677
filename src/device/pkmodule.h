// Loads modules that are not part of the program, and reports the result.
#pragma once

#include <span>
#include <string>

#include "kernel/message.h"

class Module;

// Loads the file and finds the routines with these names; 0, or -1 with none of `routines` set. `failure` and `success`
// are issued with the file's name, unless their number is 0. Without `module` the file stays loaded for good.
[[nodiscard]] int pkLoadModule(const std::string& fileName, std::span<const char* const> names,
                               std::span<void*> routines, Message<Text> failure = {}, Message<Text> success = {},
                               Module* module = nullptr);

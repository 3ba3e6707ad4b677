#pragma once

#include <span>
#include <string>

#include "kernel/message.h"

class Module;

// Loads a module and finds its routines with these names. Returns 0, or -1. `failure` or `success` is issued, unless
// its number is 0. Without `module` the file stays loaded for good.
[[nodiscard]] int pkLoadModule(const std::string& fileName, std::span<const char* const> names,
                               std::span<void*> routines, Message<Text> failure = {}, Message<Text> success = {},
                               Module* module = nullptr);

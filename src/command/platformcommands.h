// SHOW commands for threads, memory, mutexes, paths and the like.
#pragma once

#include <span>

#include "command/command.h"

extern const std::span<const AdmCommandRow> platformCommands;

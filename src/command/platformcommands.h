// SHOW commands for what every program of this system has: threads, memory, mutexes, paths.
#pragma once

#include <span>

#include "command/command.h"

extern const std::span<const AdmCommandRow> platformCommands;

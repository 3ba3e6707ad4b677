// Changes options while the server runs.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "kernel/options.h"

enum class OptChange {
    done,
    doneForNow, // changed until the halt, not in the file
    unknown,
    noEffect,
    badValue,
    fixed,   // the option cannot change while the server runs
    refused, // the option's component could not take the new value
    notInFile,
};

// All of these take the option's name as it was typed, also shortened.
OptChange optCheckValue(std::string_view name, std::string_view value);
OptChange optSetValue(std::string_view name, std::string_view value);  // only in this process
OptChange optSetInFile(std::string_view name, std::string_view value); // for the next starts too

// Has a component's routine called before the option gets a new value.
void optOnChange(const NumberOption& option, std::function<int(std::int64_t)> routine);

// Changes options while the server runs.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "kernel/options.h"

enum class OptChange {
    done,
    doneForNow, // changed until the halt, not in the file: another option lowers the minimum now
    unknown,
    noEffect, // the option is known, but has no effect here
    badValue,
    fixed,     // the option cannot change while the server runs
    refused,   // the option's component could not take the new value
    notInFile, // changed, but not in the options file
};

// All of these take the option's name as it was typed, also shortened.
OptChange optCheckValue(std::string_view name, std::string_view value); // checks the value, changes nothing
OptChange optSetValue(std::string_view name, std::string_view value);   // only in this process
OptChange optSetInFile(std::string_view name, std::string_view value);  // for the next starts too

// Has a component's routine called before the option gets a new value. With a result other than 0 it refuses the value.
void optOnChange(const NumberOption& option, std::function<int(std::int64_t)> routine);

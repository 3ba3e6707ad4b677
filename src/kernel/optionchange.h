// Changes options while the server runs.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "kernel/options.h"

enum class OptChange {
    done,
    doneForNow, // changed until the server halts; the options file keeps the old value
    unknown,
    noEffect,
    badValue,
    fixed,   // the option cannot change while the server runs
    refused, // the option's component could not take the new value
    notInFile,
};

// These functions also accept a shortened name.
OptChange optCheckValue(std::string_view name, std::string_view value);
OptChange optSetInFile(std::string_view name, std::string_view value); // changes the option and the options file

// Has `routine` called with each new value before the option changes. An error from it prevents the change.
void optOnChange(const NumberOption& option, std::function<int(std::int64_t)> routine);

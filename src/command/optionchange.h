// Options while the server runs: what they are, and changing them.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "kernel/options.h"

enum class OptChange {
    done,
    doneForNow, // until the halt: an option whose limits are loosened for tests is not written to the options file
    unknown,    // there is no such option
    noEffect,   // the option is known, but has no effect here
    badValue,   // the option does not take this value
    fixed,      // the option cannot change while the server runs
    refused,    // the option's component could not take the new value
    notInFile,  // changed, but the options file could not be written
};

// All of these take the option's name as it was typed, also shortened.
OptChange optCheckValue(std::string_view name, std::string_view value); // why the value would be refused; no change
OptChange optSetValue(std::string_view name, std::string_view value);   // only in this process
OptChange optSetInFile(std::string_view name, std::string_view value);  // for the next starts too

// A component that must act on a change registers here, once, at its start. It is called before the new value is in
// force and can refuse it with a result other than 0.
void optOnChange(const NumberOption& option, std::function<int(std::int64_t)> routine);

// The run-time assertion, for invariants only.
#pragma once

#include <exception>

#include "kernel/here.h"

class OutStreamDesc;

// Thrown by a failed KORB_CHECK. At the latest the thread's entry routine catches it.
struct LogicError : std::exception {
    explicit LogicError(const char* identifier) : identifier(identifier) {}
    const char* what() const noexcept override { return identifier; }
    const char* identifier;
};

// Reports the expression, its place and a stack trace, and throws LogicError.
[[noreturn]] void pkLogicAbort(const char* expression, SourceLine place, const char* identifier);

// Registers, before the start, a routine that reports what a failed thread was working on. It runs in that thread,
// which can hold any mutex, so it must not wait for one.
void pkAtLogicAbort(void (*report)(OutStreamDesc* out));

// Reports the identifier and ends the process at once.
[[noreturn]] void pkException(const char* identifier);

#define KORB_CHECK(expression, identifier)                                                                             \
    do {                                                                                                               \
        if (!(expression)) [[unlikely]]                                                                                \
            pkLogicAbort(#expression, HERE, identifier);                                                               \
    } while (0)

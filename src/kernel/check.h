// The run-time assertion, for invariants only: what a user, a peer or a disk sent gets an answer instead.
#pragma once

#include <exception>

#include "kernel/here.h"

class outStreamDesc;

// Thrown by a failed KORB_CHECK; caught by the entry of the thread, whose work ends there.
struct LogicError : std::exception {
    explicit LogicError(const char* identifier) : identifier(identifier) {}
    const char* what() const noexcept override { return identifier; }
    const char* identifier;
};

// Reports the expression, its place and a readable stack, and throws LogicError.
[[noreturn]] void pkLogicAbort(const char* expression, SourceLine place, const char* identifier);

// What a component knows of the work of the calling thread, for the report of its failure. The thread can hold any
// mutex; nobody may wait for one. By each component before the start.
void pkAtLogicAbort(void (*report)(outStreamDesc* out));

// An error after which the server must not go on: reports the identifier and ends the process at once.
[[noreturn]] void pkException(const char* identifier);

#define KORB_CHECK(expression, identifier)                                                                             \
    do {                                                                                                               \
        if (!(expression)) [[unlikely]]                                                                                \
            pkLogicAbort(#expression, HERE, identifier);                                                               \
    } while (0)

// What threads, locks and memory have to tell people. The output service, which is built on them, does it for them; it
// says so before the start. Until then the standard error output gets the diagnostics.
#pragma once

#include <initializer_list>
#include <string>
#include <type_traits>

#include "kernel/message.h"

struct PkReporter {
    void (*message)(std::uint16_t number, std::initializer_list<Insert> inserts);
    void (*diagnostic)(SourceLine place, const std::string& text);
    void (*lastWords)(const std::string& text); // on the console and at once, whatever mutexes the caller holds
    void (*thread)(SourceLine place, const std::string& text); // what threads do, for the trace
};
void pkSetReporter(const PkReporter& reporter);
const PkReporter& pkReporter();

template <typename... I> void pkMsgf(Message<I...> message, const std::type_identity_t<I>&... inserts)
{
    pkReporter().message(message.number, {inserts...});
}
void pkDiagf(SourceLine place, const char* format, ...) __attribute__((format(printf, 2, 3))); // one line

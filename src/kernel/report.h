// Messages from this folder. The output service registers its routines here before the start.
#pragma once

#include <initializer_list>
#include <string>
#include <type_traits>

#include "kernel/message.h"

struct PkReporter {
    void (*message)(std::uint16_t number, std::initializer_list<Insert> inserts);
    void (*diagnostic)(SourceLine place, const std::string& text);
    void (*lastWords)(const std::string& text);                // to the console, with any mutex held
    void (*thread)(SourceLine place, const std::string& text); // events of threads, for the trace
};
void pkSetReporter(const PkReporter& reporter);
const PkReporter& pkReporter();

template <typename... I> void pkMsgf(Message<I...> message, const std::type_identity_t<I>&... inserts)
{
    pkReporter().message(message.number, {inserts...});
}
void pkDiagf(SourceLine place, const char* format, ...) __attribute__((format(printf, 2, 3)));

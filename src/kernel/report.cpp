/*
 * Passes reports to a replaceable set of routines. Until pkSetReporter is called, diagnostics and
 * last words go to the terminal, while messages and thread events are dropped.
 */
#include "kernel/report.h"

#include <cstdarg>
#include <cstdio>

#include "platform/terminal.h"

static void write(const std::string& text) { terminalWriteError(text + '\n'); }

// Initialized at compile time, so constructors of global objects can already report.
static constinit PkReporter reporter{[](std::uint16_t, std::initializer_list<Insert>) {},
                                     [](SourceLine, const std::string& text) { write(text); }, write,
                                     [](SourceLine, const std::string&) {}};
void pkSetReporter(const PkReporter& service) { reporter = service; }
const PkReporter& pkReporter() { return reporter; }

void pkDiagf(SourceLine place, const char* format, ...)
{
    // Longer texts are cut to 999 characters.
    char text[1000];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    reporter.diagnostic(place, text);
}

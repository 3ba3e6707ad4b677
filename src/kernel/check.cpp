// Internal errors. They are reported on the console even if the output service fails.
#include "kernel/check.h"

#include <cstdlib>
#include <utility>

#include "kernel/report.h"
#include "messages/kernel.h"
#include "platform/stack.h"

// The list is made at its first use, so a routine can be registered while static objects of other
// files are still being set up. No mutex protects it, so it must not grow once threads can fail.
static std::vector<void (*)(OutStreamDesc*)>& reports()
{
    static std::vector<void (*)(OutStreamDesc*)> routines;
    return routines;
}

void pkAtLogicAbort(void (*report)(OutStreamDesc* out)) { reports().push_back(report); }

static void reportWork()
{
    static thread_local bool isReporting = false; // a report may itself fail a check
    // When a report fails a check, the inner pkLogicAbort skips the reports and throws LogicError,
    // which the loop below catches before it goes on to the next report.
    if (std::exchange(isReporting, true)) return;
    for (const auto report : reports()) {
        try {
            report(nullptr);
        } catch (const std::exception&) { // continue with the other reports
        }
    }
    isReporting = false;
}

static std::string describe(const char* expression, SourceLine place)
{
    return std::string("Run-time assertion \"") + expression + "\" at " + place.file + "(" +
           std::to_string(place.line) + ") failed.";
}

void pkLogicAbort(const char* expression, SourceLine place, const char* identifier)
{
    try {
        pkReporter().diagnostic(place, describe(expression, place) + stackText());
        if (identifier && *identifier) pkMsgf(SERVER_INTERNAL_ERROR, identifier);
        reportWork();
    } catch (const std::exception&) {
        pkReporter().lastWords(describe(expression, place));
    }
    // Thrown outside the try block, whose handler would otherwise catch it, since LogicError is a
    // std::exception.
    throw LogicError(identifier);
}

void pkException(const char* identifier)
{
    pkReporter().lastWords(
        std::string("The server ends at once because of an internal error.\nPK_EXCEPTION -- from: ") + identifier +
        stackText());
    std::abort();
}

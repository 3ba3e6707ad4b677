// Internal errors. A report must never hide the error that it tells of: when the output service itself fails, be it
// that this thread failed within it and holds its mutexes, the console still gets the text.
#include "output/check.h"

#include <cstdlib>
#include <utility>

#include "messages/kernel.h"
#include "output/outmsg.h"
#include "platform/stack.h"

static std::vector<void (*)(outStreamDesc*)>& reports()
{
    static std::vector<void (*)(outStreamDesc*)> routines;
    return routines;
}

void pkAtLogicAbort(void (*report)(outStreamDesc* out)) { reports().push_back(report); }

static void reportWork()
{
    static thread_local bool isReporting = false; // a report can fail, too
    if (std::exchange(isReporting, true)) return;
    for (const auto report : reports()) {
        try {
            report(nullptr);
        } catch (const std::exception&) { // the others may still tell something
        }
    }
    isReporting = false;
}

void pkLogicAbort(const char* expression, SourceLine place, const char* identifier)
{
    try {
        outDiagf(place, "Run-time assertion \"%s\" at %s(%d) failed.%s~", expression, place.file, place.line,
                 stackText().c_str());
        if (identifier && *identifier) outMsgf(SERVER_INTERNAL_ERROR, identifier);
        reportWork();
    } catch (const std::exception&) {
        outConsolef("Run-time assertion \"%s\" at %s(%d) failed.~", expression, place.file, place.line);
    }
    throw LogicError(identifier);
}

void pkException(const char* identifier)
{
    outConsolef("The server ends at once because of an internal error.~PK_EXCEPTION -- from: %s%s~", identifier,
                stackText().c_str());
    std::abort();
}

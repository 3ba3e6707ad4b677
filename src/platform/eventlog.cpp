// The machine's log is syslog.
#include "platform/eventlog.h"

#include <syslog.h>

static void report(int priority, std::string_view text)
{
    // The text need not end in a zero, so its length is passed along. Percent signs in it stay
    // plain text.
    syslog(LOG_DAEMON | priority, "%.*s", static_cast<int>(text.size()), text.data());
}

void eventReportError(std::string_view text) { report(LOG_ERR, text); }

void eventReportInformation(std::string_view text) { report(LOG_INFO, text); }

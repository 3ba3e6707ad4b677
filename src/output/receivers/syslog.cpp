// The receiver NTEVENTLOG: the machine's own log.
#include "output/receivers/receiver.h"
#include "platform/eventlog.h"

namespace
{
class Syslog : public EventWriter
{
    std::string write(const Event& event) override
    {
        const bool isError = event.severity == 'E' || event.severity == 'S';
        (isError ? eventReportError : eventReportInformation)(event.text);
        return {};
    }
};
} // namespace

std::unique_ptr<EventWriter> openSyslogReceiver(const std::string&, std::string&) { return std::make_unique<Syslog>(); }

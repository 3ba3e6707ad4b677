// The receivers FILE, with a record of fixed length for each event, and FILETEXT, with lines for people. FILE begins
// each event at a multiple of the record's length, so that a partial record does not shift the later ones.
#include <algorithm>

#include "kernel/bytes.h"
#include "kernel/paths.h"
#include "output/format.h"
#include "output/logfile.h"
#include "output/receivers/receiver.h"
#include "output/receivers/record.h"

namespace
{
class EventFile : public EventWriter
{
public:
    using Format = std::string(const Event& event);
    EventFile(LogFile log, Format* format, std::uint64_t unit) : log(std::move(log)), format(format), unit(unit) {}
    std::string write(const Event& event) override;

private:
    LogFile log;
    Format* const format;
    const std::uint64_t unit; // each event begins at a multiple of this
};
} // namespace

std::string EventFile::write(const Event& event)
{
    File& file = log.current();
    std::uint64_t end;
    if (const int error = file.size(end)) return fileErrorText(error);
    end = (end + unit - 1) / unit * unit;
    const std::string bytes = format(event);
    const int error = file.writeAt(end, std::as_bytes(std::span(bytes)));
    if (!error) return {};
    (void)file.resize(end);
    return fileErrorText(error);
}

static std::string recordOf(const Event& event) { return std::string(bytesAsText(eventRecord(event))); }

static std::string lineOf(const Event& event)
{
    std::string text = eventText(event);
    std::replace(text.begin(), text.end(), '\n', ' ');
    return dateTimeStr(event.date) + ' ' + text + '\n';
}

static std::unique_ptr<EventWriter> openTo(const std::string& path, EventFile::Format* format, std::uint64_t unit,
                                           std::string& reason)
{
    if (path.empty()) return nullptr;
    LogFile log;
    const int error = log.open(psInInstance(path), fileWrite | fileCreate);
    if (!error) return std::make_unique<EventFile>(std::move(log), format, unit);
    reason = path + ": " + fileErrorText(error);
    return nullptr;
}

std::unique_ptr<EventWriter> openFileReceiver(const std::string& target, std::string& reason)
{
    return openTo(target, recordOf, sizeof(EventRecord), reason);
}

std::unique_ptr<EventWriter> openFileTextReceiver(const std::string& target, std::string& reason)
{
    return openTo(target, lineOf, 1, reason);
}

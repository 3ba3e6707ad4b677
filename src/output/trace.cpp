// Trace records. A record is written to the file before the call that issues it returns.
#include "output/trace.h"

#include <cstdarg>
#include <cstdio>
#include <new>

#include "kernel/date.h"
#include "kernel/pkthread.h"
#include "kernel/strings.h"
#include "messages/output.h"
#include "output/out_private.h"
#include "output/outmsg.h"
#include "output/trace_private.h"
#include "platform/clock.h"

std::atomic<bool> traceFlags[static_cast<std::size_t>(TraceClass::count)];

Trace& trace = *new Trace; // never destroyed: threads may trace until the process is gone

// Node and process that the thread works for. Plain memory, so that a thread can trace until its very end.
using WorkName = char[65];
static thread_local WorkName threadNode, threadProcess;

static void setName(WorkName& place, std::string_view name)
{
    place[strUpper(name).copy(place, sizeof place - 1)] = '\0';
}

void trSetThreadNode(std::string_view name) { setName(threadNode, name); }
void trSetThreadProcess(std::string_view name) { setName(threadProcess, name); }

static bool isMine(const Focus& focus)
{
    if (focus.kind == TraceFocus::node) return focus.value == threadNode;
    if (focus.kind == TraceFocus::process) return focus.value == threadProcess;
    return focus.value == std::to_string(pkGetThreadContext().session);
}

static bool isWanted()
{
    if (!trace.isActive) return false;
    if (!trace.isFocused) return true;
    const Locked lock(trace.mutex);
    return std::any_of(trace.focuses.begin(), trace.focuses.end(), isMine);
}

std::string Trace::timeText()
{
    const std::int64_t now = clockMilliseconds();
    char text[32];
    if (now / 1000 != second) {
        second = now / 1000;
        const Date date = applyServerTimeOffset(timeToDate(second));
        std::snprintf(text, sizeof text, "%04d-%02d-%02d %02d:%02d:%02d", date.fullYear(), date.month, date.day,
                      date.hour, date.minute, date.second);
        secondText = text;
    }
    std::snprintf(text, sizeof text, ".%03d", static_cast<int>(now % 1000));
    return secondText + text;
}

int Trace::writeToFile(std::string record)
{
    if (form == TraceForm::tagged) record = "<trstar>" + record + "<trstop>";
    record += '\n';
    if (missing) record.insert(0, "---- " + std::to_string(missing) + " records are missing here. ----\n");
    const int error = file->append(std::move(record));
    if (!error) missing = 0;
    return error && missing++ == 0 ? error : 0;
}

static void write(SourceLine place, std::string_view text)
{
    if (text.ends_with('\n')) text.remove_suffix(1);
    std::string record =
        " [" + std::to_string(pkGetThreadIndex()) + "] " + place.file + '(' + std::to_string(place.line) + ") ";
    record += text;
    std::shared_ptr<TraceFile> file;
    int error = 0;
    {
        const Locked lock(trace.mutex);
        if (!trace.isActive) return;
        record.insert(0, trace.timeText());
        file = trace.file;
        if (file) error = trace.writeToFile(std::move(record));
    }
    if (!file) return consoleShow({.text = std::move(record), .date = localDate(), .context = {}});
    if (error) outMsgf(OUT_TRACE_FAILED, file->path(), fileErrorText(error));
}

void trPrintf(SourceLine place, const char* format, ...)
{
    if (!isWanted()) return;
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = outFormat(format, arguments);
    va_end(arguments);
    write(place, text);
}

TraceRecord::TraceRecord(SourceLine place) : place(place), isWanted(::isWanted()) {}

TraceRecord::~TraceRecord()
{
    if (!isWanted) return;
    try {
        write(place, text);
    } catch (const std::bad_alloc&) {
        const Locked lock(trace.mutex);
        trace.missing++;
    }
}

void TraceRecord::printf(const char* format, ...)
{
    if (!isWanted) return;
    std::va_list arguments;
    va_start(arguments, format);
    text += outFormat(format, arguments);
    va_end(arguments);
}

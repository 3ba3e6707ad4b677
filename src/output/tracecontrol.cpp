#include "output/tracecontrol.h"

#include <algorithm>
#include <cerrno>

#include "kernel/date.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "output/format.h"
#include "output/stream.h"
#include "output/trace.h"
#include "output/trace_private.h"

static std::shared_ptr<TraceFile> openFile(OutStreamDesc* out, const std::string& name, unsigned maxMegabytes)
{
    auto file = std::make_shared<TraceFile>();
    int error = file->open(psInInstance(name), std::uint64_t{maxMegabytes} << 20);
    if (!error) error = file->append(std::string(traceTitle) + ' ' + dateTimeStr(localDate()) + ".\n");
    if (!error) return file;
    const std::string reason = error == EEXIST ? "it exists and is no trace" : fileErrorText(error);
    outPrintf(out, "The trace cannot be written to %s: %s.~", name.c_str(), reason.c_str());
    return nullptr;
}

int trBeginTrace(OutStreamDesc* out, const std::string& file, unsigned maxMegabytes, TraceForm form)
{
    if (trace.isBegun.exchange(true)) {
        outPrintf(out, "A trace is active already. TRACE END ends it.~");
        return -1;
    }
    std::shared_ptr<TraceFile> opened;
    if (!file.empty() && !(opened = openFile(out, file, maxMegabytes))) {
        trace.isBegun = false;
        return -1;
    }
    {
        const Locked lock(trace.mutex);
        trace.file = std::move(opened);
        trace.form = form;
        trace.missing = 0;
        trace.isActive = true;
    }
    outPrintf(out, "The trace goes to %s.~", file.empty() ? "the console" : file.c_str());
    return 0;
}

int trFlush(OutStreamDesc* out)
{
    std::shared_ptr<TraceFile> file;
    {
        const Locked lock(trace.mutex);
        file = trace.file;
    }
    const int error = file ? file->sync() : 0;
    if (error)
        outPrintf(out, "The trace file %s cannot be written: %s.~", file->path().c_str(), fileErrorText(error).c_str());
    return error;
}

void trEndTrace(OutStreamDesc* out)
{
    if (!trace.isActive.exchange(false)) return outPrintf(out, "No trace is active.~");
    std::shared_ptr<TraceFile> file;
    std::uint64_t missing;
    {
        const Locked lock(trace.mutex);
        file = std::move(trace.file);
        missing = trace.missing;
    }
    file.reset();
    trace.isBegun = false;
    if (missing)
        outPrintf(out, "The last %llu records are missing in the trace: they could not be written.~",
                  static_cast<unsigned long long>(missing));
    outPrintf(out, "The trace has ended.~");
}

bool trIsActive() { return trace.isActive; }

namespace
{
struct ClassName {
    std::string_view name, group;
};
} // namespace

static constexpr ClassName classes[] = {
#define TRACE_CLASS(name, group) {#name, #group},
#include "output/traceclasses.def"
#undef TRACE_CLASS
};

static void setClasses(OutStreamDesc* out, std::string_view typed, bool enabled)
{
    const std::string wanted = strUpper(typed);
    bool found = false;
    for (std::size_t i = 0; i < std::size(classes); i++) {
        if (wanted != "*" && wanted != classes[i].name && wanted != classes[i].group) continue;
        traceFlags[i] = enabled;
        found = true;
    }
    if (!found) outPrintf(out, "Unknown trace class %s.~", wanted.c_str());
}

void trEnableClasses(OutStreamDesc* out, std::string_view name) { setClasses(out, name, true); }
void trDisableClasses(OutStreamDesc* out, std::string_view name) { setClasses(out, name, false); }

void trListClasses(OutStreamDesc* out)
{
    std::string_view group;
    std::string text;
    for (const ClassName& each : classes) {
        if (each.group != group) text += (text.empty() ? "" : "\n") + std::string(group = each.group) + ':';
        text += ' ';
        text += each.name;
    }
    outWriteText(out, text);
}

static std::string enabledClasses()
{
    std::string names;
    for (std::size_t i = 0; i < std::size(classes); i++)
        if (traceFlags[i]) names += ' ' + std::string(classes[i].name);
    return names.empty() ? " none" : names;
}

static std::string describe(const Focus& focus)
{
    static constexpr const char* kinds[] = {"", "node ", "session ", "process "};
    return kinds[static_cast<int>(focus.kind)] + focus.value;
}

void trFocusAdd(TraceFocus kind, std::string_view value)
{
    const Focus focus{kind, strUpper(value)};
    const Locked lock(trace.mutex);
    if (std::count(trace.focuses.begin(), trace.focuses.end(), focus) == 0) trace.focuses.push_back(focus);
    trace.isFocused = true;
}

void trFocusEnd(TraceFocus kind, std::string_view value)
{
    const Focus focus{kind, strUpper(value)};
    const Locked lock(trace.mutex);
    std::erase(trace.focuses, focus);
    trace.isFocused = !trace.focuses.empty();
}

void trFocusClear()
{
    const Locked lock(trace.mutex);
    trace.focuses.clear();
    trace.isFocused = false;
}

void trQuery(OutStreamDesc* out)
{
    std::string state = "No trace is active.", focuses;
    {
        const Locked lock(trace.mutex);
        if (trace.isActive) state = "The trace goes to " + (trace.file ? trace.file->path() : "the console") + '.';
        for (const Focus& focus : trace.focuses) focuses += (focuses.empty() ? " " : ", ") + describe(focus);
    }
    outPrintf(out, "%s~Enabled classes:%s~", state.c_str(), enabledClasses().c_str());
    if (!focuses.empty()) outPrintf(out, "Only for:%s~", focuses.c_str());
}

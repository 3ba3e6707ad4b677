/*
 * Keeps the flags of each traced target and a bounded list of recorded lines, both behind one
 * mutex. deviceTraceAdd stores text without looking at the flags, so its caller has to ask
 * deviceTraceFlags first. Ending a trace removes only the flags; its lines remain until newer ones
 * push them out.
 */
#include "device/scsi/devicetrace.h"

#include <atomic>
#include <deque>

#include "platform/mutex.h"
#include "platform/scsidevices.h"

namespace
{
struct Line {
    std::string kind, device, text;
    bool isOf(std::string_view target) const { return kind == target || device == target; }
};
} // namespace

static PkMutex mutex("device trace");
static std::map<std::string, unsigned, std::less<>> targets GUARDED_BY(mutex);
static std::deque<Line> lines GUARDED_BY(mutex);
static std::size_t bytes GUARDED_BY(mutex) = 0;
static std::atomic<bool> isOn = false;

static const char* kindOf(int type)
{
    return type == scsiChanger ? "LIBRARYDD" : type == scsiTape ? "TAPEDD" : "OPTICALDD";
}

void deviceTraceStart(const std::string& target, unsigned flags)
{
    const Locked lock(mutex);
    targets[target] = flags;
    isOn = true;
}

void deviceTraceEnd(const std::string& target)
{
    const Locked lock(mutex);
    targets.erase(target);
    isOn = !targets.empty();
}

std::vector<std::string> deviceTraceGet(const std::string& target)
{
    const Locked lock(mutex);
    std::vector<std::string> found;
    for (const Line& line : lines)
        if (line.isOf(target)) found.push_back(line.device + ": " + line.text);
    return found;
}

unsigned deviceTraceFlags(int type, std::string_view device)
{
    // Spares callers the mutex while nothing is traced; isOn is updated under the mutex whenever
    // targets changes.
    if (!isOn.load(std::memory_order_relaxed)) return 0;
    const Locked lock(mutex);
    unsigned flags = 0;
    for (const std::string_view target : {std::string_view(kindOf(type)), device})
        if (const auto found = targets.find(target); found != targets.end()) flags |= found->second;
    return flags;
}

void deviceTraceAdd(int type, const std::string& device, std::string text)
{
    static constexpr std::size_t most = 1'000'000;
    const Locked lock(mutex);
    bytes += text.size();
    lines.push_back({kindOf(type), device, std::move(text)});
    // Only text counts towards the limit, not the names. A text longer than the limit removes all
    // lines, itself included.
    for (; bytes > most; lines.pop_front()) bytes -= lines.front().text.size();
}

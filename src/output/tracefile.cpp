// Files of the trace. Lines are not buffered, so that a crash of the process loses none.
#include "output/tracefile.h"

#include "kernel/listfile.h"

static constexpr std::uint64_t keptOfStart = 64 * 1024;
static constexpr std::string_view continueMark = "---- The trace continues here. ----\n";
static constexpr std::string_view endMark = "---- The trace ends here; older lines follow. ----\n";

int TraceFile::open(const std::string& path, std::uint64_t maxBytes)
{
    limit = maxBytes;
    const auto isTrace = [](std::string_view start) { return start.substr(0, 200).find(traceTitle) != start.npos; };
    if (const int error = psCheckList(path, isTrace)) return error;
    if (const int error = file.open(path, fileWrite | fileCreate | filePrivate)) return error;
    return file.resize(0);
}

int TraceFile::startOver()
{
    if (const int error = file.resize(position)) return error;
    position = startSize;
    isOver = true;
    return 0;
}

int TraceFile::append(std::string lines)
{
    if (limit && position + lines.size() > limit) {
        if (const int error = startOver()) return error;
        lines.insert(0, continueMark);
        if (position + lines.size() > limit) lines = lines.substr(0, limit - position - 1) + '\n';
    }
    const std::size_t size = lines.size();
    if (isOver) lines += endMark;
    if (const int error = file.writeAt(position, std::as_bytes(std::span(lines)))) return error;
    position += size;
    if (!isOver && position <= keptOfStart) startSize = position;
    return 0;
}

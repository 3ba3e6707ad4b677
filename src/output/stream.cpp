// Output streams: bytes from several writers to one reader. While a table is written in parts, other records are held
// back until it ends.
#include "output/stream.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <utility>

#include "kernel/bytes.h"
#include "kernel/controls.h"
#include "messages/output.h"
#include "output/console.h"
#include "output/events.h"
#include "output/out_private.h"
#include "output/outmsg.h"
#include "output/streamerror.h"
#include "output/streamwriter.h"
#include "output/tableformat.h"
#include "platform/mutex.h"

static constexpr std::size_t fullAt = 64 * 1024;                    // writers wait from here on
static constexpr std::size_t keptForSlowReaders = 16 * 1024 * 1024; // limit for the server's own messages
static constexpr std::size_t longestText = 65535;                   // the length field has 16 bits

class OutStreamDesc
{
public:
    OutStreamDesc(std::string_view language, unsigned catches, StreamType type, OutStreamDesc* target = nullptr)
        : language(language), catches(catches), type(type), target(target)
    {
    }
    ~OutStreamDesc();

    void put(std::string_view record);  // waits while the stream is full
    void keep(std::string_view record); // never waits
    void putPiece(std::string_view text);
    int read(std::span<std::byte> buffer);
    void cancel();

    bool beginRecord(); // false: another record is open
    void putRecordPart(std::string_view bytes);
    void endRecord();

    std::string takeAll();
    bool isCancelled() const { return cancelled || (target && target->isCancelled()); }
    std::string describe();

    const std::string language;
    const unsigned catches;
    const StreamType type;
    OutStreamDesc* const target; // gets the whole output at the end, for an OutputBlock

    std::atomic<bool> hasError{false};

private:
    std::atomic<bool> cancelled{false}; // set under the mutex
    std::size_t unread() const REQUIRES(mutex) { return bytes.size() - taken; }
    void waitForRoom() REQUIRES(mutex);
    void add(std::string_view record) REQUIRES(mutex);
    void addUnfinishedLine() REQUIRES(mutex);

    PkMutex mutex{"output stream", LockRank::stream};
    PkCondition notEmpty, notFull;
    std::string bytes GUARDED_BY(mutex);
    std::size_t taken GUARDED_BY(mutex) = 0; // the part of `bytes` that has been read
    bool recordIsOpen GUARDED_BY(mutex) = false;
    std::string heldBack GUARDED_BY(mutex); // whole records that wait for the end of the open one
    std::string unfinishedLine GUARDED_BY(mutex);
    unsigned missing GUARDED_BY(mutex) = 0; // messages that were dropped
};

namespace
{
struct StreamRegistry {
    PkMutex mutex{"output streams", LockRank::streams};
    std::vector<OutStreamDesc*> streams GUARDED_BY(mutex);

    void remove(const OutStreamDesc* stream)
    {
        const Locked lock(mutex);
        std::erase(streams, stream);
    }
};
} // namespace
static StreamRegistry& registry = *new StreamRegistry; // never destroyed: threads may write until the process is gone

static void add16(std::string& to, unsigned value)
{
    char field[2];
    putBe16(field, static_cast<std::uint16_t>(value));
    to.append(field, sizeof field);
}

static void add32(std::string& to, std::uint32_t value)
{
    char field[4];
    putBe32(field, value);
    to.append(field, sizeof field);
}

static std::string beginOf(RecordKind kind) { return std::string(1, static_cast<char>(kind)); }

static std::string textRecord(RecordKind kind, std::string_view text)
{
    std::string record = beginOf(kind);
    add16(record, static_cast<unsigned>(text.size()));
    return record += text;
}

// Removes as much text as fits into a record, up to the end of a line if possible.
static std::string_view takeForRecord(std::string_view& text)
{
    std::size_t length = text.size();
    if (length > longestText) {
        const std::size_t lineEnd = text.rfind('\n', longestText - 1);
        length = lineEnd == std::string_view::npos ? longestText : lineEnd + 1;
    }
    const std::string_view piece = text.substr(0, length);
    text.remove_prefix(length);
    return piece;
}

static std::string textRecords(RecordKind kind, std::string_view text)
{
    std::string records;
    while (!text.empty()) records += textRecord(kind, takeForRecord(text));
    return records;
}

static std::string wholeLines(std::string_view text)
{
    std::string lines(text);
    if (!lines.ends_with('\n')) lines += '\n';
    return lines;
}

static std::string messageRecord(const ServerMessage& message)
{
    if (message.number == 0) return textRecords(RecordKind::text, wholeLines(message.text));
    std::string record = beginOf(RecordKind::message);
    const Date& date = message.date;
    add16(record, static_cast<unsigned>(date.fullYear()));
    for (const std::uint8_t part : {date.month, date.day, date.hour, date.minute, date.second})
        record += static_cast<char>(part);
    add16(record, message.number);
    record += message.severity;
    const std::string_view text = std::string_view(message.text).substr(0, longestText);
    add16(record, static_cast<unsigned>(text.size()));
    return record += text;
}

OutStreamDesc::~OutStreamDesc() { registry.remove(this); }

void OutStreamDesc::waitForRoom()
{
    while (!target && !cancelled && unread() >= fullAt) notFull.wait(mutex);
}

void OutStreamDesc::add(std::string_view record)
{
    if (isCancelled()) return;
    (recordIsOpen ? heldBack : bytes) += record;
    notEmpty.signal();
}

void OutStreamDesc::addUnfinishedLine()
{
    if (unfinishedLine.empty()) return;
    add(textRecords(RecordKind::text, unfinishedLine));
    unfinishedLine.clear();
}

void OutStreamDesc::put(std::string_view record)
{
    const Locked lock(mutex);
    waitForRoom();
    addUnfinishedLine();
    add(record);
}

void OutStreamDesc::keep(std::string_view record)
{
    const Locked lock(mutex);
    if (unread() + heldBack.size() + record.size() > keptForSlowReaders) {
        missing++;
        return;
    }
    if (missing) add(messageRecord(outMakeMessage(OUT_MESSAGES_MISSING.number, {UInt(missing)})));
    missing = 0;
    add(record);
}

// Writes text whose last line may be continued by the next piece.
void OutStreamDesc::putPiece(std::string_view text)
{
    const Locked lock(mutex);
    waitForRoom();
    unfinishedLine += text;
    const std::size_t complete =
        unfinishedLine.size() < longestText ? unfinishedLine.rfind('\n') + 1 : unfinishedLine.size();
    const std::string rest = unfinishedLine.substr(complete);
    unfinishedLine.resize(complete);
    addUnfinishedLine();
    unfinishedLine = rest;
}

// Fills the buffer. Takes available bytes at once, so that waiting writers can go on.
int OutStreamDesc::read(std::span<std::byte> buffer)
{
    const Locked lock(mutex);
    while (!buffer.empty()) {
        while (!cancelled && unread() == 0) notEmpty.wait(mutex);
        if (cancelled) return 5;
        const bool wasFull = unread() >= fullAt;
        const std::size_t count = std::min(buffer.size(), unread());
        std::memcpy(buffer.data(), bytes.data() + taken, count);
        buffer = buffer.subspan(count);
        taken += count;
        if (taken >= bytes.size() / 2) {
            bytes.erase(0, taken);
            taken = 0;
        }
        if (wasFull && unread() < fullAt) notFull.broadcast();
    }
    return 0;
}

void OutStreamDesc::cancel()
{
    const Locked lock(mutex);
    cancelled = true;
    for (std::string* const text : {&bytes, &heldBack, &unfinishedLine}) text->clear();
    taken = 0;
    notEmpty.broadcast();
    notFull.broadcast();
}

bool OutStreamDesc::beginRecord()
{
    const Locked lock(mutex);
    if (recordIsOpen) return false;
    addUnfinishedLine();
    return recordIsOpen = true;
}

void OutStreamDesc::putRecordPart(std::string_view part)
{
    const Locked lock(mutex);
    waitForRoom();
    if (isCancelled()) return;
    bytes += part;
    notEmpty.signal();
}

void OutStreamDesc::endRecord()
{
    const Locked lock(mutex);
    recordIsOpen = false;
    add(heldBack);
    heldBack.clear();
}

std::string OutStreamDesc::takeAll()
{
    const Locked lock(mutex);
    addUnfinishedLine();
    return std::exchange(bytes, {});
}

std::string OutStreamDesc::describe()
{
    const Locked lock(mutex);
    return "Stream type " + std::to_string(static_cast<int>(type)) + " (" + language + "), catches " +
           std::to_string(catches) + ", " + std::to_string(unread() + heldBack.size()) + " bytes to read" +
           (recordIsOpen ? ", a table is open" : "") + (cancelled ? ", cancelled" : "");
}

static OutStream enter(const OutStream& stream)
{
    const Locked lock(registry.mutex);
    registry.streams.push_back(stream.get());
    return stream;
}

OutStream outOpenStream(std::string_view language, unsigned catches, StreamType type)
{
    return enter(std::make_shared<OutStreamDesc>(language, catches, type));
}

void outCloseStream(const OutStream& stream)
{
    if (!stream) return;
    registry.remove(stream.get());
    stream->cancel();
}

void outCancelStream(OutStreamDesc& stream) { stream.cancel(); }

OutStreamDesc* outReaderAtConsole(OutStreamDesc& stream)
{
    if (stream.target) return outReaderAtConsole(*stream.target);
    return stream.catches & readAtConsole ? &stream : nullptr;
}

bool outStreamIsCancelled(const OutStreamDesc& stream) { return stream.isCancelled(); }

void outNoteError(OutStreamDesc& stream) { stream.hasError = true; }

bool outTakeError(OutStreamDesc& stream) { return stream.hasError.exchange(false); }

int outReadStream(OutStreamDesc& stream, std::span<std::byte> buffer) { return stream.read(buffer); }

void outWriteText(OutStreamDesc* stream, std::string_view text)
{
    if (stream)
        stream->put(textRecords(RecordKind::text, wholeLines(text)));
    else
        outDefaultOutput(wholeLines(text));
}

void outWriteBytes(OutStreamDesc* stream, std::string_view bytes)
{
    if (stream)
        stream->put(textRecords(RecordKind::bytes, bytes));
    else
        outDefaultOutput(bytes);
}

void outWriteQuestion(OutStreamDesc& stream, std::string_view text)
{
    stream.put(textRecords(RecordKind::question, wholeLines(text)));
}

// Formats a text, in which only "~" ends a line: line ends in inserts become blanks. To tell them apart, the text is
// formatted twice, with "~" as a line end and as a blank.
static std::string formatLines(const char* format, std::va_list arguments)
{
    std::va_list again;
    va_copy(again, arguments);
    std::string text = outFormat(format, arguments);
    const std::string other = outFormat(format, again, ' ');
    va_end(again);
    for (std::size_t i = 0; i < std::min(text.size(), other.size()); i++)
        if (text[i] == '\n') text[i] = other[i] == ' ' ? '\n' : ' ';
    return strWithoutControls(text, true);
}

void outPrintf(OutStreamDesc* stream, const char* format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = formatLines(format, arguments);
    va_end(arguments);
    if (stream)
        stream->putPiece(text);
    else
        outDefaultOutput(text);
}

void outCmdComplete(OutStreamDesc& stream, int returnCode, std::uint32_t value)
{
    std::string record = beginOf(RecordKind::end);
    add16(record, static_cast<unsigned>(returnCode));
    add32(record, value);
    stream.put(record);
}

StreamWriter::StreamWriter(OutStreamDesc* stream, RecordKind kind)
    : stream(stream), collects(!stream || !stream->beginRecord())
{
    append(beginOf(kind));
}

void StreamWriter::append(std::span<const std::byte> bytes)
{
    const std::string_view part = bytesAsText(bytes);
    if (collects)
        collected += part;
    else
        stream->putRecordPart(part);
}

bool StreamWriter::isCancelled() const { return stream && stream->isCancelled(); }

static void showAtConsole(std::string_view tableRecord)
{
    std::string_view rest = tableRecord.substr(1);
    const auto take = [&rest](std::span<std::byte> buffer) {
        if (buffer.size() > rest.size()) return -1;
        std::memcpy(buffer.data(), rest.data(), buffer.size());
        rest.remove_prefix(buffer.size());
        return 0;
    };
    if (formatTable(take, outConsoleWidth(), outDefaultOutput)) outDiagf(HERE, "A table could not be shown.~");
}

void StreamWriter::finish()
{
    if (!collects)
        stream->endRecord();
    else if (stream)
        stream->put(collected);
    else
        showAtConsole(collected);
}

StreamWriter::~StreamWriter()
{
    try {
        finish();
    } catch (const std::bad_alloc&) {
        if (stream) stream->cancel();
    }
}

static OutStream openFor(OutStreamDesc& stream)
{
    return enter(std::make_shared<OutStreamDesc>(stream.language, catchNothing, StreamType::command, &stream));
}

OutputBlock::OutputBlock(OutStreamDesc* stream) : stream(stream), gathered(stream ? openFor(*stream) : nullptr) {}

OutputBlock::~OutputBlock()
{
    if (!stream) return;
    try {
        stream->put(gathered->takeAll());
        if (outTakeError(*gathered)) outNoteError(*stream);
    } catch (const std::bad_alloc&) {
        stream->cancel();
    }
    outCloseStream(gathered);
}

static bool isFor(const OutStreamDesc& stream, ReceiverSet receivers)
{
    const bool isConsole = stream.type == StreamType::console || stream.type == StreamType::command;
    return receivers >> (isConsole ? receiverConsole : static_cast<int>(stream.type)) & 1;
}

static bool isCaught(const OutStreamDesc& stream, const ServerMessage& message, ReceiverSet receivers)
{
    if (stream.type == StreamType::eventServer) return false;
    if (message.forOperators && stream.catches & catchMounts) return true;
    return stream.catches & catchConsole && isFor(stream, receivers);
}

static std::string markRecord(ThreadContext context)
{
    if (!context.session && !context.process) return {};
    std::string record = beginOf(RecordKind::mark);
    add32(record, context.session);
    add32(record, context.process);
    return record.append(3, '\0');
}

void outCatchMessage(const ServerMessage& message, ReceiverSet receivers)
{
    const std::string record = messageRecord(message), mark = markRecord(message.context);
    const Locked lock(registry.mutex);
    for (OutStreamDesc* const stream : registry.streams)
        if (isCaught(*stream, message, receivers))
            stream->keep(stream->type == StreamType::activityLog ? mark + record : record);
}

void outCatchEvent(ReceiverSet receivers, std::span<const std::byte> record)
{
    const Locked lock(registry.mutex);
    for (OutStreamDesc* const stream : registry.streams)
        if (stream->catches & catchPeerEvents && isFor(*stream, receivers)) stream->keep(bytesAsText(record));
}

void outShowStreams(OutStreamDesc* out)
{
    std::vector<std::string> lines;
    {
        const Locked lock(registry.mutex);
        for (OutStreamDesc* const stream : registry.streams) lines.push_back(stream->describe());
    }
    for (const std::string& line : lines) outWriteText(out, line);
    outPrintf(out, "%zu streams~", lines.size());
}

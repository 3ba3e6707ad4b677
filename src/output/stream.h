// Output streams: the output for a command, a session, a console or an event receiver, as a sequence of records. Any
// number of threads write, one reads; writers wait while a stream is full.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/date.h"

enum CatchOptions : unsigned { // the server's own messages that a stream gets besides its own output
    catchNothing = 0,
    readAtConsole = 0x01,   // the reader is the server's console
    catchConsole = 0x80,    // messages that the event rules send to the stream's reader
    catchPeerEvents = 0x10, // events of clients and of other servers
    catchMounts = 0x20,     // requests to operators
};

// Values from 2 on are the number of the event receiver that reads the stream.
enum class StreamType : std::uint8_t { console = 0, command = 1, activityLog = 2, eventServer = 8 };

enum class RecordKind : std::uint8_t { // first byte of a record; fixed
    text = 1,
    table = 2,
    message = 3,
    question = 4,
    event = 5,
    width = 6,
    mark = 7,  // session and process of the record that follows, for the activity log
    bytes = 8, // bytes of a file, without line ends added
    end = 255,
};

class OutStreamDesc;
using OutStream = std::shared_ptr<OutStreamDesc>;

// Opens and registers a stream. It is destroyed after outCloseStream, when its last reference is gone.
OutStream outOpenStream(std::string_view language, unsigned catchOptions, StreamType type);
void outCloseStream(const OutStream& stream);
void outCancelStream(OutStreamDesc& stream); // wakes reader and writers; later output is dropped
bool outStreamIsCancelled(const OutStreamDesc& stream);
OutStreamDesc* outReaderAtConsole(OutStreamDesc& stream); // the console's stream, if this output goes there; else null

// Waits until the whole buffer is filled. 0, or 5 when the stream is cancelled.
[[nodiscard]] int outReadStream(OutStreamDesc& stream, std::span<std::byte> buffer);

// Writes whole lines, separated by '\n'; the last one needs no line end. No stream: the server's own output.
void outWriteText(OutStreamDesc* stream, std::string_view text);
void outWriteBytes(OutStreamDesc* stream, std::string_view bytes); // without a line end added
// Writes a formatted text. "~" in the format ends a line, "\~" is a tilde. The next call continues an open line.
void outPrintf(OutStreamDesc* stream, const char* format, ...) __attribute__((format(printf, 2, 3)));
void outCmdComplete(OutStreamDesc& stream, int returnCode, std::uint32_t value = 0); // the end record of a command

// Collects the output of one of several simultaneous commands. At the block's end the output goes to the stream in one
// piece.
class OutputBlock
{
public:
    explicit OutputBlock(OutStreamDesc* stream); // must outlive the block; null: nothing is collected
    ~OutputBlock();
    OutputBlock(const OutputBlock&) = delete;
    OutputBlock& operator=(const OutputBlock&) = delete;
    OutStreamDesc* out() const { return gathered.get(); } // is cancelled with the stream

private:
    OutStreamDesc* const stream;
    const OutStream gathered;
};

// A parsed record. The comment at a field names the kinds of records that have the field.
struct StreamRecord {
    RecordKind kind = RecordKind::end;
    std::string text;                       // text, question, message: whole lines, no line end after the last one
    Date date;                              // message
    std::uint16_t number = 0;               // message
    char severity = ' ';                    // message
    std::uint32_t session = 0, process = 0; // of the mark before the record
    std::uint32_t value = 0;                // end
    std::vector<std::byte> bytes;           // event: the record without its kind
};
// Reads the next record. 0, or 5: the stream is cancelled. For a table the caller then reads the rows by showTable.
[[nodiscard]] int outReadRecord(OutStreamDesc& stream, StreamRecord& record);

void outShowStreams(OutStreamDesc* out);

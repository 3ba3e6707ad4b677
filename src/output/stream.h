// Output streams: what a command, a session, a console or an event receiver is told, as a row of records. Any number
// of threads write, one reads. The records are sent to administrative clients byte for byte, so their form is fixed.
// Who writes to a full stream waits for its reader; the server's own messages never wait.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/date.h"

enum CatchOptions : unsigned { // which of the server's own messages a stream receives besides what is written to it
    catchNothing = 0,
    readAtConsole = 0x01,   // none: its reader is the server's console, which shows them anyway
    catchConsole = 0x80,    // the server's default output
    catchPeerEvents = 0x10, // events of clients and of other servers
    catchMounts = 0x20,     // requests to operators
    catchEverything = 0x08, // whatever the console's rules say
};

// From 2 up: the number of the event receiver that reads it.
enum class StreamType : std::uint8_t { console = 0, command = 1, activityLog = 2, eventServer = 8 };

enum class RecordKind : std::uint8_t { // first byte of a record; fixed
    text = 1,
    table = 2,
    message = 3,
    question = 4,
    event = 5,
    width = 6,
    mark = 7,  // session and process of the record that follows, for the activity log
    bytes = 8, // of a file, to be handed on as they are; sent as a text
    end = 255,
};

class outStreamDesc;
using OutStream = std::shared_ptr<outStreamDesc>;

// Opens a stream and registers it; the stream ends when outCloseStream has been called and its last holder lets go.
OutStream outOpenStream(std::string_view language, unsigned catchOptions, StreamType type);
void outCloseStream(const OutStream& stream);
void outCancelStream(outStreamDesc& stream); // reader and writers wake; what is written later is dropped
bool outStreamIsCancelled(const outStreamDesc& stream);
outStreamDesc* outReaderAtConsole(outStreamDesc& stream); // behind all blocks; null: others read it

// Takes exactly the bytes asked for, waiting until they are there. 0, or 5 when the stream is cancelled.
[[nodiscard]] int outReadStream(outStreamDesc& stream, std::span<std::byte> buffer);

// Whole lines, divided by '\n'; the last one needs no end. No stream: the server's own output.
void outWriteText(outStreamDesc* stream, std::string_view text);
void outWriteBytes(outStreamDesc* stream, std::string_view bytes); // exactly these, with no line end behind them
// "~" in the format ends a line, "\~" is the character itself. A line without an end is continued by the next call.
void outPrintf(outStreamDesc* stream, const char* format, ...) __attribute__((format(printf, 2, 3)));
void outStreamWidth(outStreamDesc& stream, std::uint16_t width);
void outCmdComplete(outStreamDesc& stream, int returnCode, std::uint32_t value = 0); // the end record of a command

// Gathers what one of several commands writes that run at the same time. It reaches the stream in one piece, when the
// block ends.
class OutputBlock
{
public:
    explicit OutputBlock(outStreamDesc* stream); // which must outlive it; none: nothing is gathered
    ~OutputBlock();
    OutputBlock(const OutputBlock&) = delete;
    OutputBlock& operator=(const OutputBlock&) = delete;
    outStreamDesc* out() const { return gathered.get(); } // is cancelled with the other one

private:
    outStreamDesc* const stream;
    const OutStream gathered;
};

// A whole record, taken apart, for every reader that shows text: consoles, sessions, the activity log, web pages.
struct StreamRecord {
    RecordKind kind = RecordKind::end;
    std::string text;                       // text, question, message: whole lines, the last one without its end
    Date date;                              // message
    std::uint16_t number = 0;               // message
    char severity = ' ';                    // message
    std::uint32_t session = 0, process = 0; // of the mark before it
    std::uint16_t width = 0;                // width
    int returnCode = 0;                     // end
    std::uint32_t value = 0;                // end
    std::vector<std::byte> bytes;           // event: the record as it stands, without its kind
};
// The next record; 0, or 5 when the stream is cancelled. The caller reads what follows a table record: showTable.
[[nodiscard]] int outReadRecord(outStreamDesc& stream, StreamRecord& record);

void outShowStreams(outStreamDesc* out);

// Sessions that show the server's messages. The client gets them as records of the server's output streams, each in a
// verb of its own.
#include "session/smconsole.h"

#include "kernel/bytes.h"
#include "kernel/options.h"
#include "output/receivers/record.h"
#include "output/tableformat.h"
#include "output/trace.h"
#include "session/session.h"
#include "session/verbs/verbs.h"

// ---- Records -------------------------------------------------------------------------------------------------------

// Sends a record: the head, which ends with room for the length of the text, and the text.
static bool sendRecord(SmSession& sess, std::vector<std::byte> head, std::string_view text)
{
    constexpr std::size_t longest = 32000;
    do {
        const std::string_view piece = text.substr(0, longest);
        text.remove_prefix(piece.size());
        putBe16(head.data() + head.size() - 2, static_cast<std::uint16_t>(piece.size()));
        std::vector<std::byte> record = head;
        const std::span<const std::byte> bytes = std::as_bytes(std::span(piece));
        record.insert(record.end(), bytes.begin(), bytes.end());
        VerbBuilder verb(VB_AdmCmdResp);
        verb.set(vb::AdmCmdResp::output, record);
        if (!smSendVerb(sess, verb)) return false;
    } while (!text.empty());
    return smFlushVerb(sess);
}

static bool sendText(SmSession& sess, std::string_view text)
{
    return sendRecord(sess, {static_cast<std::byte>(RecordKind::text), {}, {}}, text);
}

static bool sendMessage(SmSession& sess, const StreamRecord& message, char lineEnd)
{
    constexpr std::size_t headSize = 13;
    std::vector<std::byte> head(headSize);
    const Date& date = message.date;
    head[0] = static_cast<std::byte>(RecordKind::message);
    putBe16(&head[1], static_cast<std::uint16_t>(date.fullYear()));
    bytes::store(&head[3], std::array{date.month, date.day, date.hour, date.minute, date.second});
    putBe16(&head[8], message.number);
    head[10] = static_cast<std::byte>(message.severity);
    return sendRecord(sess, head, message.text + lineEnd);
}

// ---- Events of clients and other servers ---------------------------------------------------------------------------

bool smIsOwnEvent(const std::vector<std::byte>& event) { return event[3] == static_cast<std::byte>(EventOrigin::own); }

StreamRecord smEventMessage(const std::vector<std::byte>& bytes)
{
    const Event event = eventOfStreamRecord(bytes);
    StreamRecord message;
    message.number = event.number;
    message.severity = event.severity;
    message.date = event.date;
    message.text = eventText(event);
    return message;
}

// ---- The sessions --------------------------------------------------------------------------------------------------

static bool relay(SmSession& sess, OutStreamDesc& stream, const StreamRecord& record, char lineEnd)
{
    switch (record.kind) {
    case RecordKind::text:
        return sendText(sess, record.text + '\n');
    case RecordKind::message:
        return sendMessage(sess, record, lineEnd);
    case RecordKind::event:
        return smIsOwnEvent(record.bytes) || sendMessage(sess, smEventMessage(record.bytes), lineEnd);
    case RecordKind::table: {
        constexpr int width = 80;
        showTable(stream, width, [&sess](std::string_view lines) { (void)sendText(sess, lines); });
        return !smHasEnded(sess);
    }
    default:
        TRACE(SESSION, "session %u: a record of kind %d ends the console", sess.sessNum, static_cast<int>(record.kind));
        return false;
    }
}

static void relayAll(SmSession& sess, unsigned catches, StreamType type, char lineEnd)
{
    const OutStream stream = outOpenStream(options.language.get(), catches, type);
    {
        const Locked locked(sess.mutex);
        sess.adminStream = stream; // an abort of the session ends the stream
    }
    (void)smFlushVerb(sess); // the answer to the sign-on
    StreamRecord record;
    while (!smHasEnded(sess) && outReadRecord(*stream, record) == 0 && relay(sess, *stream, record, lineEnd)) {
    }
    outCloseStream(stream);
}

// Clients of remote consoles take "~" for the end of a message's last line, mount consoles the usual line end.
void smRemoteConsoleSession(SmSession& sess)
{
    relayAll(sess, catchConsole | catchPeerEvents, StreamType::console, '~');
}

void smMountConsoleSession(SmSession& sess) { relayAll(sess, catchMounts, StreamType::command, '\n'); }

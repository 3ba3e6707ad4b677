// Runs a command on another server. The other server sends its output as records, which are written here as they come.
#include "session/smissue.h"

#include "command/rc.h"
#include "kernel/atend.h"
#include "kernel/bytes.h"
#include "kernel/strings.h"
#include "messages/server.h"
#include "output/outmsg.h"
#include "output/streamerror.h"
#include "output/streamwriter.h"
#include "output/table.h"
#include "session/verbs/smcipher.h"
#include "session/verbs/verbs.h"

void OutputTurn::take()
{
    const Locked locked(mutex);
    while (isTaken) changed.wait(mutex);
    isTaken = true;
}

void OutputTurn::give()
{
    const Locked locked(mutex);
    isTaken = false;
    changed.signal();
}

// ---- Cancelling ----------------------------------------------------------------------------------------------------

namespace
{
struct Running {
    std::uint32_t issuer;
    SmServSess* server;
};
} // namespace
static PkMutex mutex{"routed commands"};
static std::vector<Running> running GUARDED_BY(mutex);

void smCancelCommandsOf(SmSession& issuer)
{
    std::vector<Session> there; // ended without the mutex: ending a session calls this routine again
    {
        const Locked locked(mutex);
        for (const Running& command : running)
            if (command.issuer == issuer.sessNum) there.push_back(command.server->sess);
    }
    for (const Session& sess : there) smAbortSession(*sess, TermReason::cancelled);
}

// ---- Output --------------------------------------------------------------------------------------------------------

namespace
{
class Relay
{
public:
    Relay(SmServSess& server, RoutedCommand& command) : server(server), command(command) {}
    ~Relay()
    {
        if (hasTurn) command.turn.give();
    }
    int run();
    void begin(); // waits for its turn
    void tell(Message<Text, Text> message);

private:
    std::string take(std::size_t size);
    unsigned take16() { return be16(take(2).data()); }
    void passRecord(RecordKind kind);
    void passText();
    void passTable();
    bool takeRow(unsigned columns, std::string& row); // false: there are no more rows
    bool isForRemoval() const;
    void stop(Message<Text, Text> why);
    int breakOff();

    SmServSess& server;
    RoutedCommand& command;
    std::string received;
    bool hasTurn = false, hasError = false;
    bool isBroken = false; // true: take() gives only zeros
    Message<Text, Text> fault = SM_STOS_OUTPUT_TERM_ERR;
};
} // namespace

void Relay::begin()
{
    if (hasTurn) return;
    command.turn.take();
    hasTurn = true;
    tell(SM_STOS_OUTPUT_BEGIN);
}

void Relay::tell(Message<Text, Text> message) { outTextf(command.out, message, server.request.server, command.shown); }

void Relay::stop(Message<Text, Text> why)
{
    if (!isBroken) fault = why;
    isBroken = true;
}

std::string Relay::take(std::size_t size)
{
    while (received.size() < size && !isBroken) {
        const Verb verb = server.receiveAny();
        if (verb.code() != VB_AdmCmdResp) stop(verb ? SM_STOS_ERROR_RECEIVING : SM_STOS_OUTPUT_TERM_ERR);
        const std::span<const std::byte> bytes = verb[vb::AdmCmdResp::output];
        received.append(bytesAsText(bytes));
    }
    if (isBroken) return std::string(size, '\0');
    std::string taken = received.substr(0, size);
    received.erase(0, size);
    return taken;
}

static bool isError(std::string_view text) // the number of an error message ends with its severity
{
    const std::size_t end = text.find_first_not_of("0123456789", 3);
    return text.starts_with("KVQ") && end != text.npos && (text[end] == 'E' || text[end] == 'S');
}

bool Relay::isForRemoval() const
{
    const std::string words = strUpper(strTrim(command.text));
    return words.starts_with("DEL") || words.starts_with("REM");
}

void Relay::passText()
{
    const std::string text = server.fromTarget(take(take16()));
    hasError |= isError(text);
    if (!isBroken) outWriteText(command.out, text);
}

bool Relay::takeRow(unsigned columns, std::string& row)
{
    constexpr int otherText = 4;
    bool isInList = false;
    row.clear();
    for (unsigned cells = 0; cells < columns;) {
        const std::string head = take(6), value = take(be16(&head[4]));
        const int kind = static_cast<std::uint8_t>(head[0]);
        const bool isText = kind == itemText || kind == otherText;
        if (kind == itemTableEnds || isBroken) return false;
        const bool isDate = kind >= itemDate && kind <= itemDateTime;
        if (!isText && kind > itemSigned && !isDate && kind < itemEmpty) {
            stop(SM_STOS_OUTPUT_UNKNOWN_ITEM);
            return false;
        }
        row += head + (isText ? server.fromTarget(value) : value);
        if (kind == itemListBegins) isInList = true;
        if (kind == itemListEnds) isInList = false;
        if (!isInList) cells++;
    }
    return !row.empty();
}

// Passes a table on. The table's end is written even when the other server breaks off, since readers wait for it.
void Relay::passTable()
{
    constexpr std::string_view tableEnd("\xFF\0\0\0\0\0", 6);
    const std::string head = take(4), title = server.fromTarget(take(be16(&head[2])));
    const unsigned columns = be16(head.data());
    std::string all = head + title;
    for (unsigned i = 0; i < columns && !isBroken; i++) {
        const std::string column = take(5);
        all += column + server.fromTarget(take(be16(&column[3])));
    }
    if (columns == 0) stop(SM_STOS_OUTPUT_UNKNOWN_ITEM);
    if (isBroken) return;

    StreamWriter table(command.out, RecordKind::table);
    table.append(all);
    for (std::string row; takeRow(columns, row);) table.append(row);
    table.append(tableEnd);
}

void Relay::passRecord(RecordKind kind)
{
    switch (kind) {
    case RecordKind::text:
    case RecordKind::question:
        return passText();
    case RecordKind::table:
        return passTable();
    default:
        stop(SM_STOS_OUTPUT_UNKNOWN_ITEM);
    }
}

// The output has broken off. For HALT that is no failure: the server may halt before it has answered.
int Relay::breakOff()
{
    constexpr std::string_view halt = "HALT";
    server.isLost = true;
    begin();
    const bool isSilent = fault.number == SM_STOS_OUTPUT_TERM_ERR.number;
    if (isSilent && strUpper(strTrim(command.text)).starts_with(halt)) {
        tell(SM_STOS_HALT_COMPLETED);
        return RC_OK;
    }
    if (!isSilent) tell(fault);
    tell(SM_STOS_OUTPUT_TERM_ERR);
    return servFailed;
}

int Relay::run()
{
    while (!isBroken) {
        const auto kind = static_cast<RecordKind>(take(1)[0]);
        if (isBroken) break;
        begin();
        if (kind != RecordKind::end) {
            passRecord(kind);
            continue;
        }
        const int rc = static_cast<std::int16_t>(take16());
        take(4);
        if (isBroken) break;
        tell(SM_STOS_OUTPUT_COMPLETED);
        if (hasError && !(rc == RC_NOTFOUND && isForRemoval())) outNoteError(*command.out);
        return rc;
    }
    return breakOff();
}

// ---- The command ---------------------------------------------------------------------------------------------------

static bool sendCommand(SmServSess& server, const std::string& command)
{
    std::string text = server.toTarget(command);
    std::vector<std::byte> enciphered;
    const bool done = smEncrypt(server.sess->key, std::as_bytes(std::span(text)), enciphered);
    wipeMemory(std::as_writable_bytes(std::span(text)));
    if (!done) return false;
    VerbBuilder verb(VB_AdmCmd);
    verb.set(vb::AdmCmd::command, bytesAsText(enciphered)).set(vb::AdmCmd::impliedCommit, 1);
    return server.send(verb);
}

int issueCmd(SmServSess& server, RoutedCommand& command)
{
    {
        const Locked locked(mutex);
        running.push_back({command.issuer, &server});
    }
    const AtEnd end([&server] {
        const Locked locked(mutex);
        std::erase_if(running, [&server](const Running& one) { return one.server == &server; });
    });
    if (outStreamIsCancelled(*command.out)) server.cancel(); // the command was cancelled before it was in `running`
    Relay relay(server, command);
    if (sendCommand(server, command.text)) return relay.run();
    relay.begin();
    relay.tell(SM_STOS_ERROR_SENDING);
    relay.tell(SM_STOS_OUTPUT_TERM_ERR);
    return servFailed;
}

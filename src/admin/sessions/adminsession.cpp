// Serves the sessions of administrators. Each command runs on a thread of its own, and the session's thread sends the
// output to the peer.
#include "admin/sessions/adminsession.h"

#include <array>

#include "accounts/serverdate.h"
#include "command/command.h"
#include "export/xiexchange.h"
#include "kernel/atend.h"
#include "kernel/bytes.h"
#include "kernel/convert.h"
#include "kernel/pkthread.h"
#include "kernel/strings.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "output/table.h"
#include "platform/locale.h"
#include "process/process.h"
#include "session/smissue.h"
#include "session/verbs/smcipher.h"
#include "session/verbs/verbs.h"

// ---- Languages -----------------------------------------------------------------------------------------------------

// A byte of the record in which newer clients describe their language.
static unsigned languageByte(const SmSession& sess, std::size_t index)
{
    return index < sess.languageRecord.size() ? static_cast<unsigned char>(sess.languageRecord[index]) : 0;
}

static bool wantsDocuments(const SmSession& sess)
{
    enum { version = 1, form = 4, firstVersion = 3, xmlForm = 1 }; // fixed: sent
    return sess.funcMap.has(wantsXml) && languageByte(sess, version) >= firstVersion &&
           languageByte(sess, form) == xmlForm;
}

static bool writesUtf8(const SmSession& sess)
{
    enum { codePage = 5, utf8 = 3 }; // fixed: sent
    return sess.isUnicode || (wantsDocuments(sess) && languageByte(sess, codePage) == utf8);
}

static std::string documentHead()
{
    const SystemLocale& locale = systemLocale();
    const auto orElse = [](const std::string& sign, const char* usual) { return sign.empty() ? usual : sign; };
    return "<?xml version=\"1.0\" encoding=\"" + locale.codePage +
           "\"?>\n<qvtresults xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\""
           " xsi:noNamespaceSchemaLocation=\"kvsresult.xsd\" t=\"" +
           orElse(locale.thousandsSeparator, ",") + "\" d=\"" + orElse(locale.decimalPoint, ".") + "\">\n";
}

// ---- Output --------------------------------------------------------------------------------------------------------

namespace
{
class OutputSender
{
public:
    OutputSender(SmSession& sess, OutStreamDesc& out) : sess(sess), out(out), mayBeginDocument(wantsDocuments(sess)) {}
    bool sendRecords(); // false: the output or the session broke off

private:
    void read(std::span<std::byte> bytes);
    template <std::size_t size> std::array<std::byte, size> read();
    template <std::size_t size> std::array<std::byte, size> pass();
    void pass(std::size_t size);
    void passRecord(RecordKind kind);
    void passText(RecordKind kind);
    void passBytes();
    void passTable();
    void put(std::span<const std::byte> bytes);
    void putKind(RecordKind kind) { put(std::array{static_cast<std::byte>(kind)}); }
    void putText(std::string_view text);
    void send();

    SmSession& sess;
    OutStreamDesc& out;
    std::array<std::byte, 2048> verb; // fixed: peers take no longer ones
    std::size_t used = shortVerbHeader;
    bool isBroken = false;
    bool mayBeginDocument, isInDocument = false;
};
} // namespace

void OutputSender::send()
{
    verbWriteHeader(verb.data(), VB_AdmCmdResp, used);
    if (!smSendVerb(sess, std::span(verb).first(used))) smAbortSession(sess, TermReason::severed);
    used = shortVerbHeader;
}

void OutputSender::pass(std::size_t size)
{
    while (size > 0 && !isBroken) {
        if (used == verb.size()) send();
        const std::size_t part = std::min(size, verb.size() - used);
        isBroken = outReadStream(out, std::span(verb).subspan(used, part)) != 0;
        used += part;
        size -= part;
    }
}

void OutputSender::put(std::span<const std::byte> bytes)
{
    for (const std::byte byte : bytes) {
        if (used == verb.size()) send();
        verb[used++] = byte;
    }
}

void OutputSender::putText(std::string_view text)
{
    std::array<std::byte, 2> size;
    putBe16(size.data(), static_cast<std::uint16_t>(text.size()));
    putKind(RecordKind::text);
    put(size);
    put(std::as_bytes(std::span(text)));
}

void OutputSender::read(std::span<std::byte> bytes)
{
    if (!isBroken) isBroken = outReadStream(out, bytes) != 0;
}

template <std::size_t size> std::array<std::byte, size> OutputSender::read()
{
    std::array<std::byte, size> head{};
    read(head);
    return head;
}

template <std::size_t size> std::array<std::byte, size> OutputSender::pass()
{
    const auto head = read<size>();
    if (!isBroken) put(head);
    return head;
}

// Passes a text on. If the peer wants XML, the first text begins a document, unless the text is a document itself.
void OutputSender::passText(RecordKind kind)
{
    static constexpr std::string_view mark = "<?xml";
    const auto head = read<2>();
    std::string begin(std::min<std::size_t>(be16(head.data()), mark.size()), ' ');
    read(std::as_writable_bytes(std::span(begin)));
    if (isBroken) return;
    if (std::exchange(mayBeginDocument, false) && begin != mark) {
        putText(documentHead());
        isInDocument = true;
    }
    putKind(kind);
    put(head);
    put(std::as_bytes(std::span(begin)));
    pass(be16(head.data()) - begin.size());
}

void OutputSender::passBytes()
{
    putKind(RecordKind::text);
    pass(be16(pass<2>().data()));
}

void OutputSender::passTable()
{
    const auto head = pass<4>();
    pass(be16(&head[2]));
    for (unsigned columns = be16(head.data()); columns > 0 && !isBroken; columns--) pass(be16(&pass<5>()[3]));
    for (bool isEnd = false; !isEnd && !isBroken;) {
        const auto item = pass<6>();
        isEnd = item[0] == std::byte{itemTableEnds};
        pass(be16(&item[4]));
    }
}

void OutputSender::passRecord(RecordKind kind)
{
    switch (kind) {
    case RecordKind::text:
    case RecordKind::question:
        return passText(kind);
    case RecordKind::bytes:
        return passBytes();
    case RecordKind::table:
        putKind(kind);
        return passTable();
    case RecordKind::end:
        if (isInDocument) putText("</qvtresults>");
        putKind(kind);
        return pass(6);
    default:
        outDiagf(HERE, "Session %u: output of kind %d is none of a command.~", sess.sessNum, static_cast<int>(kind));
        isBroken = true;
    }
}

bool OutputSender::sendRecords()
{
    constexpr std::array lostOutput{std::byte{255}, std::byte{0}, std::byte{29}, // fixed: the end of a broken output
                                    std::byte{0},   std::byte{0}, std::byte{0},  std::byte{0}};
    for (RecordKind kind{}; kind != RecordKind::end && !isBroken;) {
        kind = static_cast<RecordKind>(read<1>()[0]);
        if (!isBroken) passRecord(kind);
    }
    if (isBroken) put(lostOutput);
    send();
    return !isBroken && smFlushVerb(sess);
}

// ---- Commands ------------------------------------------------------------------------------------------------------

namespace
{
struct AdminSession {
    SmSession& sess;
    const OutStream out;
    AdmCmdDesc cmd{};
    std::unique_ptr<XiExchange> exchange{}; // of a program that exports or imports

    explicit AdminSession(SmSession& sess);
    ~AdminSession();
    void serve();

private:
    bool answer(const Verb& verb); // false: the session is over
    bool takeCommand(const Verb& verb);
    bool decipher(std::string_view sent);
    bool convert();
    bool mayRun();
    bool runCommand();
};
} // namespace

bool AdminSession::runCommand()
{
    const auto run = [this] {
        pkSetThreadSession(sess.sessNum);
        int rc = RC_ERROR;
        const AtEnd end([&] { outCmdComplete(*out, rc, procTakeLastStarted()); });
        return rc = admCommand(cmd);
    };
    ThreadIndex thread = -1;
    bool hasEnded = false;
    const AtEnd join([&] {
        if (!hasEnded) outCancelStream(*out); // the command must not wait for a reader
        pkJoinThread(thread);
    });
    if (pkCreateThread("SmAdminCommandThread", run, &thread) != 0) {
        smAbortSession(sess, TermReason::memory);
        return false;
    }
    hasEnded = OutputSender(sess, *out).sendRecords();
    if (!hasEnded) smAbortSession(sess, TermReason::internal);
    return hasEnded;
}

bool AdminSession::takeCommand(const Verb& verb)
{
    const std::string_view sent = verb[vb::AdmCmd::command];
    cmd.impliedCommit = verb[vb::AdmCmd::impliedCommit] == 1;
    cmd.confirms = verb[vb::AdmCmd::confirmMode] != 0;
    if (sess.kind == SessionKind::admin && sess.key.size() && !sent.empty()) {
        if (!decipher(sent)) return false;
    } else {
        cmd.text = sent;
    }
    return !writesUtf8(sess) || convert();
}

bool AdminSession::decipher(std::string_view sent)
{
    std::vector<std::byte> clear;
    if (!smDecrypt(sess.key, std::as_bytes(std::span(sent)), clear) || clear.size() > sent.size()) {
        outDiagf(HERE, "Session %u (%s): a command could not be deciphered.~", sess.sessNum, sess.id.c_str());
        smAbortSession(sess, TermReason::internal);
        return false;
    }
    cmd.text = bytesAsText(clear);
    wipeMemory(clear);
    return true;
}

bool AdminSession::convert()
{
    std::string converted;
    if (psConvertStr(cmd.text, TextForm::utf8, TextForm::local, converted) != 0) {
        outDiagf(HERE, "Session %u (%s): a command has characters that this server does not have.~", sess.sessNum,
                 sess.id.c_str());
        smAbortSession(sess, TermReason::internal);
        return false;
    }
    cmd.text.swap(converted);
    wipeMemory(std::as_writable_bytes(std::span(converted)));
    return true;
}

bool AdminSession::mayRun()
{
    if (sess.kind != SessionKind::snmpAdmin) return true;
    std::vector<AdmToken> words;
    if (pkTokenizeCommand(cmd.text, words) == TokenRc::ok && words.size() > 1 && strUpper(words[0].text) == "RUN")
        return true;
    outMsgf(SESS_SNMP_COMMAND_BAD);
    smAbortSession(sess, TermReason::protocol);
    return false;
}

bool AdminSession::answer(const Verb& verb)
{
    switch (verb.code()) {
    case VB_SignOff:
    case VB_SignOffEnhanced:
        return false;
    case VB_Ping:
        return smSendVerb(sess, VerbBuilder(VB_Ping).finish());
    case VB_TimeQry:
        return smSendTime(sess);
    case VB_AdmCmd: {
        const bool isServed = takeCommand(verb) && mayRun() && runCommand();
        wipeMemory(std::as_writable_bytes(std::span(cmd.text)));
        return isServed;
    }
    default:
        if (exchange)
            return exchange->answer(verb, [this](const std::string& command) {
                cmd.text = command;
                return runCommand();
            });
        return smOutOfSequence(sess, verb);
    }
}

// ---- The session ---------------------------------------------------------------------------------------------------

AdminSession::AdminSession(SmSession& sess)
    : sess(sess), out(outOpenStream(sess.language, catchNothing, StreamType::command))
{
    cmd.out = out.get();
    cmd.administrator = sess.id;
    cmd.session->mustAcceptDate = !admCheckServerDate();
    if (sess.kind == SessionKind::exportImport) exchange = xiMakeExchange(sess);
    const Locked locked(sess.mutex);
    sess.adminStream = out; // an abort of the session ends the output
}

AdminSession::~AdminSession()
{
    {
        const Locked locked(sess.mutex);
        sess.adminStream = nullptr;
    }
    outCloseStream(out);
}

void AdminSession::serve()
{
    for (Verb verb = smRecvVerb(sess); verb && answer(verb);) verb = smRecvVerb(sess);
}

void smAdminSession(SmSession& sess, SignOn&) { AdminSession(sess).serve(); }

static const bool areCancelled = (smAtAbort(smCancelCommandsOf), true);

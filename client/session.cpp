/*
 * Carries verbs between a client and its server: run() signs on, does the caller's work and signs
 * off, and begins again in a new session when the connection is lost. Outgoing verbs gather in
 * `sent` until a flush, a receive() or a large piece of data writes them. Incoming bytes gather in
 * `received`, from which receive() hands out one verb at a time as a view. The kind of exception
 * steers the retries: run() catches Disconnected and tries again, while a Failure passes through
 * to its caller.
 */
#include "client/session.h"

#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "kernel/pkthread.h"
#include "kernel/strings.h"
#include "platform/clock.h"
#include "session/signon/smsignon.h"
#include "session/verbs/nodereason.h"
#include "session/verbs/smcipher.h"

using Words = std::pair<int, const char*>;

// `otherwise` has to end inside an open parenthesis, since an unlisted code is appended to it
// together with the closing one.
static std::string wordsIn(std::span<const Words> all, int code, const char* otherwise)
{
    const auto found = std::ranges::find(all, code, &Words::first);
    return found != all.end() ? found->second : otherwise + std::to_string(code) + ")";
}

// The texts are fragments without a full stop, because callers put them behind a colon and add
// their own ending.
std::string wordsFor(int reason)
{
    static constexpr const char* mountPoints =
        "the node already uses as many mount points as it may, or needs more than MAXNUMMP allows it";
    static constexpr Words words[] = {
        {nodeNoMountPoint, mountPoints},
        {nodeMountLimit, mountPoints},
        {nodeTooLarge, "it is too large for the server's storage pools"},
        {nodeNoSpace, "the server's storage pool is full, or its disk is missing"},
        {nodeUnavailable, "a volume or a drive that the server needs cannot be used now"},
        {nodeDataUnavailable, "a volume that the server needs cannot be used now, or the data is damaged there"},
        {nodeWriteFailed, "the server could not write the data, or other work was in the way"},
        {nodeNoFs, "the filespace is not there any more, or is being deleted"},
        {nodeNoLogSpace, "the server's recovery log is full"},
        {nodeNoDbSpace, "the server's database is full"},
        {nodeNoDestination, "the node's policy names no place for backups"},
        {nodeNotWritable, "the storage pool does not exist, or nothing may be written there"},
        {nodeReadFailed, "the server could not read the data"},
        {nodeRestoreRuns, "a restore that was interrupted holds the filespace: CANCEL RESTORE ends it"},
        {nodeNoCopy, "the copy in another storage pool cannot be written"}};
    return wordsIn(words, reason, "something went wrong on the server (reason ");
}

// Completes the sentence that signOn() begins with "does not let node ... in: ", so "it" in these
// texts is the node.
static std::string wordsForSignOn(int code)
{
    static constexpr Words words[] = {{signOnNoRoom, "too many others work there now"},
                                      {signOnUnknown, "it is not registered"},
                                      {signOnExpired, "its password has expired, and UPDATE NODE gives it a new one"},
                                      {signOnLocked, "it is locked"},
                                      {signOnNotNow, "no nodes may work there now"},
                                      {signOnNoDbSpace, "the database is full"},
                                      {signOnNoLogSpace, "the recovery log is full"},
                                      {signOnOnAdminPort, "this port is for administrators"}};
    return wordsIn(words, code, "the messages of the server tell why (result ");
}

// ---- The connection ------------------------------------------------------------------------------------------------

static constexpr std::uint32_t patienceMs = 10'000, signOnPatienceMs = 30'000;
// patienceSeconds is computed from this value, so it must stay below: the statics of a source file
// are initialized from top to bottom.
static const bool isSeen = isatty(STDERR_FILENO) == 1;
static const unsigned patienceSeconds = isSeen ? 20 : 0; // 0: for ever

// Runs as a signal handler in the middle of a blocked read or write, so it may use only calls that
// are allowed there, such as write() and signal(), but not stdio or anything that allocates
// memory.
static void tellSilence(int) // a terminal that says nothing looks like a dead program
{
    static constexpr std::string_view words =
        "The server is at work, or waits for a tape: QUERY SESSION and QUERY REQUEST there tell.\n";
    (void)!write(STDERR_FILENO, words.data(), words.size());
    std::signal(SIGALRM, SIG_IGN); // once is enough
}

ClientSession::ClientSession(const std::string& server, const std::string& node) : node(strUpper(node))
{
    // Without this, writing to a connection that the server has closed would kill the process. Now
    // the write fails instead, and sendBytes() turns that into Disconnected.
    std::signal(SIGPIPE, SIG_IGN);
    std::signal(SIGALRM, tellSilence);
    // The colons inside a bracketed address must not be taken for the one before the port, so the
    // search begins behind the bracket. Without a bracket rfind() gives npos, and npos + 1 wraps
    // to 0: "host:1501" is searched from its start, and its port is "1501".
    const std::size_t colon = server.find(':', server.rfind(']') + 1);
    port = colon == std::string::npos ? "1500" : server.substr(colon + 1);
    host = server.substr(0, colon);
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2); // an IPv6 address
    place = "port " + port + " of " + host;
    const char* given = std::getenv("KORB_PASSWORD");
    if (!given) given = getpass(("Password of node " + node + ": ").c_str());
    if (!given || !*given) throw Failure("No password was given.");
    password = given;
}

// `work` starts from its beginning in each new session, so it must cope with what an earlier try
// has already done. The 120 further tries are shared by all losses during one run and are not
// renewed by a success; with 30 seconds before each, the pauses add up to 3600 seconds.
void ClientSession::run(const std::function<void()>& work)
{
    bool hasBegun = false;
    for (int triesLeft = 120;; pkDelayThread(30'000)) {
        try {
            const bool wasCancelled = signOn();
            // A cancelled session counts only from the second sign-on of this run, when it was our
            // own. At the first one, the cancelled session was left by an earlier run, and the
            // work may go on.
            if (std::exchange(hasBegun, true) && wasCancelled)
                throw Failure("An administrator has cancelled the session.");
            work();
            // The sign-off is only queued by send(), so the flush is needed to get it out. No
            // answer is awaited.
            send(VB_SignOff);
            return flush();
        } catch (const Disconnected& error) {
            // While no verb has ever arrived, a wrong host, port or certificate is the likely
            // cause, and waiting would not help: the first error is final then.
            if (!lastHeardNs || !triesLeft--) throw Failure(error.why);
            std::printf("%s The work goes on in half a minute.\n", error.why.c_str());
        }
    }
}

// The certificate is the server's, or that of its authority. Without one, all but the password travels in clear text.
void ClientSession::connect()
{
    // The TLS connection works on the socket's number, so it goes before the socket is replaced.
    // Bytes still queued or buffered belong to the lost session and would corrupt the order of
    // verbs in the new one.
    tls.reset();
    socket = Socket();
    sent.clear();
    begin = end = lastVerb = 0;
    const char* const certificate = std::getenv("KORB_CERTIFICATE");
    const int reason = socketConnect(host, port, patienceMs, socket);
    if (reason == socketNoHost) throw Disconnected{"Neither /etc/hosts nor DNS knows the host " + host + "."};
    if (reason) throw Disconnected{"No server answers at " + place + "."};
    (void)socket.setNoDelay();
    (void)socket.setKeepAlive(60);
    (void)socket.setReceiveTimeout(signOnPatienceMs);
    // The handshake has to be complete before the first verb, because sendBytes() and fill() use
    // TLS as soon as `tls` has a value.
    if (certificate && *certificate) {
        std::string error = context.openClient({"", "", certificate, ""});
        if (error.empty()) error = tls.emplace(context, socket.number()).handshake(patienceMs, host);
        if (!error.empty())
            throw Disconnected{"No secure connection to " + place + ": " + error +
                               ". Is that the server's SSLTCPPORT, and " + certificate + " its certificate?"};
    }
    send(VB_Identify);
    if (const Verb answer = receive(); answer.code() == VB_IdentifyResp) begun = answer[vb::IdentifyResp::date];
    begunHere = std::time(nullptr);
}

// The same broken connection means different things: once a verb has been received, the server was
// there and has gone; before that, the port is probably not one for clients, or it expects TLS.
void ClientSession::disconnected() const
{
    if (lastHeardNs)
        throw Disconnected{"The server has ended the session. Its messages tell why: QUERY ACTLOG shows them."};
    throw Disconnected{"No clients are served at " + place + ". The server's options file tells its TCPPORT; at its " +
                       "SSLTCPPORT, KORB_CERTIFICATE must name its certificate."};
}

// Takes two pieces so that a large one can follow the queued bytes without being copied behind
// them. The alarm covers just the wait; alarm(0) cancels it, and with a patience of 0 none is set
// at all.
void ClientSession::sendBytes(std::span<const std::byte> bytes, std::span<const std::byte> more)
{
    alarm(patienceSeconds);
    const bool isSent = tls ? tls->write(bytes).empty() && tls->write(more).empty() : socket.send(bytes, more) == 0;
    alarm(0);
    if (!isSent) disconnected();
}

// When sending fails, the exception leaves `sent` as it is; connect() empties it before the next
// session.
void ClientSession::flush()
{
    if (sent.empty()) return;
    sendBytes(sent);
    sent.clear();
}

// Copies the finished verb into the queue, so the builder may be a temporary.
void ClientSession::send(VerbBuilder& verb)
{
    const std::span<const std::byte> bytes = verb.finish();
    sent.insert(sent.end(), bytes.begin(), bytes.end());
}

void ClientSession::send(VerbCode code)
{
    VerbBuilder verb(code);
    send(verb);
}

// The sums last as long as the process, so what is sent again after a lost session is counted
// again.
void addProgress(std::size_t files, std::size_t bytes)
{
    static std::uint64_t shownNs = clockMonotonicNs();
    static std::size_t allFiles = 0, allBytes = 0;
    allFiles += files;
    allBytes += bytes;
    if (!isSeen || clockMonotonicNs() - shownNs < 1'000'000'000) return;
    shownNs = clockMonotonicNs();
    std::fprintf(stderr, "%zu files, %zu MB\r", allFiles, allBytes / 1'000'000); // the next message takes its place
}

// Queues the header first, then chooses: 10 KiB behind an almost empty queue are copied and wait
// for company, while a piece of 512 KiB is written at once, straight from the caller's memory.
// Either way the caller may reuse its buffer afterwards.
void ClientSession::sendData(std::span<const std::byte> data)
{
    addProgress(0, data.size());
    static constexpr std::size_t together = 64 * 1024; // above this size, copying costs more than another write
    std::byte header[longVerbHeader];
    verbWriteHeader(header, VB_ExtendedData, sizeof header + data.size());
    sent.insert(sent.end(), header, header + sizeof header);
    if (sent.size() + data.size() < together) {
        sent.insert(sent.end(), data.begin(), data.end());
        return;
    }
    sendBytes(sent, data);
    sent.clear();
}

// `size` may be at most longVerbLimit: `received` holds twice that, so there is room once the
// unread bytes are at the front. A read may bring more than was asked for; the surplus stays for
// the next verbs.
void ClientSession::fill(std::size_t size) // reads until `size` unread bytes are in the buffer
{
    if (begin + size > received.size()) {
        // The old and new places can overlap, hence memmove. With begin 900 and end 1000, the 100
        // unread bytes move to the front, and begin becomes 0 and end 100.
        std::memmove(received.data(), &received[begin], end - begin);
        end -= std::exchange(begin, 0);
    }
    while (end - begin < size) {
        const std::span<std::byte> room = std::span(received).subspan(end);
        std::size_t got = 0;
        alarm(patienceSeconds);
        const bool isRead = tls ? tls->read(room, got).empty() : socket.receive(room, {}, got) == 0;
        alarm(0);
        // A read that succeeds with no bytes means that the other side has closed the connection.
        if (!isRead || !got) disconnected();
        end += got;
    }
}

Verb ClientSession::receive()
{
    // Questions still in the queue must go out first, or both sides would wait for each other.
    flush();
    // The last verb is given up only now, since the caller's view of it points into the buffer
    // until this call.
    begin += std::exchange(lastVerb, 0);
    if (begin == end) begin = end = 0;
    fill(shortVerbHeader);
    // The third byte tells which header it is, so the short one is read first, and the rest only
    // if there is more of it.
    if (received[begin + 2] == std::byte{8}) fill(longVerbHeader);
    const VerbHeader header = verbReadHeader(&received[begin]);
    // The size comes from the other side and is checked before it is used: a larger one would not
    // fit the buffer, and one below the header's own size would let the next verb begin inside
    // this header.
    if (!header.hasMagic || header.size < header.headerSize || header.size > longVerbLimit)
        throw Failure("What answers at " + place +
                      " is no server for clients. At its SSLTCPPORT, KORB_CERTIFICATE must " + "name its certificate.");
    fill(lastVerb = header.size);
    lastHeardNs = clockMonotonicNs();
    return Verb(std::span(received).subspan(begin, header.size));
}

// True after 20 seconds. Only receive() moves lastHeardNs, so long sending without an answer
// counts as silence too.
bool ClientSession::isSilent() const { return clockMonotonicNs() - lastHeardNs > 20'000'000'000; }

// Takes the next verb for the answer to its ping and drops it. No other answer may be outstanding,
// which is why Sender::stayAwake() first waits for its transactions.
void ClientSession::stayAwake()
{
    if (!isSilent()) return;
    send(VB_Ping);
    receive();
}

// ---- Signing on ----------------------------------------------------------------------------------------------------

static std::vector<std::byte> joined(const SecretKey& first, const SecretKey& second)
{
    std::vector<std::byte> both(first.bytes().begin(), first.bytes().end());
    both.insert(both.end(), second.bytes().begin(), second.bytes().end());
    return both;
}

// Refusals that may pass by themselves are thrown as Disconnected, so that run() tries again; the
// others are a Failure and end it.
bool ClientSession::signOn()
{
    connect();
    FunctionMap functions;
    for (const Capability function : {canConverted, canPlainCompression, canExtendedData, canEnhancedSignOn,
                                      canSubfiles, canLanguages, canLongNames, canRetention, canAes, takesLongPaths})
        functions.set(function);
    send(VerbBuilder(VB_SignOn)
             .set(vb::SignOn::clientLevel, 102)
             .set(vb::SignOn::platform, "Linux")
             .set(vb::SignOn::sessType, static_cast<std::uint8_t>(SessionKind::node))
             .set(vb::SignOn::clientType, static_cast<std::uint8_t>(ClientType::node))
             .set(vb::SignOn::id, node)
             .set(vb::SignOn::language, "AMENG")
             .set(vb::SignOn::functionMap, functions.bytes()));
    send(VerbBuilder(VB_SignOnEnhanced2)
             .set(vb::SignOnEnhanced2::areaOffset, 41)
             .set(vb::SignOnEnhanced2::version, protocolGeneration.version)
             .set(vb::SignOnEnhanced2::release, protocolGeneration.release)
             .set(vb::SignOnEnhanced2::level, protocolGeneration.level)
             .set(vb::SignOnEnhanced2::hostName, socketHostName())
             .set(vb::SignOnEnhanced2::hostAddress, socketOwnAddress(socket)));
    Verb answer = receive();
    // This answer may come before the real one and is skipped.
    if (answer.code() == VB_SignOnEResp) answer = receive();
    const int result = answer[vb::SignOnResp::result];
    const std::string refusal = "The server does not let node " + node + " in: " + wordsForSignOn(result) + ".";
    static constexpr int passing[] = {signOnNoRoom, signOnNotNow, signOnNoDbSpace, signOnNoLogSpace};
    if (answer.code() == VB_SignOnResp && std::ranges::count(passing, result)) throw Disconnected{refusal};
    if (answer.code() != VB_SignOnResp || (result != signOnAccepted && result != signOnAfterCancel))
        throw Failure(refusal);
    static constexpr std::uint16_t enough = 1000; // when one file fails, all of them are sent again
    // Keeps the server's limit between 1 and 1000: 4096 becomes 1000, and 0 becomes 1. Sender
    // closes a transaction when changes + 2 exceeds it, so at 1000 a file that takes two changes
    // still fits after 998.
    mostInTxn = std::clamp(answer[vb::SignOnResp::txnGroupMax], std::uint16_t{1}, enough);
    if (answer[vb::SignOnResp::authRequired] == 1)
        prove();
    else
        receive();
    (void)socket.setReceiveTimeout(0); // no time limit: the server may have to mount a volume
    return result == signOnAfterCancel;
}

// Client and server prove to each other that they know the password.
void ClientSession::prove()
{
    SecretKey passwordKey, key, challenge;
    std::vector<std::byte> data, clear;
    // The fresh key and the challenge travel encrypted with the password's key, so only a server
    // that knows the password can read them. From here on both sides encrypt with the fresh key.
    if (!smPasswordKey(password, true, passwordKey) || !smRandomKey(true, key) || !smRandomKey(true, challenge) ||
        !smEncrypt(passwordKey, joined(key, challenge), data))
        throw Failure("The crypto library does not work.");
    send(VerbBuilder(VB_SignOnAuth).set(vb::SignOnAuth::authData, data));
    Verb answer = receive();
    bool isServer = false;
    if (answer.code() == VB_SignOnAuth) {
        // The answer must hold two halves: our challenge, which proves the server, and a value of
        // its own, which we send back to prove ourselves.
        isServer = smDecrypt(key, answer[vb::SignOnAuth::authData], clear) && clear.size() == 2 * aesKeySize &&
                   equalSecrets(std::span(clear).first(aesKeySize), challenge.bytes());
        // After a failed decryption `clear` may be too short for the second half. The exchange
        // goes on all the same, to learn the verdict, and isServer stays false.
        clear.resize(2 * aesKeySize);
        if (!smEncrypt(key, std::span(clear).subspan(aesKeySize), data))
            throw Failure("The crypto library does not work.");
        send(VerbBuilder(VB_SignOnAuth).set(vb::SignOnAuth::authData, data));
        answer = receive();
    }
    const auto verdict = static_cast<AuthVerdict>(answer[vb::AuthResult::result]);
    if (answer.code() == VB_AuthResult && verdict == AuthVerdict::expired)
        throw Failure("The password of node " + node + " has expired: UPDATE NODE gives it a new one.");
    if (answer.code() != VB_AuthResult || verdict != AuthVerdict::accepted)
        throw Failure(isServer ? "The server does not let node " + node + " in at " + place +
                                     ", though its password is right: QUERY ACTLOG shows why."
                               : "The password of node " + node + " is wrong.");
    // Even an accepting verdict is not enough: whoever could not return the challenge is turned
    // away before any work begins.
    if (!isServer)
        throw Failure("What answers at " + place + " does not know the node's password: it is not its server.");
}

// Both verbs wait in the queue until the first answer() sends them.
void ClientSession::ask(VerbBuilder& question)
{
    send(VB_BeginTxn);
    send(question);
}

// The end of the transaction also ends the list of answers. Finding nothing is a normal result
// here, so those two reasons give an empty verb like 0 does.
Verb ClientSession::answer()
{
    const Verb answer = receive();
    if (answer.code() != VB_EndTxn) return answer;
    const int reason = answer[vb::EndTxn::reason];
    if (reason && reason != nodeNotFound && reason != nodeNoSet)
        throw Failure("The server does not answer: " + wordsFor(reason) + ".");
    return {};
}

int ClientSession::awaitEndTxn()
{
    // A lost session may still have the mount point, and other work can have been in the way.
    static constexpr int passing[] = {nodeNoMountPoint, nodeWriteFailed, nodeNoDbSpace, nodeNoLogSpace};
    const Verb answer = receive();
    if (answer.code() != VB_EndTxn) throw Failure("The server does not say whether it has stored the files.");
    const int reason = answer[vb::EndTxn::reason];
    // Other reasons, 0 among them, go back to the caller, who knows which files were meant. A
    // passing one is thrown as Disconnected, and run() repeats the work after its pause.
    if (!std::ranges::count(passing, reason)) return reason;
    send(VB_SignOff); // so that this session keeps nothing while the client waits
    flush();
    throw Disconnected{"The server refuses the files: " + wordsFor(reason) + "."};
}

bool ClientSession::commit()
{
    // The vote 1 asks for a commit, as Sender's `commits` does.
    send(VerbBuilder(VB_EndTxn).set(vb::EndTxn::vote, 1));
    const int reason = awaitEndTxn();
    if (reason && reason != nodeNoActive) throw Failure("The server refuses the backup: " + wordsFor(reason) + ".");
    return !reason;
}

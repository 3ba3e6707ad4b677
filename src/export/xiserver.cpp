// Exports to another server. The exporting side sends a stream of records.
#include "accounts/admin.h"
#include "accounts/settings.h"
#include "export/xi_private.h"
#include "export/xiobjects.h"
#include "export/xisessions.h"
#include "kernel/options.h"
#include "messages/export.h"
#include "messages/schedule.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "session/signon/outbound.h"
#include "session/signon/smkind.h"
#include "session/smpartner.h"
#include "session/verbs/smstream.h"
#include "session/verbs/verbs.h"

// 26,214,400 bytes. It caps the limit that the importing side offers, however high its option is
// set.
static constexpr std::uint64_t mostBytesInTxn = 25 << 20;
enum : std::uint32_t { accepted = 0, failed = 1, notAuthorized = 2, isProtected = 3 }; // answers; fixed: sent

// After a cancel or suspension, ends a session that does not end soon. A halt ends all sessions.
static void limitPatience(std::uint32_t session)
{
    static constexpr std::uint32_t momentMs = 5000;
    // Takes the number and not the session, which can be gone when the delay is over;
    // smFindSession then finds nothing and nothing is ended. The wait has a thread of its own, so
    // the one that cancels is not held up.
    const auto end = [session] {
        // An interrupted delay also gives no session, so nothing is aborted then.
        const Session sess = pkDelayThread(momentMs) ? nullptr : smFindSession(session);
        return sess ? smAbortSession(*sess, TermReason::cancelled) : 0;
    };
    (void)pkCreateThread("XiPatience", end);
}

// Reports once that the session is lost.
static XiRc lose(const XiParms& parms, bool& isLost)
{
    if (!std::exchange(isLost, true)) outMsgf(CC_COMM_ERROR, parms.server);
    // A cancel or suspension comes first: limitPatience ends the session on purpose, and that must
    // not be reported as a loss to the caller.
    const XiRc why = parms.whyStop();
    return why ? why : xiSessionLost;
}

// ---- The exporting side --------------------------------------------------------------------------------------------

namespace
{
// Sends the stream over one session and, for a restartable export, waits for answers in between.
// Once isLost is set in the session, write sends nothing more. close gives the session up, so it
// must be the last call.
class TargetServer final : public XiOutput
{
public:
    // The hook reads the session number from the member server, as the parameter has been moved
    // from by then. This needs server to be declared in front of patience.
    TargetServer(XiParms& parms, ServerSession session)
        : parms(parms), server(std::move(session)),
          patience(parms, [number = server->sess->sessNum] { limitPatience(number); })
    {
    }
    // Nothing to do: the session is open and begin has succeeded before xiConnectTarget hands the
    // object out.
    XiRc open() override { return xiOk; }
    XiRc write(std::span<const std::byte> record) override;
    XiRc writeFilespace(std::span<const std::byte> record, const std::string& node, const Filespace& row) override;
    XiRc beginTxn() override;
    XiRc endTxn(std::vector<std::uint64_t>& leftOut) override;
    XiRc close(XiRc result) override;

    bool begin(); // asks the other server to read the stream that follows; false after a message

private:
    XiRc awaitImport();
    XiRc send(XiType type, std::size_t size, std::uint8_t version = 0);
    XiRc receive(XiType type, std::vector<std::byte>& record);
    // The qualified name is needed; a plain lose would find this method itself.
    XiRc lose() { return ::lose(parms, server->isLost); }

    XiParms& parms;
    ServerSession server;
    XiCancelHook patience;
    bool tellsEnd = false; // the other server tells how its import has ended; false: it is of an earlier release
};
} // namespace

XiRc TargetServer::write(std::span<const std::byte> record)
{
    return !server->isLost && smSendBytes(*server->sess, record) ? xiOk : lose();
}

// For records without texts: size is the whole record, and bytes that are not set are zero. A
// version goes into byte 4, right behind the header, so it needs a size of at least 5; records
// that are a mere header pass none.
XiRc TargetServer::send(XiType type, std::size_t size, std::uint8_t version)
{
    XiRecordBuilder record(type, size);
    if (version) record.put(4, version);
    return write(record.finish());
}

XiRc TargetServer::receive(XiType type, std::vector<std::byte>& record)
{
    record.resize(xiRecordHeader);
    // What was sent so far must leave before the wait, or both servers would wait for each other.
    if (!smFlushVerb(*server->sess) || !smReceiveBytes(*server->sess, record)) return lose();
    const std::size_t size = be16(record.data());
    // A size below the header would make the subspan below start outside of the record; one above
    // the limit is nothing that XiRecordBuilder finishes. Another type than the expected one also
    // ends the export, as requests and answers are then out of step.
    if (record[3] != xiMagic || record[2] != static_cast<std::byte>(type) || size < xiRecordHeader ||
        size > xiLongestRecord) {
        outMsgf(XI_NO_MAGIC, parms.command, static_cast<int>(record[3]));
        server->isLost = true; // the rest of the stream cannot be read
        return xiProtocol;
    }
    // The header stays in front, because the offsets of the layouts count from the start of the
    // record.
    record.resize(size);
    return smReceiveBytes(*server->sess, std::span(record).subspan(xiRecordHeader)) ? xiOk : lose();
}

XiRc TargetServer::writeFilespace(std::span<const std::byte> record, const std::string& node, const Filespace& row)
{
    if (const XiRc rc = write(record)) return rc;
    // An answer is awaited only in the first run of a restartable export. In the other cases the
    // record is sent and the export goes on at once.
    if (!parms.isRestartable || parms.isRestarted || parms.previewImport) return xiOk;
    std::vector<std::byte> received;
    XiFilespaceAnswer answer;
    if (const XiRc rc = receive(XiType::filespaceAnswer, received)) return rc;
    if (!xiFilespaceAnswers.get(received, xiVersion, answer)) return xiProtocol;
    // Begins after the answer has come, so that no transaction stays open during the wait for the
    // other server.
    TmTxn txn(HERE);
    const ExportFilespace noted{parms.identifier, node, row.name, xiNoteName(row.name, answer.nameOnTarget),
                                xiPlaceOf(row.node, row.id)};
    TbRc rc = exportFilespaces.insert(txn, noted);
    // The filespace can have been noted before; the name in the latest answer replaces the earlier
    // one.
    if (rc == tbExists) rc = exportFilespaces.replace(txn, noted);
    if (rc) tbTell(HERE, rc);
    if (rc || txn.end() != tmOk) return xiTxnFailed;
    // An empty name means that the importing server does not take the filespace. This is noted
    // above as well, before the caller hears of it.
    return answer.nameOnTarget.empty() ? xiRefused : xiOk;
}

// Only restartable exports are divided into transactions; for others beginTxn and endTxn succeed
// without sending anything.
XiRc TargetServer::beginTxn() { return parms.isRestartable ? send(XiType::beginTxn, 12) : xiOk; }

XiRc TargetServer::endTxn(std::vector<std::uint64_t>& leftOut)
{
    std::vector<std::byte> received;
    XiTxnAnswer answer;
    if (!parms.isRestartable) return xiOk;
    // Version 1 goes into byte 4; the remaining bytes behind the header are zero.
    if (const XiRc rc = send(XiType::endTxn, 22, 1)) return rc;
    if (const XiRc rc = receive(XiType::endTxnAnswer, received)) return rc;
    if (!xiTxnAnswers.get(received, xiVersion, answer)) return xiProtocol;
    // Any other vote than hasLasted counts as failed, including values that are unknown here.
    const bool hasLasted = answer.vote == XiTxnAnswer::hasLasted;
    // Ids are appended to what the caller has, even if the vote was negative. They can include the
    // marks wholeFilespace and isEmpty, which pass through unchanged. An incomplete id at the end
    // is dropped: 20 bytes give two ids.
    for (std::size_t at = 0; at + 8 <= answer.leftOut.size(); at += 8) leftOut.push_back(be64(&answer.leftOut[at]));
    TRACE(XISESS, "Received EndTxnResp from target %s, vote = %s", parms.server.c_str(),
          hasLasted ? "TXN_OK" : "TXN_ABORT");
    if (hasLasted) return xiOk;
    outMsgf(XI_TARGET_FAILED, parms.server);
    return xiTxnFailed;
}

// Signs off, and waits until the import is over, which can be hours after the last record was sent. Every server ends
// the session then.
XiRc TargetServer::awaitImport()
{
    VerbBuilder signOff(VB_SignOff);
    if (!smSendVerb(*server->sess, signOff)) return lose();
    const Verb end = smRecvVerb(*server->sess);
    // A server of an earlier release sends no result and just severs the session when it is done.
    // That alone is not a loss; it leads to XI_TARGET_SILENT below.
    if (!end && (tellsEnd || server->sess->termReason != TermReason::severed)) return lose();
    server->isLost = true; // it takes no second sign-off
    if (!end) outMsgf(XI_TARGET_SILENT, parms.server);
    if (!end[vb::ImportServerRespVerb::rc]) return xiOk;
    outMsgf(XI_TARGET_FAILED, parms.server);
    // Marks the export as incomplete even where the result below is xiOk.
    parms.isIncomplete = true;
    return parms.isRestartable ? xiOk : xiTxnFailed; // a restart would not send the refused definitions again
}

// Awaits the import, or tells the other server how a restartable export has failed.
XiRc TargetServer::close(XiRc result)
{
    XiRc rc = xiOk;
    // After success the end of the import decides the result. After a failure a bare header tells
    // a restartable import what happened: cancel for a cancel, suspend for all other reasons.
    // Nothing is sent if the export was itself suspended or the session is lost.
    if (!result)
        rc = awaitImport();
    else if (result != xiSuspended && parms.isRestartable && !server->isLost)
        rc = send(result == xiCancelled ? XiType::cancel : XiType::suspend, xiRecordHeader);
    // server is empty from here on, and the other methods use it without a test.
    server.reset(); // signs off
    return rc;
}

// ---- Signing on at the other server --------------------------------------------------------------------------------

static ServRc openSession(const XiParms& parms, ServerSession& server)
{
    AdminOpen admin;
    // The administrator is opened for its password, with which this server signs on over there
    // under the same name.
    if (admOpenAdmin(parms.administrator, admin) != admOk) {
        outDiagf(HERE, "Could not open administrator %s.~", parms.administrator.c_str());
        return servFailed;
    }
    const ServRc rc = smServOpenSession({.server = parms.server,
                                         .mode = OpenMode::serverExport,
                                         .connectAs = parms.administrator,
                                         .password = admin.password},
                                        server);
    // Runs whether or not the session could be opened, so rc is kept until the password is wiped
    // and the administrator closed.
    wipeMemory(std::as_writable_bytes(std::span(admin.password)));
    admCloseAdmin(parms.administrator);
    return rc;
}

// For messages: version 7, release 1, level 3 and sublevel 0 give 7.1.3.0.
static std::string versionOf(const ClientLevel& level)
{
    return std::to_string(level.version) + "." + std::to_string(level.release) + "." + std::to_string(level.level) +
           "." + std::to_string(level.sublevel);
}

static bool isOlder(const ClientLevel& there)
{
    const ClientLevel& here = protocolGeneration;
    // Version counts before release; level and sublevel are left out. With 7.1.3 here, 6.4.9 is
    // older but 7.1.0 is not.
    return std::tie(there.version, there.release) < std::tie(here.version, here.release);
}

static bool tellRefusal(const XiParms& parms, std::uint32_t why)
{
    // Codes above isProtected end in the general message below, so a newer server can send others.
    if (why == accepted) return true;
    if (why == notAuthorized)
        outMsgf(XI_TARGET_NOT_AUTHORIZED, parms.server, parms.administrator);
    else if (why == isProtected)
        outMsgf(XI_ARCHRETPROT_NOT_ALLOWED, "EXPORT");
    else
        outDiagf(HERE, "Error occurred on target server for Import.~");
    return false;
}

bool TargetServer::begin()
{
    namespace V = vb::ImportServerVerb;
    namespace R = vb::ImportServerRespVerb;
    VerbBuilder verb(VB_ImportServerVerb);
    // parmsOf reads these fields on the other side. Here wantLimits carries isRestartable and
    // exportFlag carries isRestarted, so both sides must change together.
    verb.set(V::datesRelative, parms.datesRelative)
        .set(V::replaceDefs, parms.replaceDefs)
        .set(V::mergeFilespaces, parms.mergeFilespaces)
        .set(V::previewImport, parms.previewImport)
        .set(V::sourceServer, admGetServerName())
        .set(V::processId, pkGetThreadContext().process)
        .set(V::proxyNodeAssoc, parms.proxyNodeAssoc)
        .set(V::wantLimits, parms.isRestartable)
        .set(V::exportFlag, parms.isRestarted)
        .set(V::archRetProt, admIsArchRetProt());
    const Verb answer = server->send(verb) ? server->receive(VB_ImportServerRespVerb) : Verb();
    if (!answer) {
        outMsgf(CC_COMM_ERROR, parms.server);
        return false;
    }
    // A code in rc has precedence. The two flags count only if it is zero: rc 0 with refused set
    // becomes failed, while rc 3 with refused set stays isProtected.
    std::uint32_t why = answer[R::rc];
    if (!why && answer[R::refused]) why = failed;
    if (!why && answer[R::authorized] != 1) why = notAuthorized;
    // The importing side sets these two limits only for a restartable export that it accepts.
    mostFiles = answer[R::txnGroupMax];
    mostBytes = answer[R::moveSize];
    tellsEnd = answer[R::comesAgain] == 1;
    return tellRefusal(parms, why);
}

std::unique_ptr<XiOutput> xiConnectTarget(XiParms& parms)
{
    ServerSession session;
    const ServRc rc = openSession(parms, session);
    // Checked before begin, so that an older server is not asked to import. This refusal has its
    // own message and does not get the general one below.
    if (!rc && isOlder(session->targetLevel)) {
        outMsgf(XI_TARGET_DOWNLEVEL, parms.server, versionOf(protocolGeneration), versionOf(session->targetLevel));
        return nullptr;
    }
    if (!rc) {
        auto target = std::make_unique<TargetServer>(parms, std::move(session));
        // If begin fails, target goes out of scope and gives up the session. The message below
        // then follows the one from begin; it also covers a failed sign-on.
        if (target->begin()) return target;
    }
    outMsgf(XI_SIGNON_TOSERVER_FAILURE, parms.command, parms.server);
    return nullptr;
}

// ---- The importing side --------------------------------------------------------------------------------------------

namespace
{
// Reads the stream from a session that it does not own, so the session must outlive it.
class SourceServer final : public XiInput
{
public:
    SourceServer(SmSession& sess, XiParms& parms)
        : sess(sess), parms(parms), patience(parms, [number = sess.sessNum] { limitPatience(number); })
    {
    }
    XiRc open() override { return xiOk; }
    XiRc read(std::span<std::byte> data) override { return smReceiveBytes(sess, data) ? xiOk : lose(); }
    XiRc reply(std::span<const std::byte> record) override
    {
        // The exporting side waits in receive for this record, so it must not stay in the buffer.
        return smSendBytes(sess, record) && smFlushVerb(sess) ? xiOk : lose();
    }

private:
    XiRc lose() { return ::lose(parms, isLost); }
    SmSession& sess;
    const XiParms& parms;
    bool isLost = false;
    XiCancelHook patience;
};
} // namespace

static std::shared_ptr<XiParms> parmsOf(const SmSession& sess, const Verb& verb)
{
    namespace V = vb::ImportServerVerb;
    static constexpr std::size_t longestName = 64;
    const auto parms = std::make_shared<XiParms>();
    parms->isImport = true;
    parms->administrator = sess.id;
    parms->server = verb[V::sourceServer];
    // Cut to 64 characters. The text around the name takes 21, so a server name of up to 43 keeps
    // its closing bracket.
    parms->command = ("IMPORT (from Server " + parms->server + ")").substr(0, longestName);
    parms->commandText = "IMPORT";
    // The importing side takes whatever kinds arrive in the stream.
    parms->fileData = XiFileData::all;
    parms->datesRelative = verb[V::datesRelative];
    parms->replaceDefs = verb[V::replaceDefs];
    parms->mergeFilespaces = verb[V::mergeFilespaces];
    parms->preview = verb[V::previewImport];
    parms->proxyNodeAssoc = verb[V::proxyNodeAssoc] == 1;
    parms->isRestartable = verb[V::wantLimits] == 1;
    parms->isRestarted = verb[V::exportFlag] == 1;
    return parms;
}

// Imports on the session's thread. False: the session must end.
static bool runImport(SmSession& sess, const std::shared_ptr<XiParms>& parms, std::uint32_t processThere)
{
    // Stays in place if the process never runs the import, so the result of procBeginProcess can
    // be ignored.
    XiRc rc = xiInternal;
    // Refers to local variables, and rc is read right after the call; this needs procBeginProcess
    // to return only when the import is over.
    const auto import = [&](ProcStatus&) {
        const auto yesNo = [](bool is) { return is ? "YES" : "NO"; };
        outMsgf(XI_IMPORT_FROM_SERVER, parms->datesRelative ? "RELATIVE" : "ABSOLUTE", yesNo(parms->replaceDefs),
                yesNo(parms->mergeFilespaces), yesNo(parms->preview), parms->administrator, parms->server,
                static_cast<int>(processThere), static_cast<int>(pkGetThreadContext().process));
        SourceServer source(sess, *parms);
        rc = xiImportStream(*parms, source);
        return xiTellOutcome(*parms, rc);
    };
    const OutStream nobody = outOpenStream(sess.language, catchNothing, StreamType::command);
    outCancelStream(*nobody); // the activity log has the messages
    sess.inTxn = true;
    (void)procBeginProcess(parms->command, parms, import, nullptr, nobody.get());
    sess.inTxn = false;
    outCloseStream(nobody);
    // A suspended import counts as an orderly end, so the session is kept.
    return !rc || rc == xiSuspended;
}

static bool smXiHandleImportServer(SmSession& sess, const Verb& verb)
{
    namespace R = vb::ImportServerRespVerb;
    const AdmAnswer authority = admAuthSystem(sess.id);
    std::uint32_t rc = authority == admOk ? accepted : authority == admNotAuthorized ? notAuthorized : failed;
    // Overrides the answer about authority, even if that was a refusal.
    if (admIsArchRetProt()) rc = isProtected;
    const std::shared_ptr<XiParms> parms = parmsOf(sess, verb);
    const std::uint32_t processThere = verb[vb::ImportServerVerb::processId];
    VerbBuilder answer(VB_ImportServerRespVerb);
    // Says the same as rc in two flags, which begin reads when rc is zero.
    answer.set(R::authorized, authority != admNotAuthorized).set(R::refused, rc == failed || rc == isProtected);
    // With comesAgain the exporting side knows that a second answer follows after the import, and
    // treats its absence as a loss.
    answer.set(R::rc, rc).set(R::comesAgain, 1);
    if (!rc && parms->isRestartable) {
        const auto mostFiles = sess.txnGroupMax ? sess.txnGroupMax : static_cast<std::uint32_t>(options.txnGroupMax);
        // Widened before the shift, which could overflow 32 bits. An option of 10 gives 10,485,760
        // bytes; 2048 gives 2 GB and is cut to 25 MB below.
        const std::uint64_t mostBytes = static_cast<std::uint64_t>(options.moveSizeThresholdMB) << 20;
        // With 4000 files an answer that lists all ids has 26 + 4000 * 8 = 32,026 bytes, which is
        // below xiLongestRecord.
        answer.set(R::txnGroupMax, std::min(mostFiles, xiMostInTxn))
            .set(R::moveSize, std::min(mostBytes, mostBytesInTxn));
    }
    // Must go out before the import begins, because the exporting side sends its stream only after
    // this answer.
    if (!smSendVerb(sess, answer) || !smFlushVerb(sess)) return false;
    // After a refusal for lack of authority or for protection the session stays open for another
    // request; after a failure it ends.
    if (rc) return rc != failed;
    {
        const Locked locked(sess.mutex);
        sess.userId = parms->server;
    }
    (void)smIsPartnerThere(sess, clockMonotonicNs()); // if the peer answers now, its later silence ends the import
    const bool isDone = runImport(sess, parms, processThere);
    if (!isDone && parms->isRestartable) return false; // the exporting server can be waiting for a record
    // Uses the first answer again with a new rc; its other fields stay. An import that ran to its
    // end but counted errors is reported as failed, yet the session goes on.
    answer.set(R::rc, isDone && !parms->counts[xiErrors] ? accepted : failed);
    return smSendVerb(sess, answer) && smFlushVerb(sess) && isDone;
}

// Handles one request after the other on the same session. The sign-off that awaitImport sends
// before it waits is read here after the import has been answered. An unknown verb is reported and
// skipped.
void xiImportSession(SmSession& sess, SignOn&)
{
    for (;;) {
        const Verb verb = smRecvVerb(sess);
        if (!verb) outMsgf(CC_COMM_ERROR, sess.id);
        if (!verb || verb.code() == VB_SignOff) return;
        if (verb.code() != VB_ImportServerVerb)
            outDiagf(HERE, "Server Export/Import protocol error. unknown verbType=%d.~", static_cast<int>(verb.code()));
        else if (!smXiHandleImportServer(sess, verb))
            return;
    }
}

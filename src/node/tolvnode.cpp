// Clients of the former protocol level store and delete objects. Most of their verbs are translated into newer ones,
// which do the work.
#include "inventory/imfs.h"
#include "inventory/imimport.h"
#include "kernel/convert.h"
#include "kernel/pattern.h"
#include "node/tolv.h"
#include "output/outmsg.h"

// Serves the storing and deleting verbs of the former protocol level. Most handlers convert the
// fields, build the newer verb and pass it to nodeHandle, so the rules for objects are kept in one
// place. Filespaces have no verb of their own at this level: they come as backup inserts of a
// special type and go straight to the inventory. An archive delete first looks up the full id,
// which the newer verb needs. The conversions at the top are shared with the queries of the same
// level.
static constexpr std::uint8_t filespaceRecord = 4; // a type of objects; fixed: sent

// ---- Fields --------------------------------------------------------------------------------------------------------

std::uint32_t tolvGetShortId(std::span<const std::byte> id)
{
    // No id and an id that is too long both give 0, which callers such as tolvFilespaceInsert
    // treat as invalid.
    if (id.empty() || id.size() > 2) return 0;
    const auto first = std::to_integer<std::uint32_t>(id[0]);
    const auto second = id.size() == 2 ? std::to_integer<std::uint32_t>(id[1]) : 0;
    // A second byte of zero means that the first byte is the whole id. Thus 05 00 and a lone 05
    // are both 5, while 01 02 is 258.
    return second ? first << 8 | second : first;
}

std::array<std::byte, 2> tolvPutShortId(std::uint32_t id)
{
    // Small ids stand in the first byte, not the last: 5 is sent as 05 00.
    if (id <= UINT8_MAX) return {static_cast<std::byte>(id), std::byte{0}};
    // High byte first: 258 is sent as 01 02. Bits above the lower 16 would be lost, so callers
    // must keep to tolvHighestFs.
    return {static_cast<std::byte>(id >> 8), static_cast<std::byte>(id)};
}

static constexpr char sentAny = '\xFA', sentOne = '\xFE';

// Changes the wildcards alone and leaves all other bytes as they are, which suits names that are
// not in EBCDIC.
std::string tolvWildcardsIn(std::string_view pattern)
{
    std::string encoded(pattern);
    std::replace(encoded.begin(), encoded.end(), sentAny, anyCharacters);
    std::replace(encoded.begin(), encoded.end(), sentOne, oneCharacter);
    return encoded;
}

std::string tolvWildcardsOut(std::string_view pattern)
{
    std::string sent(pattern);
    std::replace(sent.begin(), sent.end(), anyCharacters, sentAny);
    std::replace(sent.begin(), sent.end(), oneCharacter, sentOne);
    return sent;
}

std::string tolvTextIn(std::string_view text)
{
    // The wildcards go first. After the conversion their sent bytes could have become other
    // characters and would not be found.
    std::string ascii = tolvWildcardsIn(text);
    cvtEbcdicToAscii(ascii);
    return ascii;
}

std::string tolvTextOut(std::string_view text)
{
    std::string ebcdic(text);
    // The reverse order of tolvTextIn: the sent wildcard bytes are put in last, so that the
    // conversion does not change them.
    cvtAsciiToEbcdic(ebcdic);
    return tolvWildcardsOut(ebcdic);
}

// ---- Filespaces ----------------------------------------------------------------------------------------------------

static int refuse(NodeSession& session) { return nodeReasonOf(session, imInternal); }

// The client has chosen the id itself, and the caller has checked that it is not 0 and that the
// name is new. After id 7 the next one is set to 8, so that a later filespace does not get 7
// again.
static ImRc defineFs(NodeSession& session, std::uint32_t id, std::string_view name, std::string_view info)
{
    Filespace fs{session.sess.nodeId, id, std::string(name), "", std::string(info)};
    if (const ImRc rc = imImportFs(*session.txn, std::move(fs))) return rc;
    return imSetNextFsId(*session.txn, session.sess.nodeId, id + 1);
}

// Stores the client's information about the filespace. If it begins with a date, a backup of the whole filespace has
// just ended.
static ImRc updateFs(NodeSession& session, std::uint32_t id, std::string_view info)
{
    // A session with an owner changes nothing here, yet gets a good answer, so its client can go
    // on.
    if (!session.sess.owner.empty()) return imOk;
    if (const ImRc rc = imUpdateFsInfo(*session.txn, session.sess.nodeId, id, std::string(info))) return rc;
    // Two zero bytes at the start, or fewer than two bytes, mean that there is no date.
    const bool hasEnded = info.size() >= 2 && (info[0] || info[1]);
    return hasEnded ? imUpdateFsBackupComplete(*session.txn, session.sess.nodeId, id) : imOk;
}

static int tolvFilespaceInsert(NodeSession& session, const Verb& verb)
{
    using namespace vb::BackIns1;
    // The text in the id's field makes this a different request: it sets the node's next filespace
    // id, taken from objInfo.
    if (nodeTextOf(verb, fsId) == "corrname")
        return nodeReasonOf(session, imSetNextFsId(*session.txn, session.sess.nodeId, tolvGetShortId(verb[objInfo])));
    const std::string name(verb[hl]);
    const std::string_view info = nodeTextOf(verb, objInfo);
    // In a filespace record the id stands in the field for the low-level name, as its usual field
    // may hold text.
    const std::uint32_t id = tolvGetShortId(std::as_bytes(std::span(verb[ll])));
    // Starts as the client's id, so the message below shows a different number only if the name
    // was found under one.
    std::uint32_t known = id;
    const ImRc rc = imGetFsId(*session.txn, session.sess.nodeId, name, known);
    // A known name must keep its id: if the name is stored under 5 and the client says 3, the
    // request is refused.
    if (id == 0 || name.empty() || (!rc && known != id)) {
        outDiagf(HERE, "Mismatched corrname (%u) and filespace id (%u) for session %u.", id, known,
                 session.sess.sessNum);
        return refuse(session);
    }
    if (rc && rc != imNoFs) return nodeReasonOf(session, rc);
    // The only error left at this point is imNoFs, so an error means a new filespace and success a
    // known one.
    return nodeReasonOf(session, rc ? defineFs(session, id, name, info) : updateFs(session, id, info));
}

// ---- Objects -------------------------------------------------------------------------------------------------------

// Notes that a backup of the whole filespace begins. Clients of the platform LFS do not announce that.
static int noteBegin(NodeSession& session, std::uint32_t fs)
{
    const bool isOfAll = session.sess.owner.empty();
    // The insertion comes last, so that it happens only for sessions that qualify. It succeeds
    // once per filespace, and later objects of the session skip the update.
    if (!isOfAll || session.sess.platform != "LFS" || !session.begunFs.insert(fs).second) return nodeOk;
    // A transaction of its own, ended right here, keeps the start of the backup even if the
    // client's transaction is undone later.
    TmTxn txn(HERE);
    ImRc rc = imUpdateFsBackupStart(txn, session.sess.nodeId, fs);
    if (!rc && txn.end() != tmOk) rc = imInternal;
    return nodeReasonOf(session, rc);
}

static int tolvBackupInsert(NodeSession& session, const Verb& verb)
{
    namespace From = vb::BackIns1;
    namespace To = vb::BackIns;
    // Must be tested before the id is read, since a filespace record may carry text there.
    if (verb[From::objType] == filespaceRecord) return tolvFilespaceInsert(session, verb);
    const std::uint32_t fs = tolvGetShortId(verb[From::fsId]);
    if (const int reason = noteBegin(session, fs)) return reason;
    VerbBuilder insert(VB_BackIns);
    // Names, size and objInfo are passed on unchanged; only the owner is converted from EBCDIC.
    // Copy group and management class are not read from the client's verb but are the same for all
    // objects.
    insert.set(To::fsId, fs).set(To::objType, verb[From::objType]).set(To::hl, verb[From::hl]);
    insert.set(To::ll, verb[From::ll]).set(To::owner, tolvTextIn(verb[From::owner])).set(To::size, verb[From::size]);
    insert.set(To::objInfo, verb[From::objInfo])
        .set(To::copyGroupId, tolvCopyGroup)
        .set(To::mgmtClassId, pmDefaultClass);
    return nodeHandle(session, Verb(insert.finish()));
}

// Like the backup insert, but without a note of a beginning backup. The description is passed on
// unchanged.
static int tolvArchiveInsert(NodeSession& session, const Verb& verb)
{
    namespace From = vb::ArchIns1;
    namespace To = vb::ArchIns;
    VerbBuilder insert(VB_ArchIns);
    insert.set(To::fsId, tolvGetShortId(verb[From::fsId])).set(To::objType, verb[From::objType]);
    insert.set(To::hl, verb[From::hl]).set(To::ll, verb[From::ll]).set(To::owner, tolvTextIn(verb[From::owner]));
    insert.set(To::description, verb[From::description]).set(To::objInfo, verb[From::objInfo]);
    insert.set(To::size, verb[From::size]).set(To::copyGroupId, tolvCopyGroup).set(To::mgmtClassId, pmDefaultClass);
    return nodeHandle(session, Verb(insert.finish()));
}

static int tolvBackupDelete(NodeSession& session, const Verb& verb)
{
    namespace From = vb::BackDel1;
    namespace To = vb::BackDel;
    VerbBuilder remove(VB_BackDel);
    remove.set(To::fsId, tolvGetShortId(verb[From::fsId])).set(To::objType, verb[From::objType]);
    // Has to be the copy group that tolvBackupInsert uses, or the stored object would not match.
    remove.set(To::hl, verb[From::hl]).set(To::ll, verb[From::ll]).set(To::copyGroupId, tolvCopyGroup);
    return nodeHandle(session, Verb(remove.finish()));
}

static int tolvArchiveDelete(NodeSession& session, const Verb& verb)
{
    using namespace vb::ArchDel1;
    // The newer verb deletes by full id alone, whereas this client knows the names and the lower
    // half of the id. These fields together lead to the one object.
    ArchiveObject like{session.sess.nodeId, tolvGetShortId(verb[fsId])};
    like.type = static_cast<ImObject>(smObjTypeFromWire(verb[objType]));
    like.high = verb[hl];
    like.low = verb[ll];
    like.copyGroup = tolvCopyGroup;
    std::uint64_t id = 0;
    if (const ImRc rc = imFindImportArchive(*session.txn, like, verb[objIdLow], id)) return nodeReasonOf(session, rc);
    VerbBuilder remove(VB_ArchDel);
    return nodeHandle(session, Verb(remove.set(vb::ArchDel::objId, id).finish()));
}

// ---- Access rules and functions ------------------------------------------------------------------------------------

static int tolvAuthDefine(NodeSession& session, const Verb& verb)
{
    namespace From = vb::AuthDef1;
    namespace To = vb::AuthDef;
    const std::uint32_t fs = tolvGetShortId(verb[From::fsId]);
    VerbBuilder rule(VB_AuthDef);
    // The former level writes "all filespaces" as 250, the newer verb as 0. So 250 becomes 0, and
    // 7 stays 7.
    rule.set(To::ruleType, verb[From::ruleType]).set(To::fsId, fs == tolvAllFs ? 0 : fs);
    rule.set(To::node, tolvTextIn(verb[From::node])).set(To::owner, tolvTextIn(verb[From::owner]));
    // The names are not in EBCDIC, unlike node and owner, so only their wildcards change.
    rule.set(To::hl, tolvWildcardsIn(verb[From::hl])).set(To::ll, tolvWildcardsIn(verb[From::ll]));
    return nodeHandle(session, Verb(rule.finish()));
}

static int takeFunctions(NodeSession& session, const Verb& verb)
{
    // Replaces the whole map. Queries look into it to choose between short and long answers, so it
    // affects only those that follow.
    session.sess.funcMap.assign(verb[vb::ClientFuncMap1::functionMap]);
    return nodeOk;
}

// Each handler is wrapped in tolvOnly, so a client of another level that sends one of these codes
// is refused.
static const NodeVerbs verbs{{VB_ClientFuncMap1, NodeRule::idle, tolvOnly<takeFunctions>},
                             {VB_BackIns1, NodeRule::insert, tolvOnly<tolvBackupInsert>},
                             {VB_ArchIns1, NodeRule::insert, tolvOnly<tolvArchiveInsert>},
                             {VB_BackDel1, NodeRule::update, tolvOnly<tolvBackupDelete>},
                             {VB_ArchDel1, NodeRule::update, tolvOnly<tolvArchiveDelete>},
                             {VB_AuthDef1, NodeRule::update, tolvOnly<tolvAuthDefine>}};

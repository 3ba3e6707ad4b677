// Stores objects of clients. Each object is bound to its policy and its filespace, gets an id, and goes into the
// storage behind a header that describes it by names.
#include "accounts/settings.h"
#include "inventory/imfs.h"
#include "inventory/imgroups.h"
#include "inventory/imids.h"
#include "inventory/imrestore.h"
#include "messages/inventory.h"
#include "messages/session.h"
#include "node/nodesession.h"
#include "output/displayname.h"
#include "output/outmsg.h"
#include "session/signon/smkind.h"
#include "session/verbs/smcryptkey.h"
#include "storage/ss.h"

namespace
{
enum SentType : std::uint8_t { sentFile = 1, sentDelta = 9, sentDeltaBase = 10 }; // of objects; fixed: sent

struct NewObject {
    ImObjectDesc object{};
    ImCopy copy = ImCopy::backup;
    std::string_view fsName{}, className{};
    std::uint32_t classId = 0;
    const CopyGroup* copyGroup = nullptr;
    std::string pool{};
    std::uint64_t id = 0, size = 0;
    std::span<std::byte> header{};
    std::uint16_t dateOffset = 0;
    std::string key{};          // the key with which the client has enciphered the object
    bool canBecomeBase = false; // later deltas may refer to the object
    bool waitsForMounts = true;
};
} // namespace

// ---- Filespaces ----------------------------------------------------------------------------------------------------

// Finds a filespace by its name, and remembers it for the next object. The commit checks that it still exists.
static int findFs(NodeSession& session, std::string_view name, std::uint32_t& fs)
{
    fs = session.fs;
    if (!name.empty() && name == session.fsName) return nodeOk;
    const std::string wanted(name);
    const ImRc rc = imGetFsId(*session.txn, session.sess.nodeId, wanted, fs);
    if (!rc) {
        session.fsName = wanted;
        session.fs = fs;
        return nodeOk;
    }
    if (rc == imLockConflict) return nodeFsLocked;
    if (rc != imNoFs) return nodeReasonOf(session, rc);
    outMsgf(IM_FS_NOT_DEFINED, outDisplayName(name), session.sess.id);
    return nodeNoFs;
}

static int findFsName(NodeSession& session, std::uint32_t fs, std::string& name)
{
    const ImRc rc = imGetFsName(*session.txn, session.sess.nodeId, fs, name);
    return rc == imNoFs ? nodeNoFs : nodeReasonOf(session, rc);
}

// ---- Policy --------------------------------------------------------------------------------------------------------

static int refusePolicy(NodeSession& session)
{
    nodeTell(session, SESS_TXN_FAILED_BAD_POLICY);
    return nodeNoDestination;
}

static int bind(NodeSession& session, NewObject& insert)
{
    if (insert.className == "DEFAULT")
        insert.classId = pmDefaultClass;
    else if (!insert.className.empty()) {
        const PolicyClass* const found = session.policy->findClass(insert.className);
        if (!found) return refusePolicy(session);
        insert.classId = found->id;
    }
    insert.copyGroup =
        session.policy->group(insert.classId, insert.copy == ImCopy::archive ? CopyType::archive : CopyType::backup);
    if (!insert.copyGroup) return refusePolicy(session);
    insert.object.copyGroup = insert.copyGroup->id;
    insert.pool = insert.copyGroup->pool;
    return insert.size && insert.pool.empty() ? refusePolicy(session) : nodeOk;
}

// Accepts only archives while archive retention protection is on.
static int admit(NodeSession& session, const Verb& verb, bool isArchive)
{
    if (!session.protectsArchives) session.protectsArchives = admIsArchRetProt();
    if (isArchive || !*session.protectsArchives) return nodeOk;
    outMsgf(SESS_ARCHRETPROT_VERB, session.sess.sessNum, session.sess.id, session.sess.platform, verb.name());
    return nodeArchivesProtected;
}

static int admitArchive(NodeSession& session, const NewObject& insert)
{
    if (*session.protectsArchives && insert.classId <= pmDefaultClass) return refusePolicy(session);
    const bool isReady = !insert.copyGroup->beginsWithEvent || session.sess.funcMap.has(knowsEvents);
    const std::optional<ArchiveDays> kept = session.policy->archiveDays(insert.classId);
    if (kept && insert.size) ssKeepArchives(*session.txn, std::max(kept->days, kept->least.value_or(0)));
    return isReady ? nodeOk : refusePolicy(session);
}

// ---- Ids -----------------------------------------------------------------------------------------------------------

static int assignId(NodeSession& session, NewObject& insert)
{
    ObjectGroup& group = session.group;
    if (group.isOpen && std::exchange(group.leaderIsNew, false)) {
        insert.id = group.leader;
        group.fs = insert.object.fs;
        return nodeOk;
    }
    if (group.isOpen && group.fs && group.fs != insert.object.fs) {
        outDiagf(HERE, "Session %u for node %s : Invalid filespace for backup group member: %u.", session.sess.sessNum,
                 session.sess.id.c_str(), insert.object.fs);
        return nodeBadGroup;
    }
    return nodeReasonOf(session, imAssignObjId(insert.id));
}

// ---- Data ----------------------------------------------------------------------------------------------------------

template <typename T> static void put(std::span<std::byte> verb, VerbNumber<T> field, std::type_identity_t<T> value)
{
    bytes::store(verb.data() + field.offset, bytes::big(value));
}

static void setBase(std::span<std::byte> header, std::uint64_t base) // 0: the object has no base
{
    namespace V = vb::BackInsNormEnhanced;
    put(header, V::hasBase, base != 0);
    put(header, V::baseObjId, base);
}

static int storeData(NodeSession& session, NewObject& insert)
{
    if (!insert.size) return nodeOk;
    smDateToVerb(session.date, insert.header.data() + insert.dateOffset);
    if (insert.canBecomeBase) {
        put(insert.header, vb::BackInsNormEnhanced::objType, sentDeltaBase);
        setBase(insert.header, insert.id);
    }
    const std::uint32_t fs = insert.object.fs, group = fs < imObjectSetFs ? imGroupOf(insert.copy, fs) : 0;
    BfNewObject object{insert.id, insert.size, session.sess.nodeId, group, insert.pool, session.signOn.node.aggregates};
    if (insert.copy == ImCopy::backup) object.activePools = session.policy->activePools;
    session.sess.waitsForMounts = insert.waitsForMounts;
    return nodeCreateBitfile(session, object, insert.header);
}

static void useHeader(NewObject& insert, std::span<std::byte> header, VerbDate insertDate,
                      VerbNumber<std::uint8_t> mountWait)
{
    insert.header = header;
    insert.dateOffset = insertDate.offset;
    insert.waitsForMounts = nodeWaitsForMounts(Verb(header)[mountWait]);
}

static std::uint16_t headerSize(const NewObject& insert)
{
    return static_cast<std::uint16_t>(insert.size ? insert.header.size() : 0);
}

int nodeAdmitChange(NodeSession& session, const ImObjectDesc& object)
{
    const StoredNames names{object.high, object.low};
    const ImRc rc = imCheckRestores(*session.txn, object.node, object.fs, &names);
    if (rc != imLockConflict) return nodeReasonOf(session, rc);
    std::string fsName;
    if (const int reason = findFsName(session, object.fs, fsName)) return reason;
    outMsgf(SESS_FS_LOCKED_BY_RESTORE, session.sess.sessNum, session.sess.id, session.sess.platform,
            outDisplayName(fsName));
    return nodeRestoreRuns;
}

static int storeObject(NodeSession& session, NewObject& insert)
{
    if (const int rc = bind(session, insert)) return rc;
    if (insert.copy == ImCopy::backup)
        if (const int rc = nodeAdmitChange(session, insert.object)) return rc;
    if (insert.copy == ImCopy::archive)
        if (const int rc = admitArchive(session, insert)) return rc;
    if (const int rc = assignId(session, insert)) return rc;
    return storeData(session, insert);
}

// Counts the object that `store` takes or refuses.
static int counted(NodeSession& session, ObjectCounts& counts, int (*store)(NodeSession&, NewObject&),
                   NewObject& insert)
{
    const std::uint64_t before = session.sess.objectBytes;
    const int reason = store(session, insert);
    const Locked lock(session.sess.mutex);
    if (!reason) session.stored[&counts.in]++;
    counts.refused += reason > nodeOk;
    counts.bytesIn += reason ? 0 : session.sess.objectBytes - before;
    return reason;
}

// Deciphers the client's encryption key with the session's key. The key is overwritten in the verb, which is stored as
// the object's header and can be traced.
static int takeKey(NodeSession& session, std::span<std::byte> sent, std::string& key)
{
    static constexpr std::string_view mask = "**ENCRYPTED**";
    constexpr std::size_t longest = 64;
    if (sent.empty()) return nodeOk;
    std::vector<std::byte> clear;
    const bool isGood = sent.size() <= longest && smCryptKey(session.sess, KeyWrap::decipher, sent, clear) == 0;
    std::fill(sent.begin(), sent.end(), std::byte{0});
    std::memcpy(sent.data(), mask.data(), std::min(sent.size(), mask.size()));
    if (!isGood) {
        outDiagf(HERE, "Session %u sent an encryption key that is not valid.", session.sess.sessNum);
        return nodeInternal;
    }
    key = bytesAsText(clear);
    verbWipe(clear);
    return nodeOk;
}

// ---- Backups -------------------------------------------------------------------------------------------------------

namespace
{
struct Backup {
    NewObject insert{};
    std::uint8_t sentType = 0;
    std::string_view owner{};
    std::span<const std::byte> info{}, token{};
    std::uint8_t hasClientHeader = 0;
    bool bypassesToken = false;
    std::uint64_t base = 0; // id of a delta's base
};
} // namespace

static ImMembership membershipOf(const NodeSession& session, const Backup& backup)
{
    if (backup.sentType == sentDelta)
        return {ImGroup::delta, backup.base, session.group.isOpen ? session.group.leader : 0};
    if (session.group.isOpen) return {session.group.type, session.group.leader};
    return {};
}

static int queueBackup(NodeSession& session, Backup& backup)
{
    NewObject& insert = backup.insert;
    ImBackupInsert row;
    row.group = membershipOf(session, backup);
    if (backup.sentType == sentFile || backup.sentType == sentDeltaBase)
        row.recognitionToken = bytesAsText(backup.token);
    if (backup.sentType == sentDeltaBase) insert.object.type = ImObject::file;
    row.object = std::move(insert.object);
    row.id = insert.id;
    row.size = insert.size;
    row.owner = backup.owner;
    row.info = bytesAsText(backup.info);
    row.managementClass = insert.classId;
    row.headerSize = headerSize(insert);
    row.attribute = backup.hasClientHeader;
    row.bypassesToken = backup.bypassesToken;
    row.clientKey = std::move(insert.key);
    session.changes->add(std::move(row));
    return nodeOk;
}

static int storeBackup(NodeSession& session, Backup& backup)
{
    if (const int rc = nodeCheckUser(session, backup.owner)) return rc;
    if (const int rc = nodeCheckOwner(session, backup.insert.object)) return rc;
    if (const int rc = counted(session, session.sess.backup, storeObject, backup.insert)) return rc;
    return queueBackup(session, backup);
}

// Finds the base of a delta, and enters it into the header.
static int findBase(NodeSession& session, Backup& backup, const Verb& verb)
{
    namespace V = vb::BackInsNormEnhanced;
    setBase(verb.bytes(), 0);
    put(verb.bytes(), V::state, 0);
    backup.insert.canBecomeBase = backup.sentType == sentFile && !backup.token.empty();
    if (backup.sentType != sentDelta) return nodeOk;
    if (const int rc = bind(session, backup.insert)) return rc; // the base must belong to the same copy group
    std::optional<std::string> token;
    if (!backup.bypassesToken) token = bytesAsText(backup.token);
    const ImRc rc = imGetBaseObjectid(*session.txn, backup.insert.object, token, backup.base);
    if (rc) return nodeReasonOf(session, rc);
    session.hasDelta = true;
    setBase(verb.bytes(), backup.base);
    put(verb.bytes(), VerbNumber<std::uint32_t>{V::token.offset}, 0); // the token only serves to find the base
    return nodeOk;
}

static ImObjectDesc describe(const NodeSession& session, std::uint32_t fs, std::uint8_t type, std::string_view high,
                             std::string_view low)
{
    return {session.sess.nodeId, fs, static_cast<ImObject>(smObjTypeFromWire(type)), std::string(high),
            std::string(low)};
}

static int doBackInsNormEnhanced(NodeSession& session, const Verb& verb)
{
    namespace V = vb::BackInsNormEnhanced;
    if (const int rc = admit(session, verb, false)) return rc;
    Backup backup{.sentType = verb[V::objType], .owner = verb[V::owner], .info = verb[V::objInfo]};
    backup.token = verb[V::token];
    backup.hasClientHeader = verb[V::hasClientHeader];
    backup.bypassesToken = session.sess.funcMap.has(knowsTokenBypass) && verb[V::bypassToken];
    NewObject& insert = backup.insert;
    insert.className = verb[V::mgmtClass];
    insert.size = verb[V::size];
    useHeader(insert, verb.bytes(), V::insertDate, V::mountWait);
    if (const int rc = takeKey(session, verb[V::key], insert.key)) return rc;
    if (const int rc = findFs(session, verb[V::filespace], insert.object.fs)) return rc;
    insert.object = describe(session, insert.object.fs, backup.sentType, verb[V::hl], verb[V::ll]);
    if (const int rc = findBase(session, backup, verb)) return rc;
    return storeBackup(session, backup);
}

static int doBackInsNorm(NodeSession& session, const Verb& verb)
{
    namespace V = vb::BackInsNorm;
    if (session.group.isOpen) return nodeRefuse(session, verb);
    if (const int rc = admit(session, verb, false)) return rc;
    Backup backup{.sentType = verb[V::objType], .owner = verb[V::owner], .info = verb[V::objInfo]};
    NewObject& insert = backup.insert;
    insert.className = verb[V::mgmtClass];
    insert.size = verb[V::size];
    useHeader(insert, verb.bytes(), V::insertDate, V::mountWait);
    if (const int rc = findFs(session, verb[V::filespace], insert.object.fs)) return rc;
    insert.object = describe(session, insert.object.fs, backup.sentType, verb[V::hl], verb[V::ll]);
    return storeBackup(session, backup);
}

// ---- Headers for older clients -------------------------------------------------------------------------------------

// Puts the names of the filespace and of the class into the header. The verb has only their ids.
static int putNames(NodeSession& session, const NewObject& insert, VerbBuilder& header, VerbText fsField,
                    VerbText classField)
{
    std::string fsName;
    if (const int rc = findFsName(session, insert.object.fs, fsName)) return rc;
    const PolicyClass* const found = session.policy->findClass(insert.classId);
    if (!found) return refusePolicy(session);
    header.set(fsField, fsName).set(classField, insert.classId == pmDefaultClass ? "DEFAULT" : found->name);
    return nodeOk;
}

static int doBackIns(NodeSession& session, const Verb& verb)
{
    namespace V = vb::BackIns;
    namespace H = vb::BackInsNorm;
    if (session.group.isOpen) return nodeRefuse(session, verb);
    if (const int rc = admit(session, verb, false)) return rc;
    Backup backup{.sentType = verb[V::objType], .owner = verb[V::owner], .info = verb[V::objInfo]};
    NewObject& insert = backup.insert;
    insert.classId = verb[V::mgmtClassId];
    insert.size = verb[V::size];
    insert.object = describe(session, verb[V::fsId], backup.sentType, verb[V::hl], verb[V::ll]);
    VerbBuilder header(VB_BackInsNorm);
    header.set(H::node, session.sess.id).set(H::platform, session.sess.platform).set(H::domain, session.policy->name);
    if (const int rc = putNames(session, insert, header, H::filespace, H::mgmtClass)) return rc;
    header.set(H::objType, backup.sentType).set(H::hl, verb[V::hl]).set(H::ll, verb[V::ll]);
    header.set(H::copyGroup, "STANDARD").set(H::owner, backup.owner).set(H::objInfo, backup.info);
    header.set(H::size, insert.size).set(H::objAttr, verb[V::objAttr]).set(H::mountWait, verb[V::mountWait]);
    useHeader(insert, header.finish(), H::insertDate, H::mountWait);
    return storeBackup(session, backup);
}

static int doBackInsEnhanced(NodeSession& session, const Verb& verb)
{
    namespace V = vb::BackInsEnhanced;
    namespace H = vb::BackInsNormEnhanced;
    if (const int rc = admit(session, verb, false)) return rc;
    Backup backup{.sentType = verb[V::objType], .owner = verb[V::owner], .info = verb[V::objInfo]};
    backup.token = verb[V::token];
    backup.hasClientHeader = verb[V::hasClientHeader];
    NewObject& insert = backup.insert;
    insert.classId = verb[V::mgmtClassId];
    insert.size = verb[V::size];
    insert.object = describe(session, verb[V::fsId], backup.sentType, verb[V::hl], verb[V::ll]);
    VerbBuilder header(VB_BackInsNormEnhanced);
    header.set(H::node, session.sess.id).set(H::platform, session.sess.platform).set(H::domain, session.policy->name);
    if (const int rc = putNames(session, insert, header, H::filespace, H::mgmtClass)) return rc;
    header.set(H::objType, backup.sentType).set(H::hl, verb[V::hl]).set(H::ll, verb[V::ll]);
    header.set(H::copyGroup, "STANDARD").set(H::owner, backup.owner).set(H::objInfo, backup.info);
    header.set(H::size, insert.size).set(H::objAttr, verb[V::objAttr]).set(H::mountWait, verb[V::mountWait]);
    header.set(H::hasClientHeader, backup.hasClientHeader).set(H::clientHeader, verb[V::clientHeader]);
    header.set(H::token, backup.token);
    useHeader(insert, header.finish(), H::insertDate, H::mountWait);
    if (const int rc = findBase(session, backup, Verb(insert.header))) return rc;
    return storeBackup(session, backup);
}

// ---- Archives ------------------------------------------------------------------------------------------------------

static int storeArchive(NodeSession& session, NewObject& insert, std::string_view owner, std::string_view description,
                        std::span<const std::byte> info, std::uint8_t attribute)
{
    insert.copy = ImCopy::archive;
    if (const int rc = nodeCheckUser(session, owner)) return rc;
    if (const int rc = counted(session, session.sess.archive, storeObject, insert)) return rc;
    const std::uint16_t size = headerSize(insert);
    session.changes->add(ImArchiveInsert{std::move(insert.object), insert.id, session.policy->id, insert.size,
                                         std::string(owner), std::string(description), std::string(bytesAsText(info)),
                                         insert.classId, size, attribute, std::move(insert.key)});
    return nodeOk;
}

static int doArchInsNorm(NodeSession& session, const Verb& received)
{
    namespace V = vb::ArchInsNorm;
    Verb verb = received;
    const std::uint8_t version = verb[V::version];
    if (version != 0 && version != 2) {
        (void)nodeRefuse(session, verb.name(), "version", V::version.offset);
        smAbortSession(session.sess, TermReason::protocol);
        return nodeSessionLost;
    }
    if (const int rc = admit(session, verb, true)) return rc;
    NewObject insert;
    if (version == 2)
        if (const int rc = takeKey(session, verb[V::key], insert.key)) return rc;
    insert.className = verb[V::mgmtClass];
    if (insert.className.empty()) insert.className = "DEFAULT";
    insert.size = verb[V::size];
    useHeader(insert, verb.bytes(), V::insertDate, V::mountWait);
    if (const int rc = findFs(session, verb[V::filespace], insert.object.fs)) return rc;
    insert.object = describe(session, insert.object.fs, verb[V::objType], verb[V::hl], verb[V::ll]);
    return storeArchive(session, insert, verb[V::owner], verb[V::description], verb[V::objInfo], verb[V::objAttr]);
}

static int doArchIns(NodeSession& session, const Verb& verb)
{
    namespace V = vb::ArchIns;
    namespace H = vb::ArchInsNorm;
    if (session.group.isOpen) return nodeRefuse(session, verb);
    if (const int rc = admit(session, verb, true)) return rc;
    NewObject insert;
    insert.classId = verb[V::mgmtClassId];
    insert.size = verb[V::size];
    insert.object = describe(session, verb[V::fsId], verb[V::objType], verb[V::hl], verb[V::ll]);
    VerbBuilder header(VB_ArchInsNorm);
    header.set(H::version, 2).set(H::node, session.sess.id).set(H::platform, session.sess.platform);
    header.set(H::domain, session.policy->name);
    if (const int rc = putNames(session, insert, header, H::filespace, H::mgmtClass)) return rc;
    header.set(H::objType, verb[V::objType]).set(H::hl, verb[V::hl]).set(H::ll, verb[V::ll]);
    header.set(H::copyGroup, "STANDARD").set(H::owner, verb[V::owner]).set(H::description, verb[V::description]);
    header.set(H::objInfo, verb[V::objInfo]).set(H::size, insert.size);
    header.set(H::objAttr, verb[V::objAttr]).set(H::mountWait, verb[V::mountWait]);
    useHeader(insert, header.finish(), H::insertDate, H::mountWait);
    return storeArchive(session, insert, verb[V::owner], verb[V::description], verb[V::objInfo], verb[V::objAttr]);
}

// ---- Files that migrate --------------------------------------------------------------------------------------------

static int doMigrIns(NodeSession& session, const Verb& verb)
{
    namespace V = vb::MigrIns;
    namespace H = vb::MigrInsNorm;
    if (session.group.isOpen) return nodeRefuse(session, verb);
    if (const int rc = admit(session, verb, false)) return rc;
    if (const int rc = nodeCheckUser(session, {})) return rc; // migrated files belong to the node itself
    NewObject insert;
    insert.copy = ImCopy::spaceManaged;
    insert.size = verb[V::size];
    if (!insert.size) return nodeNoData;
    insert.classId = verb[V::mgmtClassId];
    insert.object.fs = verb[V::fsId];
    const PolicyClass* const found = session.policy->findClass(insert.classId);
    if (!found || found->technique == SpaceTechnique::none) return refusePolicy(session);
    insert.pool = found->migrationPool;
    if (ssIsCenteraPoolName(*session.txn, insert.pool)) {
        nodeTell(session, SESS_TXN_FAILED_CENTERA);
        return nodeNoDestination;
    }
    VerbBuilder header(VB_MigrInsNorm);
    header.set(H::node, session.sess.id).set(H::platform, session.sess.platform).set(H::domain, session.policy->name);
    if (const int rc = putNames(session, insert, header, H::filespace, H::mgmtClass)) return rc;
    header.set(H::extObjId, verb[V::extObjId]).set(H::objInfo, verb[V::objInfo]).set(H::alias, verb[V::alias]);
    header.set(H::size, insert.size).set(H::objAttr, verb[V::objAttr]).set(H::mountWait, verb[V::mountWait]);
    useHeader(insert, header.finish(), H::insertDate, H::mountWait);
    if (const int rc = assignId(session, insert)) return rc;
    if (const int rc = counted(session, session.sess.spaceManaged, storeData, insert)) return rc;
    session.changes->add(
        ImSpaceMgInsert{{session.sess.nodeId, insert.object.fs, std::string(bytesAsText(verb[V::extObjId]))},
                        insert.id,
                        session.policy->id,
                        insert.size,
                        std::string(bytesAsText(verb[V::objInfo])),
                        std::string(verb[V::alias]),
                        insert.classId,
                        headerSize(insert)});
    return nodeOk;
}

static const NodeVerbs verbs{{VB_BackInsNormEnhanced, NodeRule::insert, doBackInsNormEnhanced},
                             {VB_BackInsEnhanced, NodeRule::insert, doBackInsEnhanced},
                             {VB_BackInsNorm, NodeRule::insert, doBackInsNorm},
                             {VB_BackIns, NodeRule::insert, doBackIns},
                             {VB_ArchInsNorm, NodeRule::insert, doArchInsNorm},
                             {VB_ArchIns, NodeRule::insert, doArchIns},
                             {VB_MigrIns, NodeRule::insert, doMigrIns}};

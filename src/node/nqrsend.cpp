// Sends the objects of a restore one after the other. The restore's progress is stored with each transaction that the
// client confirms.
#include "device/pvr.h"
#include "inventory/imaccess.h"
#include "inventory/imfs.h"
#include "messages/inventory.h"
#include "messages/session.h"
#include "node/agentsend.h"
#include "node/nqr.h"
#include "output/displayname.h"
#include "output/outmsg.h"
#include "policy/pmset.h"
#include "session/data/smdata.h"
#include "session/signon/smkind.h"
#include "session/signon/smsignon.h"
#include "session/verbs/smcryptkey.h"

// Sends the objects that a restore's share hands out, grouped into transactions that the client
// confirms. For each object the loop checks that it exists and may be read, opens a group if none
// is open, describes the object, asks the client if needed and sends the data. The session's
// SmRestore is shared with the code that sends data: it calls back for descriptions, and its
// `state` records how far the object has got, which decides whether an end verb is due. A group
// ends when it is full or when the share has no object at the moment. Progress is recorded in the
// group's transaction, which is committed only after the client's vote.
int nodeEndRestored(NodeSession& session)
{
    static constexpr std::uint8_t committed = 1;
    VerbBuilder end(VB_EndTxn);
    if (const int rc = nodeSend(session, end.set(vb::EndTxn::vote, committed))) return rc;
    Verb answer = smRecvVerb(session.sess);
    // The client may report events before it answers, so these are handled until another verb
    // arrives or the session is lost.
    for (; answer.code() == VB_EventLog; answer = smRecvVerb(session.sess))
        if (nodeDoEventLog(session, answer) < 0) return nodeSessionLost;
    if (!answer) return nodeSessionLost;
    if (answer.code() != VB_EndTxnResp) return nodeRefuse(session, answer);
    // The answer also sets how the client is asked in the next transaction, replacing the mode
    // that the request began with.
    smRestoreOf(session.sess).confirm =
        answer[vb::EndTxnResp::confirmAll] == 1 ? ConfirmMode::everyObject : ConfirmMode::largeObjects;
    return answer[vb::EndTxnResp::vote] == committed ? nodeOk : nodeByClient;
}

namespace
{
// Serves one restore in one session. The session, the share and the limits are held by reference
// and must outlive it. `stored`, `key`, `migrated` and `isWithoutData` belong to the current
// object and are renewed for each; `group`, `inGroup` and `groupBytes` belong to the open
// transaction and are reset by endGroup.
class RestoreTransfer
{
public:
    RestoreTransfer(NodeSession& session, ImRestoreShare& share, const RestoreLimits& limits);
    int run();

    std::uint32_t objects = 0;

private:
    ImRc isAvailable();
    int beginGroup();
    int endGroup();
    int commit();

    int send();
    int announce();
    int sendData();
    int endObject(int reason);
    int passOver(int reason);

    ImRc findMigrated();
    // Tested after an object was sent, so the last one may take the group past the limit. With a
    // limit of 1000 bytes, a group of 1000 stays open and one of 1001 ends; with a limit of 0, any
    // data ends it.
    bool isFull() const { return inGroup >= session.sess.txnGroupMax || groupBytes > limits.txnBytes; }
    std::string className() const;
    bool describe(ObjectNow& now) const;
    bool sendBackupVerb();
    bool sendMigratedVerb();

    NodeSession& session;
    ImRestoreShare& share;
    const RestoreLimits& limits;
    SmRestore& state;
    std::optional<AccessRule> granted;

    std::unique_ptr<TmTxn> group; // the transaction with the client; null: none is open
    std::uint32_t inGroup = 0;
    std::uint64_t groupBytes = 0;

    const ImRestoreObject* object = nullptr;
    StoredObject stored;
    std::string key;
    std::optional<SpaceManagedObject> migrated; // the migrated file that belongs to the backup
    // Set once the migrated file's description is sent in place of the backup's; the data is then
    // left out.
    bool isWithoutData = false;
};

RestoreTransfer::RestoreTransfer(NodeSession& session, ImRestoreShare& share, const RestoreLimits& limits)
    : session(session), share(share), limits(limits), state(smRestoreOf(session.sess))
{
    // Clears what an earlier restore left, and must come before the callbacks are set, or it would
    // erase them. They capture `this`, so the object must stay where it is while they are in use.
    state = {};
    state.isRunning = true;
    state.confirm = limits.confirmsAll ? ConfirmMode::everyObject : ConfirmMode::largeObjects;
    state.confirmSize = limits.confirmSize;
    state.describe = [this](ObjectNow& now) { return describe(now); };
    state.sendBackupVerb = [this] { return sendBackupVerb(); };
    state.sendMigratedVerb = [this] { return sendMigratedVerb(); };
}

// ---- Descriptions of objects ---------------------------------------------------------------------------------------

std::string RestoreTransfer::className() const
{
    const PolicyClass* const known = session.policy->findClass(object->backup.managementClass);
    // The session's policy may lack the class that the backup is bound to; its name is then looked
    // up by id.
    return known ? known->name : pmGetMcName(*session.txn, object->backup.managementClass);
}

// Called through `state.describe` while data is sent. It relies on `object` being set and on
// findMigrated having run for it; otherwise it would tell of the previous object's migrated file.
bool RestoreTransfer::describe(ObjectNow& now) const
{
    const BackupObject& backup = object->backup;
    now.highLevel = backup.high;
    now.lowLevel = backup.low;
    now.owner = backup.owner;
    now.objInfo = backup.info;
    now.mgmtClass = className();
    now.copyGroup = "STANDARD";
    now.state = static_cast<std::uint8_t>(backup.state);
    now.type = static_cast<std::uint8_t>(backup.type);
    now.baseObjId = object->base;
    now.bypassToken = backup.bypassesToken.value_or(0);
    now.isSpaceManaged = migrated.has_value();
    return true;
}

bool RestoreTransfer::sendBackupVerb()
{
    namespace V = vb::BackInsNormEnhanced; // the older form begins with the same fields
    const BackupObject& backup = object->backup;
    const bool isEnhanced = session.sess.funcMap.has(canSubfiles);
    std::string fsName;
    std::vector<std::byte> wrapped;
    if (imGetFsName(*session.txn, backup.node, backup.fs, fsName) != imOk) return false;
    // The key leaves the server only enciphered for this session. If that fails, no description is
    // sent at all.
    if (!key.empty() && smCryptKey(session.sess, KeyWrap::encipher, std::as_bytes(std::span(key)), wrapped))
        return false;

    VerbBuilder verb(isEnhanced ? VB_BackInsNormEnhanced : VB_BackInsNorm);
    verb.set(V::version, wrapped.empty() ? 1 : 2)
        .set(V::node, session.sess.id)
        .set(V::platform, session.sess.platform)
        .set(V::domain, session.policy->name)
        .set(V::copyGroup, "STANDARD")
        .set(V::mgmtClass, className())
        .set(V::filespace, fsName)
        .set(V::hl, backup.high)
        .set(V::ll, backup.low)
        .set(V::owner, backup.owner)
        .set(V::objInfo, std::as_bytes(std::span(backup.info)))
        .set(V::objType, smObjTypeToWire(static_cast<std::uint8_t>(backup.type)))
        .set(V::insertDate, backup.inserted)
        .set(V::objAttr, 1)
        .set(V::mountWait, limits.mountWait);
    if (isEnhanced)
        verb.set(V::hasBase, object->base != 0)
            .set(V::baseObjId, object->base)
            .set(V::state, static_cast<std::uint8_t>(backup.state))
            .set(V::bypassToken, backup.bypassesToken.value_or(0))
            .set(V::key, wrapped);
    return smSendVerb(session.sess, verb);
}

ImRc RestoreTransfer::findMigrated()
{
    const BackupObject& backup = object->backup;
    // Reset before any return, so that an object without a migrated file does not inherit the one
    // before it.
    migrated.reset();
    if (!limits.describesMigrated || backup.externalId.value_or("").empty()) return imOk;
    SpaceManagedObject file{backup.node, backup.fs, ImState::active, *backup.externalId};
    const TbRc rc = spaceManagedObjects.fetch(*session.txn, file);
    if (rc == tbOk) migrated = file;
    // A migrated file that is not found is no error: `migrated` stays empty and the object is sent
    // as an ordinary backup.
    return rc && rc != tbNotFound ? imInternal : imOk;
}

bool RestoreTransfer::sendMigratedVerb()
{
    namespace V = vb::MigrInsNorm;
    const BackupObject& backup = object->backup;
    const SpaceManagedObject& file = *migrated;
    std::string fsName;
    if (imGetFsName(*session.txn, backup.node, backup.fs, fsName) != imOk) return false;
    // This can also happen in the middle of sendData, when the data sender calls back; sendData
    // therefore looks at the flag again after the retrieval.
    isWithoutData = true;
    VerbBuilder verb(VB_MigrInsNorm);
    verb.set(V::node, session.sess.id)
        .set(V::platform, session.sess.platform)
        .set(V::domain, session.policy->name)
        .set(V::filespace, fsName)
        .set(V::extObjId, std::as_bytes(std::span(file.externalId)))
        .set(V::mgmtClass, className())
        .set(V::objInfo, std::as_bytes(std::span(backup.info)))
        .set(V::alias, file.name)
        .set(V::insertDate, file.inserted)
        .set(V::objAttr, 1)
        .set(V::mountWait, limits.mountWait);
    return smSendVerb(session.sess, verb);
}

// ---- Transactions with the client ----------------------------------------------------------------------------------

int RestoreTransfer::beginGroup()
{
    // New volumes are reported before the transaction begins, so that the report does not fall
    // between its verbs.
    const std::uint16_t newVolumes = share.takeNewVolumes();
    if (newVolumes && nodeSendProgress(session, share.stamp(), newVolumes) < 0) return nodeSessionLost;
    VerbBuilder begin(VB_BeginTxn);
    if (nodeSend(session, begin) < 0) return nodeSessionLost;
    group = std::make_unique<TmTxn>(HERE);
    if (!*group) return nodeInternal;
    // The progress goes into the group's own transaction, not the session's, so it is kept or lost
    // together with the client's confirmation.
    share.recordIn(*group);
    return nodeOk;
}

int RestoreTransfer::commit()
{
    // Taken while the transaction is still open, for the message about a failed commit.
    const std::string number = tmFormatTsn(tmGetTsn(*group));
    const TmRc rc = group->end();
    if (rc == tmOk) {
        // The share may count the objects as done only now; after a failed commit it is not told.
        share.hasCommitted();
        return nodeOk;
    }
    outMsgf(SESS_TXN_ABORTED, HERE, number, session.sess.sessNum, session.sess.id, session.sess.platform);
    return nodeInternal;
}

int RestoreTransfer::endGroup()
{
    // Objects that were passed by without opening a group leave nothing for the client to confirm,
    // but the share is still told.
    if (!group) {
        share.hasCommitted();
        return nodeOk;
    }
    // The client votes first. If it has not stored the objects or the session is lost, commit is
    // skipped and the reset drops the transaction without ending it.
    int rc = nodeEndRestored(session);
    if (!rc) rc = commit();
    group.reset();
    inGroup = 0;
    groupBytes = 0;
    return rc;
}

// ---- One object ----------------------------------------------------------------------------------------------------

ImRc RestoreTransfer::isAvailable()
{
    // Fetched first, since the later steps need the size and the key flag in `stored`. The right
    // to read is tested for the node and owner that signed on.
    const ImRc rc = imGetObject(*session.txn, object->backup.id, stored);
    return rc ? rc : imTestRetrieve(*session.txn, {session.sess.nodeId, session.sess.owner}, object->backup, granted);
}

// Describes the object, unless smSendData does. Asks whether the client wants the data, if it demanded that.
int RestoreTransfer::announce()
{
    // In the mode for large objects a size equal to the limit is asked about: with 1000, an object
    // of 1000 bytes is, one of 999 is not. The other modes ask about any size.
    const bool isAsked = state.confirm != ConfirmMode::largeObjects || stored.size >= limits.confirmSize;
    // An object that has data, no key and no question is left to the data sender to describe. An
    // empty one must be described here, as sendData sends nothing for it.
    if (!isAsked && stored.size && key.empty() && !session.signOn.agent) return nodeOk;
    if (!(migrated ? sendMigratedVerb() : sendBackupVerb()))
        return smHasEnded(session.sess) ? nodeSessionLost : nodeInternal;
    state.state = NqrState::announced;
    // This mode holds for a single object. `isAsked` is already computed, so the client is still
    // asked about this one.
    if (state.confirm == ConfirmMode::nextObject) state.confirm = ConfirmMode::largeObjects;
    if (!isAsked || smSendConfirm(session.sess) == 0) return nodeOk;
    // A non-zero answer while the session lives means that the client does not want the object.
    return smHasEnded(session.sess) ? nodeSessionLost : int{nodeByClient};
}

int RestoreTransfer::sendData()
{
    if (!stored.size || isWithoutData) return nodeOk;
    const int reason = nodeRetrieveBitfile(session, {.id = object->backup.id, .mountWait = limits.mountWait});
    // If the migrated file was described during the retrieval, stopping at the client's wish is
    // the expected end, not a failure.
    return reason == nodeByClient && isWithoutData ? nodeOk : reason;
}

int RestoreTransfer::endObject(int reason)
{
    VerbBuilder end(VB_EndObjData);
    end.set(vb::EndObjData::objId, object->backup.id).set(vb::EndObjData::result, static_cast<std::uint8_t>(reason));
    return nodeSend(session, end);
}

// Reports an object that cannot be read.
int RestoreTransfer::passOver(int reason)
{
    const BackupObject& backup = object->backup;
    std::string fsName;
    // In this state the client has heard nothing of the object, so it is described first; an end
    // verb alone would refer to nothing.
    if (state.state == NqrState::begun && !sendBackupVerb()) return nodeSessionLost;
    if (endObject(nodeReadFailed) < 0) return nodeSessionLost;
    // Without this function the reason is returned and ends the restore; with it, the loop goes on
    // with the next object.
    if (!session.sess.funcMap.has(canSkipMissingObjects)) return reason;
    // The name serves only the message, so a failed lookup merely leaves it empty.
    static_cast<void>(imGetFsName(*session.txn, backup.node, backup.fs, fsName));
    outMsgf(IM_NQR_RETRY_FAILURE, session.sess.sessNum, session.sess.id, outDisplayName(fsName),
            outDisplayName(backup.high), outDisplayName(backup.low));
    return nodeOk;
}

int RestoreTransfer::send()
{
    key.clear();
    isWithoutData = false;
    state.state = NqrState::begun;
    if (findMigrated() != imOk) return nodeInternal;
    if (stored.clientKey && imGetObjectEncryptionKey(*session.txn, stored.id, key) != imOk) return nodeInternal;
    // An object with a client key goes only to clients that can take keys. The reason tells those
    // that know an older form of keys from those that know none; nothing has been sent yet in
    // either case.
    int reason = key.empty() || session.sess.funcMap.has(takesKeys) ? nodeOk
                 : session.sess.funcMap.has(knowsKeys)              ? nodeOldKeys
                                                                    : nodeNoKeys;
    const std::uint64_t before = session.sess.objectBytes;
    if (!reason) reason = announce();
    if (!reason) reason = sendData();
    // The key is dropped as soon as the data is through, ahead of all the returns below.
    smForget(key);
    // Negative reasons come first: they leave at once, and no further verb is sent.
    if (reason < 0) return reason;
    if (state.state == NqrState::ended) return nodeByClient;
    if (reason == nodeDataUnavailable || reason == nodeReadFailed) return passOver(reason);
    // An end verb is due only if something was sent. After a refusal for the key, for instance,
    // the state is still `begun` and the client has no object to end.
    if (state.state != NqrState::begun && endObject(reason) < 0) return nodeSessionLost;
    // A declined object does not stop the restore, and it counts neither towards the group's bytes
    // nor the session's totals.
    if (reason == nodeByClient) return nodeOk;
    if (!reason) nodeReportObjRestored(session, object->backup.id);
    const std::uint64_t bytes = session.sess.objectBytes - before;
    groupBytes += bytes;
    const Locked lock(session.sess.mutex);
    // Adds 1 only for an object that was sent in full, while the bytes are added even after a
    // failure.
    session.sess.backup.out += !reason;
    session.sess.backup.bytesOut += bytes;
    return reason;
}

int RestoreTransfer::run()
{
    ImRc rc;
    while (!(rc = share.next(object))) {
        if (!object) {
            // No object is ready, but the restore is not over. The group is ended and the storage
            // released before the next call of `next`, so that nothing is held in the meantime.
            int reason = endGroup();
            if (session.storage) bfEndRtrv(*session.storage);
            PvrKeep::giveUp(); // other sessions of the restore may wait for the drive
            if (!reason && session.signOn.agent) reason = nodeEndSendByAgent(session.sess);
            if (reason) return reason;
            continue;
        }
        const ImRc gone = isAvailable();
        // Objects that are gone or may not be read are skipped without being counted. A new
        // restore that meets only such objects is therefore reported as not found.
        if (gone == imNotFound || gone == imNotAuthorized) continue;
        int reason = nodeReasonOf(session, gone);
        if (!reason && !group) reason = beginGroup();
        if (!reason) reason = send();
        // Counted even if sending failed, so that the caller does not mistake a failure for an
        // empty restore.
        objects++;
        inGroup++;
        if (!reason && isFull()) reason = endGroup();
        if (reason) return reason;
    }
    return rc == imEnd ? nodeOk : rc == imCancelled ? nodeInternal : nodeReasonOf(session, rc);
}
} // namespace

int nodeSendRestore(NodeSession& session, ImRestoreShare& share, const RestoreLimits& limits, std::uint32_t& objects)
{
    RestoreTransfer transfer(session, share, limits);
    const int reason = transfer.run();
    objects = transfer.objects;
    return reason;
}

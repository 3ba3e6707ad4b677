/*
 * Receives files that a program sends over a session and imports them as if they were read from an
 * export. For each verb, take opens the data, has bring turn the verb into an export record and
 * run the matching reader of the file import over it, and then closes the data so that the session
 * stays in step. The first record opens a transaction and fixes its node and filespace; endTxn
 * ends it with the reason that take has gathered.
 */
#include "export/xiupload.h"

#include "node/nodesession.h"
#include "session/data/smdata.h"

// ---- The conversation ----------------------------------------------------------------------------------------------

bool XiUploadInput::begin()
{
    isAnswered = false;
    return smBeginDataRecv(sess) == 0;
}

// Answers the program before it sends the data.
bool XiUploadInput::answer(const XiAccepted& file, int reason)
{
    namespace V = vb::XIInsertResp;
    VerbBuilder verb(VB_XIInsertResp);
    verb.set(V::nodeId, file.node).set(V::fsId, file.fs).set(V::mgmtClassId, file.managementClass);
    verb.set(V::copyGroupId, file.copyGroup).set(V::pool, file.pool).set(V::objId, file.id);
    verb.set(V::reason, static_cast<std::uint8_t>(reason));
    // Set even if sending fails, so that end does not answer twice.
    isAnswered = true;
    return smSendVerb(sess, verb) && smFlushVerb(sess);
}

// The piece points into buffer and is good only until the next call. An empty piece means that no
// data is left.
XiRc XiUploadInput::nextData(std::span<const std::byte>& piece)
{
    std::size_t received = 0;
    buffer.resize(64 * 1024);
    if (smRecvNextData(sess, buffer, received)) return xiSessionLost;
    piece = std::span(buffer).first(received);
    return xiOk;
}

// False means that the session cannot go on; a refusal goes to reason. If an accepted file still
// has data, reason becomes nodeNoData. An object without an answer gets one here, before the
// remaining data is absorbed.
bool XiUploadInput::end(int& reason)
{
    std::span<const std::byte> rest; // data beyond the announced size
    if (!reason && isAnswered && nextData(rest) != xiOk) return false;
    if (!rest.empty()) reason = nodeNoData;
    return (isAnswered || answer({}, reason)) && smAbsorbData(sess) == 0;
}

// ---- Verbs as records ----------------------------------------------------------------------------------------------

static std::uint8_t streamType(std::uint8_t type) { return xiObjTypeToStream(static_cast<ImObject>(type)); }

template <typename Record> static void putKey(std::span<const std::byte> key, Record& record)
{
    if (key.empty()) return;
    record.cipher = static_cast<std::uint8_t>(XiCipher::aes);
    (void)xiProtect(record.node, XiCipher::aes, bytesAsText(key), record.key);
    // The byte in front is the length of the key in the verb, not of the protected text.
    record.key.insert(record.key.begin(), static_cast<char>(key.size())); // after a failure the import refuses this key
}

static XiBackupRecord backupOf(const Verb& verb)
{
    namespace V = vb::XIBackup;
    XiBackupRecord backup;
    backup.node = verb[V::node];
    backup.filespace = verb[V::filespace];
    backup.type = streamType(verb[V::objType]);
    backup.high = verb[V::hl];
    backup.low = verb[V::ll];
    backup.copyGroup = verb[V::copyGroup];
    backup.managementClass = verb[V::mgmtClass];
    backup.owner = verb[V::owner];
    backup.info = nodeTextOf(verb, V::objInfo);
    backup.size = verb[V::size];
    backup.id = verb[V::objId];
    backup.inserted = verb[V::insertDate];
    if (const Date date = verb[V::deactivateDate]; !date.isNone()) backup.deactivated = date;
    backup.hasClientHeader = verb[V::hasStoredHeader] || verb[V::headerSize];
    backup.groups = xiSwapGroupCodes(nodeTextOf(verb, V::groups));
    backup.onlyDeactivates = verb[V::deactivateOnly];
    putKey(verb[V::key], backup);
    return backup;
}

static XiArchiveRecord archiveOf(const Verb& verb)
{
    namespace V = vb::XIArchive;
    XiArchiveRecord archive;
    archive.node = verb[V::node];
    archive.filespace = verb[V::filespace];
    archive.type = streamType(verb[V::objType]);
    archive.high = verb[V::hl];
    archive.low = verb[V::ll];
    archive.copyGroup = verb[V::copyGroup];
    archive.managementClass = verb[V::mgmtClass];
    archive.owner = verb[V::owner];
    archive.description = verb[V::description];
    archive.info = nodeTextOf(verb, V::objInfo);
    archive.size = verb[V::size];
    archive.id = verb[V::objId];
    archive.inserted = verb[V::insertDate];
    archive.attribute = verb[V::attr74];
    archive.retention = verb[V::retentionInit];
    putKey(verb[V::key], archive);
    return archive;
}

// Has an external id in place of type, high and low, and takes no key.
static XiSpaceMgRecord migratedOf(const Verb& verb)
{
    namespace V = vb::XISpaceMg;
    XiSpaceMgRecord file;
    file.node = verb[V::node];
    file.filespace = verb[V::filespace];
    file.externalId = nodeTextOf(verb, V::extObjId);
    file.managementClass = verb[V::mgmtClass];
    file.info = nodeTextOf(verb, V::objInfo);
    file.size = verb[V::size];
    file.id = verb[V::objId];
    file.inserted = verb[V::insertDate];
    file.alias = verb[V::alias];
    return file;
}

// ---- Objects -------------------------------------------------------------------------------------------------------

XiUpload::XiUpload(SmSession& sess, bool skipsKnown) : sess(sess), skipsKnown(skipsKnown)
{
    parms.isImport = parms.mergeFilespaces = true;
    parms.administrator = sess.id;
    parms.command = "IMPORT";
    parms.fileData = XiFileData::all;
}

template <typename Record>
int XiUpload::bring(const XiLayout<Record>& layout, const Record& record, XiRc (XiFileImport::*read)())
{
    if (!isValidDate(record.inserted)) return nodeInvalidVerb;
    // The exchange returns the old value, so this block runs only for the first object of a
    // transaction.
    if (!std::exchange(import.isInTxn, true)) {
        sess.inTxn = true;
        objects = 0;
        node = record.node;
        filespace = record.filespace;
        files.useFilespace(node, filespace);
    }
    if (record.node != node || record.filespace != filespace) return nodeInvalidVerb;
    // With a limit of 256 the 257th object is refused; objects that the reader refuses count too.
    if (++objects > sess.txnGroupMax) return nodeTooMany;
    line.put(layout.put(record));
    import.refusal = nodeOk;
    const XiRc rc = (files.*read)();
    // A refusal set by the reader wins; a failure without one becomes nodeInternal.
    return rc && !import.refusal ? nodeInternal : import.refusal;
}

int XiUpload::bring(const Verb& verb)
{
    const bool isBackup = verb.code() == VB_XIBackup, isArchive = verb.code() == VB_XIArchive;
    const Date end = isBackup    ? verb[vb::XIBackup::deactivateDate]
                     : isArchive ? verb[vb::XIArchive::retentionInit]
                                 : noDate;
    if (!isValidDate(end, true, isBackup)) return nodeInvalidVerb;
    if (isBackup) return bring(xiBackupRecords, backupOf(verb), &XiFileImport::readBackup);
    if (isArchive) return bring(xiArchiveRecords, archiveOf(verb), &XiFileImport::readArchive);
    // Whatever is neither backup nor archive is taken as space-managed, so no other verb may reach
    // this.
    return bring(xiSpaceMgRecords, migratedOf(verb), &XiFileImport::readSpaceManaged);
}

bool XiUpload::take(const Verb& verb, int& reason)
{
    const bool onlyDeactivates = verb.code() == VB_XIBackup && verb[vb::XIBackup::deactivateOnly];
    const bool mayBeKnown = onlyDeactivates || (skipsKnown && verb.code() != VB_XISpaceMg);
    if (!line.begin()) return false;
    // After an earlier failure the object is not brought, only answered with that reason;
    // nodeNoDestination does not stop later objects from being tried.
    int own = reason && reason != nodeNoDestination ? reason : bring(verb);
    const bool goesOn = line.end(own);
    // Follows end, which can still change own. Only the first failure is kept, and a permitted
    // duplicate leaves reason at 0, so the following objects are still brought.
    if (!reason && (own != nodeDuplicate || !mayBeKnown)) reason = own;
    return goesOn;
}

int XiUpload::endTxn(int reason)
{
    if (!import.isInTxn) return reason;
    sess.inTxn = false;
    import.receiveFailure = reason ? xiTxnFailed : xiOk;
    import.refusal = nodeOk;
    // Also called after a failure, with receiveFailure set, but then the caller's reason is
    // returned. The refusal was cleared, so that of the last object does not count here.
    const XiRc rc = files.endTxn();
    if (reason) return reason;
    return rc && !import.refusal ? nodeInternal : import.refusal;
}

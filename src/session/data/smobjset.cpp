// Sends the verbs of an object set. An object begins with the verb that describes it.
#include "session/data/smobjset.h"

#include "kernel/pattern.h"
#include "output/outmsg.h"
#include "session/verbs/smtrans_private.h"
#include "session/verbs/verbcheck.h"
#include "session/verbs/verbinfo.h"
#include "session/verbs/verbs.h"

// Replays the verbs stored in an object set to a client, adapting each to the session's mode and
// to the versions that the client takes. smSendObject checks that a stored verb is whole and
// passes it to the handler for its code. sendObject decides whether an object is wanted and
// records this in the restore state, which sendFrame and endObject then follow for its data and
// its end. Files are restored in transactions: the first one opens a transaction, and countObject
// closes it when the group is full.
enum ObjectType : std::uint8_t {
    singleFile = 1,
    directory = 2,
    noObject = 7,
    filespaceRecord = 8,
    leader = 9,
    member = 10
};

// These types are sent within a transaction and counted as restored. Directories and filespace
// records are sent without either.
static bool isFile(std::uint8_t type) { return type == singleFile || type == leader || type == member; }

// Sets the status and returns the failure in one step, so a handler can leave with `return
// fail(...)` and the caller finds the reason in the set.
static ObjectSetRc fail(ObjectSetSend& set, std::uint8_t status)
{
    set.status = status;
    return objectSetFailed;
}

// ---- Forms that older clients understand ---------------------------------------------------------------------------

static bool takesCurrentForms(const SmSession& sess)
{
    // A client must have both functions; with only one of them it still gets the older versions.
    return sess.funcMap.has(takesNewSets) && sess.funcMap.has(takesNewerSets);
}

static void lowerVersion(const SmSession& sess, std::span<std::byte> verb, std::uint8_t version)
{
    std::byte& present = verb[longVerbHeader]; // the verb's version: all of these verbs have it here
    // The version is only ever lowered: with a limit of 2, version 3 becomes 2 and version 1
    // stays.
    if (!takesCurrentForms(sess)) present = std::min(present, std::byte{version});
}

// Appends a text to the verb, and puts its place and length into the field at `pair`.
static void addText(std::vector<std::byte>& verb, std::size_t pair, const std::string& text)
{
    constexpr std::size_t area = 149;
    // Offsets count from the end of the first 149 bytes, and the text goes to the verb's end. In a
    // verb of 400 bytes, a text of 10 gets offset 251 and length 10, and the verb grows to 410.
    const std::size_t offset = verb.size() - area;
    if (text.empty() || offset > 0xFFFF || text.size() > 0xFFFF) return;
    putBe16(verb.data() + pair, static_cast<std::uint16_t>(offset));
    putBe16(verb.data() + pair + 2, static_cast<std::uint16_t>(text.size()));
    const std::span<const std::byte> bytes = std::as_bytes(std::span(text));
    verb.insert(verb.end(), bytes.begin(), bytes.end());
    // The header holds the verb's length, so it must be written again after the text was added.
    verbWriteHeader(verb.data(), VB_ObjectInsNorm, verb.size());
}

static void renameFilespace(const ObjectSetSend& set, std::vector<std::byte>& verb)
{
    const auto name = set.filespaceNames.find(std::string(Verb(verb)[vb::ObjectInsNorm::filespace]));
    // The old name stays in the verb's bytes; only the field is pointed at the new one. An
    // unchanged name is left alone, so the verb does not grow for nothing.
    if (name != set.filespaceNames.end() && name->second != name->first)
        addText(verb, vb::ObjectInsNorm::filespace.offset, name->second);
}

static ObjectSetRc send(SmSession& sess, ObjectSetSend& set, std::span<std::byte> verb)
{
    return smSendVerb(sess, verb) ? objectSetOk : fail(set, 1);
}

// ---- The set and its objects ---------------------------------------------------------------------------------------

static ObjectSetRc sendSet(SmSession& sess, ObjectSetSend& set, std::vector<std::byte>& verb)
{
    if (set.mode != ObjectSetMode::restore) return objectSetOk;
    if (!takesCurrentForms(sess) && verb[longVerbHeader] > std::byte{1}) {
        lowerVersion(sess, verb, 1);
        verb[vb::ObjectSetInsNorm::formatLevel.offset] = std::byte{3};
    }
    // No object is open after the set's own verb, so an end verb that follows it is not counted as
    // an object.
    set.objType = noObject;
    return send(sess, set, verb);
}

// Answers a query with the set's filespaces, which come before all objects.
static ObjectSetRc answerQuery(SmSession& sess, ObjectSetSend& set, const Verb& object)
{
    // The filespaces come first, so the first object of another type means that the query is fully
    // answered.
    if (object[vb::ObjectInsNorm::objType] != filespaceRecord) return objectSetEnd;
    if (!matchPattern(object[vb::ObjectInsNorm::filespace], set.filespacePattern)) return objectSetOk;
    VerbBuilder answer(VB_FSQryRespEnhanced);
    answer.set(vb::FSQryRespEnhanced::name, object[vb::ObjectInsNorm::filespace])
        .set(vb::FSQryRespEnhanced::fsType, object[vb::ObjectInsNorm::fsType])
        .set(vb::FSQryRespEnhanced::fsInfo, object[vb::ObjectInsNorm::objInfo])
        .set(vb::FSQryRespEnhanced::dirDelimiter, object[vb::ObjectInsNorm::dirDelimiter])
        .set(vb::FSQryRespEnhanced::codePage, object[vb::ObjectInsNorm::codePage]);
    if (!smSendVerb(sess, answer)) return fail(set, 1);
    set.sentObjects++;
    return objectSetOk;
}

static ObjectSetRc beginTxn(SmSession& sess, ObjectSetSend& set)
{
    VerbBuilder verb(VB_BeginTxn);
    // The client hears of the transaction before the set opens its own. The flags are set only if
    // both worked, so a failed beginning leaves no transaction marked as open.
    if (!smSendVerb(sess, verb) || set.beginTxn() != 0) return fail(set, 1);
    sess.inTxn = true;
    set.isInTxn = true;
    set.txnObjects = 0;
    return objectSetOk;
}

static bool isDeclined(SmSession& sess, const SmRestore& restore, std::uint64_t size)
{
    if (restore.confirm == ConfirmMode::largeObjects || size <= restore.confirmSize) return false;
    return smSendConfirm(sess) != 0;
}

static ObjectSetRc sendObject(SmSession& sess, ObjectSetSend& set, std::vector<std::byte>& bytes)
{
    SmRestore& restore = smRestoreOf(sess);
    renameFilespace(set, bytes);
    // The view is made after renameFilespace, which can move the vector's bytes. Type and size are
    // read now because addText below can move them again.
    const Verb object(bytes);
    const std::uint8_t type = object[vb::ObjectInsNorm::objType];
    const std::uint64_t size = object[vb::ObjectInsNorm::size];
    // The state of the object before must not decide what happens to this one's frames.
    restore.state = NqrState::none;
    if (set.mode == ObjectSetMode::readOnly) return objectSetOk;
    if (set.mode == ObjectSetMode::filespaceQuery) return answerQuery(sess, set, object);

    std::string hlFilter;
    // When a single object is asked for, any other one is an error and not just skipped. isWanted
    // is then not called.
    if (set.onlyObject && object[vb::ObjectInsNorm::objId] != *set.onlyObject) return fail(set, 2);
    if (!set.onlyObject && type != filespaceRecord && !set.isWanted(object, hlFilter)) {
        // With this state, sendFrame and endObject pass over the rest of the object without
        // sending anything.
        restore.state = NqrState::skipped;
        return objectSetOk;
    }
    const bool isOffered = isFile(type) && !set.onlyObject;
    // The transaction is opened only when a file is really about to be sent, so a set without
    // wanted files opens none.
    if (isOffered && !set.isInTxn && beginTxn(sess, set) != objectSetOk) return objectSetFailed;
    set.objType = type;
    set.objectBytes = 0;
    if (sess.funcMap.has(sendsSeveralSetRequests)) addText(bytes, vb::ObjectInsNorm::hlFilter.offset, hlFilter);
    lowerVersion(sess, bytes, 2);
    if (send(sess, set, bytes) != objectSetOk) return objectSetFailed;
    if (isOffered && isDeclined(sess, restore, size))
        restore.state = NqrState::skipped;
    else if (isFile(type))
        restore.state = NqrState::described;
    return objectSetOk;
}

static ObjectSetRc sendFrame(SmSession& sess, ObjectSetSend& set, std::span<const std::byte> stored)
{
    constexpr std::size_t dataOffset = vb::FramedData::data.offset;
    const NqrState state = smRestoreOf(sess).state;
    if (set.mode != ObjectSetMode::restore) return objectSetOk;
    if (stored.size() < dataOffset) return fail(set, 1);
    std::array<std::byte, dataOffset> front;
    // Only the front is copied, because its version may have to be lowered and `stored` is const.
    // The data itself is sent from where it lies.
    std::copy_n(stored.begin(), dataOffset, front.begin());
    if (set.onlyObject && Verb(front)[vb::FramedData::objId] != *set.onlyObject) return fail(set, 14);
    if (state == NqrState::skipped) return objectSetOk;
    const std::span<const std::byte> data = stored.subspan(dataOffset);
    // Bytes are counted only for files that were described. Frames of other objects are sent
    // without being counted.
    if (state == NqrState::described) {
        set.objectBytes += data.size();
        sess.objectBytes += data.size();
    }
    lowerVersion(sess, front, 1);
    smTraceVerb(sess, Verb(front), VerbWay::sent);
    return smSendParts(sess, front, data) ? objectSetOk : objectSetFailed;
}

// ---- The end of an object ------------------------------------------------------------------------------------------

static ObjectSetRc endTxn(SmSession& sess, ObjectSetSend& set)
{
    const int rc = set.endTxn(set.status);
    // The transaction counts as over whatever set.endTxn returned, so the next file opens a new
    // one.
    sess.inTxn = false;
    set.isInTxn = false;
    set.txnBytes = 0;
    return rc == 0 ? objectSetOk : fail(set, 1);
}

static ObjectSetRc countObject(SmSession& sess, ObjectSetSend& set)
{
    if (set.onlyObject || !set.isInTxn || smRestoreOf(sess).state != NqrState::described) return objectSetOk;
    set.txnBytes += set.objectBytes;
    set.restoredBytes += set.objectBytes;
    set.objectBytes = 0;
    set.restoredObjects++;
    set.txnObjects++;
    // With groupBytes 1000 and files of 400 bytes, the third one brings the sum to 1200 and closes
    // the transaction. The object limit closes it when it is reached, the byte limit only when it
    // is passed; 0 means no byte limit.
    const bool isFull = set.txnObjects >= set.groupObjects || (set.groupBytes > 0 && set.txnBytes > set.groupBytes);
    return isFull ? endTxn(sess, set) : objectSetOk;
}

static ObjectSetRc endObject(SmSession& sess, ObjectSetSend& set, std::vector<std::byte>& verb)
{
    if (set.mode != ObjectSetMode::restore || smRestoreOf(sess).state == NqrState::skipped) return objectSetOk;
    // The status stored with the object must be read before countObject, since endTxn passes it
    // on.
    set.status = Verb(verb)[vb::EndFramedData::status];
    if (countObject(sess, set) != objectSetOk) return objectSetFailed;
    lowerVersion(sess, verb, 1);
    verb[vb::EndFramedData::status.offset] = std::byte{set.status};
    if (!smSendVerb(sess, verb)) return objectSetFailed;
    if (isFile(set.objType) || set.objType == directory) {
        set.sentObjects++;
        // The object is closed, so another end verb does not count it twice.
        set.objType = noObject;
    }
    return set.onlyObject ? objectSetEnd : objectSetOk;
}

// ---- Any stored verb -----------------------------------------------------------------------------------------------

static ObjectSetRc refuse(ObjectSetSend& set, std::span<const std::byte> stored)
{
    outDiagf(HERE, "The object set %s of %s holds something that is no verb of it (%zu bytes).", set.setName.c_str(),
             set.setNode.c_str(), stored.size());
    return fail(set, 1);
}

static bool isWhole(std::span<const std::byte> stored)
{
    if (stored.size() < longVerbHeader) return false;
    const VerbHeader header = verbReadHeader(stored.data());
    const VerbInfo* const info = verbFind(header.code);
    // The handlers read fixed fields without checking the length again, so a verb shorter than its
    // fixed part must be stopped here.
    return header.hasMagic && header.size == stored.size() && header.size <= longVerbLimit && info &&
           info->fixedSize <= header.size;
}

int smSendObject(SmSession& sess, ObjectSetSend& set, std::span<const std::byte> stored)
{
    if (stored.empty()) return objectSetOk;
    if (smHasEnded(sess)) return objectSetFailed;
    if (!isWhole(stored)) return refuse(set, stored);
    // A status from an earlier verb must not be taken for this one's.
    set.status = 0;
    const std::uint32_t code = verbReadHeader(stored.data()).code;
    // Frames are handled before the copy, so their data is not copied. The other verbs are changed
    // in place and need a copy of their own.
    if (code == VB_FramedData) return sendFrame(sess, set, stored);
    std::vector<std::byte> verb(stored.begin(), stored.end());
    switch (code) {
    case VB_ObjectSetInsNorm:
        return sendSet(sess, set, verb);
    case VB_ObjectInsNorm:
        return sendObject(sess, set, verb);
    case VB_EndFramedData:
        return endObject(sess, set, verb);
    // The table of contents marks the end: nothing after it is sent to the client.
    case VB_ObjectSetTOC:
    case VB_ObjectSetTOCIndex:
        return objectSetEnd;
    default:
        return refuse(set, stored);
    }
}

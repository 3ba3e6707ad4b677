// Checks received verbs before they are served.
#include "messages/session.h"
#include "session/session.h"
#include "session/smunauthenticated.h"
#include "session/verbs/verbcheck.h"
#include "session/verbs/verbinfo.h"
#include "session/verbs/verbs.h"

using Number8 = VerbNumber<std::uint8_t>;
using Number16 = VerbNumber<std::uint16_t>;
using Number32 = VerbNumber<std::uint32_t>;

namespace
{
// One check of one verb. The single checks report to expect, which clears isValid but does not
// stop them, so one run can report several faults. Only an unknown code or a missing header ends
// the run early, because the later steps need the catalogue entry. The object keeps references, so
// the session and the verb must outlive it.
class VerbCheck
{
public:
    VerbCheck(SmSession& sess, const Verb& verb, bool terminateOnError)
        : sess(sess), verb(verb), terminateOnError(terminateOnError)
    {
    }
    bool run();

private:
    bool isWanted(const VerbCondition& when) const;
    std::size_t longest(const VerbFieldInfo& field) const;
    std::uint16_t lengthOf(std::uint16_t pairOffset) const
    {
        // The length is the second half of the pair: for a pair at 20 it is read at 22.
        return verb[Number16{static_cast<std::uint16_t>(pairOffset + 2)}];
    }
    void checkCode();
    void checkFields(const VerbInfo& info);
    void checkRules();
    void checkFilespaceRecord();
    void checkSize();
    void expect(bool isGood, const char* field, std::size_t offset);

    SmSession& sess;
    const Verb& verb;
    const bool terminateOnError;
    bool isValid = true;
};
} // namespace

void VerbCheck::expect(bool isGood, const char* field, std::size_t offset)
{
    if (isGood) return;
    isValid = false;
    smTell(SESS_PROTO_BADVERB, sess.sessNum, sess.id, sess.platform, field, verb.name(), offset);
    if (terminateOnError) smAbortSession(sess, TermReason::protocol);
}

bool VerbCheck::isWanted(const VerbCondition& when) const
{
    switch (when.kind) {
    case VerbCondition::always:
        return true;
    case VerbCondition::capability:
        return sess.funcMap.has(static_cast<Capability>(when.value));
    case VerbCondition::mask16:
        // One common bit is enough.
        return verb[Number16{when.offset}] & when.value;
    case VerbCondition::equals32:
        return verb[Number32{when.offset}] == when.value;
    case VerbCondition::above8:
        return verb[Number8{when.offset}] > when.value;
    case VerbCondition::storesImage: {
        const std::uint8_t operation = verb[vb::RemoteOpInit::opType];
        return verb[vb::RemoteOpInit::moverType] == 1 && (operation == 1 || operation == 2);
    }
    }
    // A kind without a case above counts as wanted, so its field is checked rather than passed
    // over.
    return true;
}

std::size_t VerbCheck::longest(const VerbFieldInfo& field) const
{
    static constexpr std::size_t segmentSize = 75;
    if (field.longest == verbLongName) return sess.funcMap.has(canLongNames) ? 512 : 256;
    // The limit depends on the verb itself: 4 segments allow 300 bytes.
    if (field.longest == verbSegments) return verb[vb::LFStoreMgr::segCount] * segmentSize;
    // A limit of 0 in the catalogue means that the field has none of its own.
    return field.longest ? field.longest : longVerbLimit;
}

void VerbCheck::checkFields(const VerbInfo& info)
{
    for (const VerbFieldInfo& field : verbFieldsOf(info)) {
        // Without a checkedAs name a field is not checked; the same name appears in the message.
        if (!field.checkedAs || !isWanted(field.when)) continue;
        const std::size_t length = lengthOf(field.offset);
        // If a pair claims 100 bytes where 60 are left, the block is empty and 0 differs from 100.
        // An empty field with length 0 passes.
        const bool isInside = verb[VerbBlock{field.offset}].size() == length; // a block beyond the verb's end is empty
        expect(isInside && length <= longest(field), field.checkedAs, field.offset);
    }
}

// Checks a filespace record: a note about a filespace, which the oldest clients store like a file.
void VerbCheck::checkFilespaceRecord()
{
    namespace vb = vb::BackIns1;
    const std::span<std::byte> fsId = verb[vb::fsId];
    const std::string_view name = bytesAsText(fsId);
    const std::uint16_t infoLength = lengthOf(vb::objInfo.offset);
    // Another name fails here and skips the rules below, which depend on the name.
    expect(name == "corrname" || name == "fsinfo", "filespace", vb::fsId.offset);
    if (name == "corrname") expect(infoLength == 2, "objInfo", vb::objInfo.offset);
    if (name != "fsinfo") return;
    expect(lengthOf(vb::ll.offset) <= 2, "ll", vb::ll.offset);
    expect(infoLength >= 8, "objInfo", vb::objInfo.offset);
}

static bool isBetween(int value, int low, int high) { return value >= low && value <= high; }

void VerbCheck::checkRules()
{
    static constexpr std::uint8_t filespaceRecord = 4;
    switch (verb.code()) {
    case VB_SignOn1: {
        const int sessType = verb[vb::SignOn1::sessType], idType = verb[vb::SignOn1::clientType];
        expect(isBetween(sessType, 1, 3), "sessType", vb::SignOn1::sessType.offset);
        // Both values are allowed by themselves, but not together.
        const bool registersAdmin = idType == 1 && sessType == 2;
        expect(isBetween(idType, 1, 2) && !registersAdmin, "idType", vb::SignOn1::clientType.offset);
        return;
    }
    case VB_BackActiveQry: {
        const std::size_t size = verb.bytes().size();
        // The whole verb is at fault and not one field, so the offset is 0.
        return expect(size == 9 || size == 16, "verb length for BackActiveQry is not one of supported sizes", 0);
    }
    case VB_BackIns1: {
        const std::uint8_t type = verb[vb::BackIns1::objType];
        if (type == filespaceRecord) return checkFilespaceRecord();
        return expect(isBetween(type, 1, 2), "objType", vb::BackIns1::objType.offset);
    }
    case VB_GroupHandler:
        return expect(isBetween(verb[vb::GroupHandler::action], 1, 6), "action", vb::GroupHandler::action.offset);
    case VB_LoadToc:
        // The list must consist of whole entries of 8 bytes: 24 bytes pass as three, 20 fail, and
        // an empty list passes.
        return expect(lengthOf(vb::LoadToc::objIds.offset) % 8 == 0, "idList", vb::LoadToc::objIds.offset);
    case VB_PNEnd: {
        static constexpr std::uint16_t reserved = 21;
        return expect(lengthOf(reserved) == 0, "reserved2", reserved);
    }
    default:
        return;
    }
}

void VerbCheck::checkSize()
{
    // The size comes from the header, because the view may have been cut to the bytes at hand. The
    // offsets 8 and 0 below are where long and short headers keep it.
    const std::size_t size = verbReadHeader(verb.bytes().data()).size;
    if (verbIsLong(verb.code()))
        expect(size <= longVerbLimit, "extended verb length", 8);
    else
        expect(size <= shortVerbLimit, "verb length", 0);
}

void VerbCheck::checkCode()
{
    if (verbFind(verb.code())) return;
    // The header's form decides which offset to report, because the code cannot: an unacceptable
    // code in a long header reads as 0.
    if (verbReadHeader(verb.bytes().data()).headerSize == longVerbHeader)
        expect(false, "extVerbCode", 4);
    else
        expect(false, "verbCode", 2);
}

bool VerbCheck::run()
{
    // An empty Verb has no header bytes, and checkCode would read them.
    if (verb)
        checkCode();
    else
        expect(false, "verb length", 0); // shorter than a header
    // Past this point the catalogue has the verb, so the pointer on the next line is not null.
    if (!isValid) return false;
    checkFields(*verbFind(verb.code()));
    checkRules();
    // The size is tested only if nothing else has failed, so it adds no message to earlier ones.
    if (isValid) checkSize();
    return isValid;
}

// Writes out a refused verb if one of the four trace classes is on. With `terminateOnError` the
// session has already been aborted when this returns false.
bool smIsValidVerbEx(SmSession& sess, const Verb& verb, bool terminateOnError)
{
    if (VerbCheck(sess, verb, terminateOnError).run()) return true;
    if (isTraced(TraceClass::SESSION) || isTraced(TraceClass::SESSIOND) || isTraced(TraceClass::VERBDUMP) ||
        isTraced(TraceClass::LNFVERB))
        smDumpVerb(verb);
    return false;
}

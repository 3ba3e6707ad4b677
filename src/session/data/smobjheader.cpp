// Describes stored objects to clients. Names and policy that have changed since an object was stored come from the
// inventory.
#include "kernel/convert.h"
#include "output/outmsg.h"
#include "session/verbs/smtrans_private.h"
#include "session/verbs/verbinfo.h"
#include "session/verbs/verbs.h"

// ---- Recognising headers -------------------------------------------------------------------------------------------

std::span<const std::byte> smGetDummyShredVerb()
{
    static constexpr std::byte verb[] = {std::byte{0}, std::byte{4}, std::byte{155}, verbMagic}; // fixed: stored
    return verb;
}

bool smIsShredded(std::span<const std::byte> start)
{
    const std::span<const std::byte> verb = smGetDummyShredVerb();
    // The length is tested first, so a beginning shorter than the mark is simply not shredded and
    // nothing is read past its end.
    return start.size() >= verb.size() && std::equal(verb.begin(), verb.end(), start.begin());
}

static bool isPlausible(std::uint8_t code, std::size_t size)
{
    // Both limits are included: an archive header of 84 bytes is plausible, one of 83 is not.
    const auto between = [size](std::size_t least, std::size_t most) { return size >= least && size <= most; };
    switch (code) {
    case VB_BackInsNorm:
        return between(67, 11564);
    case VB_BackInsNormEnhanced:
        return between(105, 12690);
    case VB_ArchInsNorm:
        return between(84, 11900);
    case VB_MigrInsNorm:
        return between(74, 3861);
    default:
        return false;
    }
}

// The caller must give at least four bytes, as nothing is checked here. The flags build on each
// other: a plausible header is also known, and a known one has the magic byte.
StoredHeader smReadStoredHeader(std::span<const std::byte> start)
{
    StoredHeader header;
    header.code = static_cast<std::uint8_t>(start[2]);
    // The length has its high byte first: bytes 1 and 44 give 300.
    header.size = be16(start.data());
    header.hasMagic = start[3] == verbMagic;
    header.isKnown = header.hasMagic && smIsNormInsertVerb(header.code);
    header.isPlausible = header.isKnown && isPlausible(header.code, header.size);
    return header;
}

// ---- Sending headers -----------------------------------------------------------------------------------------------

static std::uint16_t fixedSize(const Verb& verb) { return verbFind(verb.code())->fixedSize; }

// Copies the fields after the verb header up to `end`; the builder keeps its own header, since
// code and length can differ. This must come before single fields are set, because it would
// overwrite those that lie in this part.
static void takeFixedPart(VerbBuilder& verb, const Verb& stored, std::uint16_t end)
{
    const VerbFixed part{shortVerbHeader, static_cast<std::uint16_t>(end - shortVerbHeader)};
    verb.set(part, stored[part]);
}

static std::string storedName(const Verb& stored, VerbText field, const ObjectNow& now)
{
    std::string name(stored[field]);
    // Only names taken from the stored header need converting here. The texts from the inventory
    // are used as they are.
    if (now.fromEbcdic) cvtEbcdicToAscii(name);
    return name;
}

// Node, platform, domain and filespace stay as they were stored. The groups, the object's name,
// the owner and its information come from the inventory, because they may have changed since.
static void setNames(VerbBuilder& verb, const Verb& stored, const ObjectNow& now)
{
    namespace vb = vb::BackInsNorm; // the enhanced form has these fields in the same places
    verb.set(vb::node, storedName(stored, vb::node, now))
        .set(vb::platform, storedName(stored, vb::platform, now))
        .set(vb::domain, storedName(stored, vb::domain, now))
        .set(vb::copyGroup, now.copyGroup)
        .set(vb::mgmtClass, now.mgmtClass)
        .set(vb::filespace, storedName(stored, vb::filespace, now))
        .set(vb::hl, now.highLevel)
        .set(vb::ll, now.lowLevel)
        .set(vb::owner, now.owner)
        .set(vb::objInfo, textAsBytes(now.objInfo));
}

static bool sendPlainHeader(SmSession& sess, const Verb& stored, const ObjectNow& now)
{
    VerbBuilder verb(VB_BackInsNorm);
    takeFixedPart(verb, stored, vb::BackInsNormEnhanced::hasBase.offset); // both forms begin with this part
    verb.set(vb::BackInsNorm::version, 1);
    // A type of 0 in `now` leaves the stored type, which came with the fixed part.
    if (now.type) verb.set(vb::BackInsNorm::objType, smObjTypeToWire(now.type));
    setNames(verb, stored, now);
    return smSendVerb(sess, verb);
}

static void setBase(VerbBuilder& verb, const ObjectNow& now)
{
    namespace vb = vb::BackInsNormEnhanced;
    enum { directory = 2, partOfFile = 10 };
    // For other types the base fields keep what the fixed part brought. A directory has its base
    // cleared, and a part of a file gets the id of its base object.
    if (now.type != directory && now.type != partOfFile) return;
    const bool hasBase = now.type == partOfFile;
    verb.set(vb::objType, smObjTypeToWire(now.type))
        .set(vb::hasBase, hasBase)
        .set(vb::baseObjId, hasBase ? now.baseObjId : 0);
}

static bool sendEnhancedHeader(SmSession& sess, const Verb& stored, const ObjectNow& now)
{
    namespace vb = vb::BackInsNormEnhanced;
    enum { active = 1, inactive = 2 };
    if (now.state != active && now.state != inactive) {
        outDiagf(HERE, "Session %u: an object is neither active nor inactive (%d).", sess.sessNum, now.state);
        return false;
    }
    const bool wasEnhanced = stored.code() == VB_BackInsNormEnhanced;
    VerbBuilder verb(VB_BackInsNormEnhanced);
    // A plain header shares only the fields before hasBase with the enhanced form, so no more than
    // these may be copied from it.
    takeFixedPart(verb, stored, wasEnhanced ? fixedSize(stored) : vb::hasBase.offset);
    setNames(verb, stored, now);
    if (wasEnhanced) {
        // The key field is read only from version 2 on; a header of version 1 gets an empty key.
        const bool hasKey = stored[vb::version] > 1;
        verb.set(vb::token, stored[vb::token]).set(vb::clientHeader, stored[vb::clientHeader]);
        verb.set(vb::key, hasKey ? stored[vb::key] : std::span<std::byte>());
    }
    setBase(verb, now);
    verb.set(vb::state, now.state).set(vb::bypassToken, now.bypassToken);
    return smSendVerb(sess, verb);
}

static bool sendMigratedHeader(SmSession& sess, const Verb& stored, const ObjectNow& now)
{
    namespace vb = vb::MigrInsNorm;
    VerbBuilder verb(VB_MigrInsNorm);
    // Stored and sent verb have the same form here, so the whole fixed part can be taken over.
    takeFixedPart(verb, stored, fixedSize(stored));
    verb.set(vb::node, storedName(stored, vb::node, now))
        .set(vb::platform, storedName(stored, vb::platform, now))
        .set(vb::domain, storedName(stored, vb::domain, now))
        .set(vb::filespace, storedName(stored, vb::filespace, now))
        .set(vb::extObjId, stored[vb::extObjId])
        .set(vb::mgmtClass, now.mgmtClass)
        .set(vb::objInfo, textAsBytes(now.objInfo))
        .set(vb::alias, now.alias);
    return smSendVerb(sess, verb);
}

// Chooses the form by what was stored and by what the object is now. `noData` tells describeObject
// that the client has its answer and that no data may follow.
bool smSendStoredHeader(SmSession& sess, const Verb& stored, bool& noData)
{
    const SmTransport& transport = smTransportOf(sess);
    const SmRestore& restore = transport.restore;
    const bool isEnhanced = stored.code() == VB_BackInsNormEnhanced;
    noData = false;
    // Without a `describe` function there is nothing newer to put in, so the stored bytes go out
    // unchanged. The same holds for an enhanced header when the object is sent with its header.
    if (!restore.describe || (isEnhanced && transport.object.sendsHeader)) return smSendVerb(sess, stored.bytes());

    ObjectNow now;
    if (!restore.describe(now)) return false;
    if (stored.code() == VB_MigrInsNorm && now.isSpaceManaged) return sendMigratedHeader(sess, stored, now);
    // Archive headers, and headers of objects that are no longer space managed, cannot be
    // translated field by field. The restore sends a backup verb for them instead.
    if (!isEnhanced && stored.code() != VB_BackInsNorm) return restore.sendBackupVerb();
    // The header is a backup one but the object is now space managed: the client gets the migrated
    // verb in place of the data.
    if (now.isSpaceManaged) {
        noData = true;
        return restore.sendMigratedVerb();
    }
    if (sess.funcMap.has(canEnhancedHeaders)) return sendEnhancedHeader(sess, stored, now);
    return sendPlainHeader(sess, stored, now);
}

/*
 * Writes the closing tables of a backup set through one BfSetOutput. For each part it turns the
 * collected entries into a table of its own and keeps in the part where that table begins. Then it
 * writes one table for the whole set: the volumes, a description of each part with both its
 * places, and a closing index. The places must be known before they can be described, so the parts
 * come first. Writing the last table can itself add a volume to the list it contains, so it is
 * repeated until the list no longer grows.
 */
#include "movement/setcontents.h"

#include "output/outmsg.h"
#include "session/verbs/verbs.h"

namespace
{
class VerbTable // a table of verbs; the last verb has the table's size
{
public:
    explicit VerbTable(BfSetOutput& output) : output(output) {}
    // If `place` is given, the output gets it along with the verb. The size is added before the
    // write, so isEmpty() is false from the first call on, even if that write fails.
    SsRc add(VerbBuilder& verb, BfSetPlace* place = nullptr)
    {
        bytes += verb.finish().size();
        return output.write(verb, place);
    }
    bool isEmpty() const { return !bytes; }
    SsRc end() { return output.writeIndex(VB_ObjectSetTOCIndex, bytes); }
    // Ends the table of the whole set. Unlike end(), the size given here also includes 36 bytes
    // for the index: verbs of 500 bytes give 536.
    SsRc endOfSet()
    {
        static constexpr std::size_t indexSize = 36;
        return output.writeIndex(bfSetEnd, bytes + indexSize);
    }

private:
    BfSetOutput& output;
    std::uint64_t bytes = 0;
};
} // namespace

// ---- A node's part -------------------------------------------------------------------------------------------------

static VerbBuilder entryOf(const Verb& object, const BfSetPlace& place, std::uint64_t begin)
{
    namespace O = vb::ObjectInsNorm;
    namespace V = vb::ObjectSetTOC;
    const std::string at = bfPutSetPlace(place);
    VerbBuilder entry(VB_ObjectSetTOC);
    entry.set(V::version, 3)
        .set(V::constant13, 1)
        .set(V::node, object[O::node])
        .set(V::platform, object[O::platform])
        .set(V::domain, object[O::domain])
        .set(V::filespace, object[O::filespace])
        .set(V::fsType, object[O::fsType])
        .set(V::dirDelimiter, object[O::dirDelimiter])
        .set(V::objType, object[O::objType])
        .set(V::hl, object[O::hl])
        .set(V::ll, object[O::ll])
        .set(V::objId, object[O::objId])
        .set(V::sequence, object[O::sequence])
        .set(V::tocOffset, place.bytesBefore - begin)
        .set(V::position, std::as_bytes(std::span(at)));
    return entry;
}

// Writes the table of a node's part, without filespaces and without files of which the set has only the name.
static SsRc writePart(BfSetOutput& output, BackupSetPart& part)
{
    // Counts only this part's verbs, so that its index has the size of this table alone.
    VerbTable table(output);
    TocEntries::Entry entry;
    TocRc failed = part.contents.finish();
    // If finish() fails, the loop is not entered. Otherwise it runs until next() gives a result
    // other than tocOk; tocNotFound is the normal end.
    while (!failed && !(failed = part.contents.next(entry))) {
        const Verb object(entry.verb);
        const bool isGone = object[vb::ObjectInsNorm::state] == static_cast<std::uint8_t>(ImState::inactive);
        if (isGone || entry.place.at.position.empty()) continue;
        VerbBuilder verb = entryOf(object, entry.place, part.begin.bytesBefore);
        // Only the first verb written gets a place to fill in, since isEmpty() is evaluated before
        // add() counts the verb. Entries skipped above do not matter: if the first two are
        // skipped, the third marks the beginning of the table. If all are skipped, `ofContents`
        // keeps no position and describe() leaves it out.
        if (const SsRc rc = table.add(verb, table.isEmpty() ? &part.ofContents : nullptr)) return rc;
    }
    // A failure to read the entries does not stop the set: the entries written so far stay and get
    // their index. Only failures of the output are returned.
    if (failed != tocNotFound) outDiagf(HERE, "Error %d writing toc to object set~", static_cast<int>(failed));
    return table.isEmpty() ? ssOk : table.end();
}

// ---- The whole set -------------------------------------------------------------------------------------------------

static SsRc writeVolumes(VerbTable& table, const std::string& deviceClass, const std::vector<std::string>& volumes)
{
    namespace V = vb::ObjectSetVol;
    static constexpr std::uint32_t fixedSize = 29;
    static constexpr std::size_t longest = 32'768, entrySize = 4;
    // Each round fills one verb, and `next` goes on from there in the following round. Without
    // volumes no verb is written.
    for (std::size_t next = 0; next < volumes.size();) {
        std::string names, places;
        for (; next < volumes.size(); next++) {
            const std::string& name = volumes[next];
            // `at` is the offset of the name in the variable area, which begins with the device
            // class. With a class of 3 characters and names of 6, the names are at 3, 9 and 15.
            const std::size_t at = deviceClass.size() + names.size(), size = at + name.size() + places.size();
            // The first name is taken whatever its length, or the outer loop would never advance.
            // With a class of 3 and names of 6 characters, each volume needs 10 bytes, so 3273
            // fit: 29 + 3 + 32730 = 32762.
            if (!places.empty() && fixedSize + size + entrySize > longest) break;
            names += name;
            // Each entry has two big-endian numbers of 16 bits: the offset of the name, then its
            // length.
            places.resize(places.size() + entrySize);
            putBe16(&places[places.size() - entrySize], static_cast<std::uint16_t>(at));
            putBe16(&places[places.size() - entrySize / 2], static_cast<std::uint16_t>(name.size()));
        }
        VerbBuilder verb(VB_ObjectSetVol);
        verb.set(V::version, 1).set(V::areaOffset, fixedSize).set(V::devClass, deviceClass);
        verb.set(V::volumes, std::as_bytes(std::span(names))); // the names stand between the class and their offsets
        verb.set(V::volumes, std::as_bytes(std::span(places)));
        verb.set(V::volCount, static_cast<std::uint32_t>(places.size() / entrySize));
        if (const SsRc rc = table.add(verb)) return rc;
    }
    return ssOk;
}

// `ofNode` and `part` must belong to the same node, since the ids come from the one and the name
// and places from the other.
static VerbBuilder describe(const ImObjectSet& set, const ImSetOfNode& ofNode, const BackupSetPart& part)
{
    namespace V = vb::ObjectSetMTOC;
    const std::string begin = bfPutSetPlace(part.begin), contents = bfPutSetPlace(part.ofContents);
    const std::uint8_t data = smDataTypeToWire(ofNode.data);
    VerbBuilder verb(VB_ObjectSetMTOC);
    verb.set(V::version, 1)
        .set(V::areaOffset, 77)
        .set(V::node, part.node.name)
        .set(V::platform, part.node.platform)
        .set(V::setName, set.name)
        .set(V::objType, smObjTypeToWire(static_cast<std::uint8_t>(set.type)))
        .set(V::constant30, 1)
        .set(V::formatLevel, setFormatLevel)
        .set(V::description, set.description)
        .set(V::date, set.date)
        .set(V::objId, ofNode.id)
        .set(V::dataType, data)
        .set(V::baseObjId, ofNode.base)
        .set(V::dataType2, data)
        .set(V::homeVolume, part.begin.at.volume)
        .set(V::homePosition, std::as_bytes(std::span(begin)));
    // A part without a table leaves both fields unset.
    if (!part.ofContents.at.position.empty())
        verb.set(V::tocVolume, part.ofContents.at.volume).set(V::tocPosition, std::as_bytes(std::span(contents)));
    return verb;
}

static SsRc writeTable(BfSetOutput& output, const std::string& deviceClass, const ImObjectSet& set,
                       const std::deque<BackupSetPart>& parts)
{
    VerbTable table(output);
    // A copy of the list, because writing these verbs can add a volume to the output's own list
    // while the loop goes through it.
    SsRc rc = writeVolumes(table, deviceClass, std::vector(output.volumes()));
    for (std::size_t i = 0; !rc && i < parts.size(); i++) {
        // Parts and nodes are matched by index alone, so `set.nodes` needs at least as many
        // elements as `parts`, in the same order.
        VerbBuilder verb = describe(set, set.nodes[i], parts[i]);
        rc = table.add(verb);
    }
    if (!rc) rc = table.endOfSet();
    // Settles the output before the caller compares the number of volumes again.
    return rc ? rc : output.settle();
}

// Writes a table for each part, and then the table of all volumes. If this table itself needs a new volume, it is
// written again.
SsRc writeSetContents(BfSetOutput& output, const std::string& deviceClass, const ImObjectSet& set,
                      std::deque<BackupSetPart>& parts)
{
    SsRc rc = ssOk;
    for (BackupSetPart& part : parts)
        if (!rc) rc = writePart(output, part);
    if (!rc) rc = output.settle();
    // With two volumes, `known` becomes 2 and the table is written. If that took a third volume, 2
    // differs from 3 and the table is written again with all three names; if the number is still 3
    // then, the loop ends.
    for (std::size_t known = 0; !rc && known != output.volumes().size();) {
        known = output.volumes().size();
        rc = writeTable(output, deviceClass, set, parts);
    }
    return rc;
}

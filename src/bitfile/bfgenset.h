// Backup sets on their volumes: one stream of verbs. Most verbs have a checksum of the whole stream up to their end.
//
//     BfSetOutput output(volumes, set);
//     if (SsRc rc = output.open()) return rc;
//     output.write(header);                           // the header of each node
//     output.writeObject(storage, entry, id, bytes);  // for each object
//     output.endNode();
//     output.settle();                                // now the places of all verbs are known
//     if (SsRc rc = output.close()) return rc;
//     ... add output.volumes() to the volume history, and commit ...
//     output.keep();
#pragma once

#include "bitfile/bf.h"
#include "session/verbs/verbs.h"
#include "storage/sequential/assdstream.h"

struct BfSetPlace { // the place of a verb
    AsSdPlace at{};
    std::uint32_t crc = 0;         // of the stream before the verb
    std::uint64_t bytesBefore = 0; // length of the stream before the verb; known only while writing
};
std::string bfPutSetPlace(const BfSetPlace& place); // in the form that is stored
BfSetPlace bfTakeSetPlace(std::string_view kept);   // the beginning of the set if `kept` is invalid

inline constexpr std::uint8_t bfSetObjectWhole = 0, bfSetObjectCut = 1, bfSetNoData = 5; // fixed: stored
inline constexpr auto bfSetEnd = static_cast<VerbCode>(0x1A00); // a set's last verb, in the form of ObjectSetTOCIndex

class BfSetOutput
{
public:
    BfSetOutput(AsSdVolumes volumes, std::uint64_t set);

    [[nodiscard]] SsRc open() { return stream.open(); }
    // Writes a single verb. `place` is filled in by settle() or close() at the latest.
    [[nodiscard]] SsRc write(VerbBuilder& verb, BfSetPlace* place = nullptr);
    [[nodiscard]] SsRc writeWithoutData(VerbBuilder& entry, std::uint64_t object, BfSetPlace* place = nullptr);
    // Writes an object and counts its bytes. After bfSinkFailed (see failure()) and bfCancelled, the set cannot be
    // continued. After any other failure the set has the object, marked as incomplete.
    [[nodiscard]] BfRc writeObject(BfSession& from, VerbBuilder& entry, std::uint64_t object, std::uint64_t& bytes,
                                   BfSetPlace* place = nullptr);
    [[nodiscard]] SsRc endNode() { return writeIndex(VB_ObjectSetTOCIndex, 0); }
    [[nodiscard]] SsRc writeIndex(VerbCode code, std::uint64_t length); // ends a table of verbs with this total length
    [[nodiscard]] SsRc settle() { return stream.endBlock(); }
    [[nodiscard]] SsRc close() { return stream.close(); } // also after ssNoSpace: keeps all up to the last settle()

    SsRc failure() const { return failed; }
    const std::vector<std::string>& volumes() const { return stream.volumes(); }
    void keep() { stream.keep(); }

private:
    friend class BfSetFrames;
    SsRc put(std::span<std::byte> verb);
    SsRc endObject(std::uint64_t object, std::uint8_t status);

    AsSdOutput stream;
    std::uint32_t crc = 0;
    std::uint64_t bytes = 0;
    SsRc failed = ssOk;
};

enum class BfSetDamage { none, inObject, ofObjects }; // ofObjects: objects may be missing before the verb that was read

class BfSetInput
{
public:
    BfSetInput(DevClassPointer devClass, std::vector<std::string> volumes, std::uint64_t set);

    // Opens the backup set at the place of a verb. After ssDamaged and ssReadFailed, next() can be called again and
    // continues behind the damage.
    [[nodiscard]] SsRc open(const BfSetPlace& from = {});
    [[nodiscard]] SsRc next(std::vector<std::byte>& verb);
    BfSetPlace place() const { return {stream.place(), crc}; } // of the next verb, unless it lies behind damage
    const BfSetPlace& lastPlace() const { return last; }       // of the verb that was read last
    bool isWithinNode() const { return isInNode; }             // true: a set that ends here is incomplete
    // Skips to the part with this id and reads its header. A part has the objects of one node.
    [[nodiscard]] SsRc find(std::uint64_t part, std::vector<std::byte>& header);
    // Reads the next verb of the part that find() has found. Damaged verbs are skipped, and volumes that cannot be
    // opened; an object with damaged data ends with the status of an incomplete object.
    [[nodiscard]] SsRc nextOfPart(std::vector<std::byte>& verb, BfSetDamage& spot);

private:
    SsRc refuse();
    SsRc findVerb();

    AsSdInput stream;
    const std::vector<std::byte> itsHeader;
    std::uint32_t crc = 0;
    bool isInNode = true;
    bool isLost = false; // the place of the next verb is unknown
    BfSetPlace last{};
    std::string node{};
    std::optional<std::uint64_t> object{};
    std::uint64_t number = 0; // sequence number of the last object
    bool mayLack = false;     // after damage: objects may be missing
};

// The id of the set on the volume. ssDamaged, after a message: the volume belongs to no set.
[[nodiscard]] SsRc bfReadSetId(const DevClassPointer& devClass, const std::string& volume, std::uint64_t& set);

[[nodiscard]] BfRc bfFindShreddingPools(TmTxnDesc* txn, std::vector<std::int32_t>& pools);
[[nodiscard]] BfRc bfIsInPools(TmTxnDesc* txn, std::uint64_t id, const std::vector<std::int32_t>& pools, bool& is);

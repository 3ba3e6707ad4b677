// Backup sets as they lie on their volumes: one stream of the verbs with which a client gets them. Every verb has a
// checksum of all that comes before its end, so that no byte of the stream can change unnoticed.
//
//     BfSetOutput output(volumes, set);
//     if (SsRc rc = output.open()) return rc;
//     output.write(header);                           // a node's, then its filespaces
//     output.writeObject(storage, entry, id, bytes);  // as often as there are some
//     output.endNode();
//     output.settle();                                // now the places of all that are known, and can be written, too
//     if (SsRc rc = output.close()) return rc;
//     ... the volume history names output.volumes(), which has lasted ...
//     output.keep();
#pragma once

#include "bitfile/bf.h"
#include "session/verbs/verbs.h"
#include "storage/sequential/assdstream.h"

struct BfSetPlace { // where a verb begins; whoever knows it need not read what stands before
    AsSdPlace at{};
    std::uint32_t crc = 0;         // of all that
    std::uint64_t bytesBefore = 0; // as many; not kept, only who writes the set knows it
};
std::string bfPutSetPlace(const BfSetPlace& place); // to be kept
BfSetPlace bfTakeSetPlace(std::string_view kept);   // the set's begin when it is none

inline constexpr std::uint8_t bfSetObjectWhole = 0, bfSetObjectCut = 1, bfSetNoData = 5; // fixed: stored
inline constexpr auto bfSetEnd = static_cast<VerbCode>(0x1A00); // in the form of an ObjectSetTOCIndex

class BfSetOutput
{
public:
    BfSetOutput(AsSdVolumes volumes, std::uint64_t set);

    [[nodiscard]] SsRc open() { return stream.open(); }
    // That needs no data. Its place is known when the stream is settled or closed.
    [[nodiscard]] SsRc write(VerbBuilder& verb, BfSetPlace* place = nullptr);
    [[nodiscard]] SsRc writeWithoutData(VerbBuilder& entry, std::uint64_t object,
                                        BfSetPlace* place = nullptr); // a filespace, a directory
    // Counts the object's bytes. bfSinkFailed: see failure(). After any other failure the stream is as sound as before,
    // and says of the object that it is not whole.
    [[nodiscard]] BfRc writeObject(BfSession& from, VerbBuilder& entry, std::uint64_t object, std::uint64_t& bytes,
                                   BfSetPlace* place = nullptr);
    [[nodiscard]] SsRc endNode() { return writeIndex(VB_ObjectSetTOCIndex, 0); }
    [[nodiscard]] SsRc writeIndex(VerbCode code, std::uint64_t length); // behind so many bytes; also bfSetEnd
    [[nodiscard]] SsRc settle() { return stream.endBlock(); }
    [[nodiscard]] SsRc close() { return stream.close(); } // also when what was written since settle() found no room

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

enum class BfSetSpot { none, inObject, ofObjects }; // damaged; the last one: objects are missing in front of the verb

class BfSetInput
{
public:
    BfSetInput(DevClassPointer devClass, std::vector<std::string> volumes, std::uint64_t set);

    // As AsSdInput's; ssDamaged also for a verb that is not as it was written, after a message. The next one can be
    // asked for all the same.
    [[nodiscard]] SsRc open(const BfSetPlace& from = {});
    BfSetPlace place() const { return {stream.place(), crc}; } // of the next verb
    [[nodiscard]] SsRc next(std::vector<std::byte>& verb);
    bool isWithinNode() const { return isInNode; } // where no set can end
    // Passes over what stands before the node's part, whose header it gives.
    [[nodiscard]] SsRc find(std::uint64_t part, std::vector<std::byte>& header);
    // What follows there, but for what is damaged: an object in which that lies ends as one that is not whole.
    [[nodiscard]] SsRc nextOfPart(std::vector<std::byte>& verb, BfSetSpot& spot);

private:
    SsRc refuse();
    SsRc findVerb();

    AsSdInput stream;
    const std::vector<std::byte> itsHeader;
    std::uint32_t crc = 0;
    bool isInNode = true;
    bool isLost = false;                   // nobody knows where the next verb begins
    std::string node{};                    // whose part is read
    std::optional<std::uint64_t> object{}; // of which more is to come
    std::uint64_t number = 0;              // of the last object
    bool mayLack = false;                  // the next one may not be the one behind it
};

// The number of the set that the volume belongs to. ssDamaged: to none, after a message.
[[nodiscard]] SsRc bfReadSetId(const DevClassPointer& devClass, const std::string& volume, std::uint64_t& set);

// Pools whose deleted data is overwritten. Copies elsewhere would outlive that.
[[nodiscard]] BfRc bfFindShreddingPools(tmTxnDesc* txn, std::vector<std::int32_t>& pools);
[[nodiscard]] BfRc bfIsInPools(tmTxnDesc* txn, std::uint64_t id, const std::vector<std::int32_t>& pools, bool& is);

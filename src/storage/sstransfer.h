// Objects go into storage pools and come back. What is read has been tested by its checksums before anybody gets it.
//
//     SsStore store;
//     if (SsRc rc = store.open(txn, pool, group, size)) return rc;  // ssNoSpace and others: try the next pool
//     while (std::size_t count = receive(store.room()))
//         if (SsRc rc = store.take(count)) return rc;               // the transaction can only be aborted
//     SsStored object;
//     if (SsRc rc = store.close(object)) return rc;                 // to be kept with the object
//
//     SsReader reader(txn, group, object);
//     rc = reader.read(0, 0, [&](std::span<const std::byte> data) { return send(data); });
//
// The data is on its disk before the transaction has committed.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "storage/ss.h"
#include "storage/ssframe.h"

struct SsSegment { // a part of an object that lies on one volume
    std::int32_t pool = 0;
    std::uint32_t volume = 0, start = 0, offset = 0;
    std::uint64_t size = 0; // with frame headers, without block headers
    friend bool operator==(const SsSegment&, const SsSegment&) = default;
};
struct SsStored {
    SsFormat format = SsFormat::blocks256K;
    std::vector<SsSegment> segments{};
    std::uint64_t bytes = 0;                  // of data
    std::optional<std::uint64_t> writtenAs{}; // the group that its frames name, when the object has another id by now
};

struct SsCopied { // the same object in another pool
    std::int32_t pool = 0;
    SsRc rc = ssOk; // else why it is not there; the transaction can go on without it
    std::vector<SsSegment> segments{};
};

// Probably nothing more comes: what the transaction has stored begins to be forced to its disks, so that the caller can
// do something else meanwhile.
void ssBeginForce(tmTxnDesc* txn);

// All that closeLater() has closed is on its volumes now.
[[nodiscard]] SsRc ssFinishStores(tmTxnDesc* txn);

struct SsWish {                 // how the pool of an object is chosen
    std::uint64_t together = 0; // bytes that will probably come with it, for all of which there should be room
    bool insists = false;       // no other pool has room: it waits for volumes to which others write, say
    std::uint64_t largest = 0;  // of the files in it, which is all that MAXSIZE is about; 0: it is one itself
};

class SsOutput;
class SsActive;
class SsStore // one object on its way into a pool, and into others together with it
{
public:
    SsStore();
    ~SsStore(); // not closed: the transaction will not commit
    SsStore(const SsStore&) = delete;
    SsStore& operator=(const SsStore&) = delete;

    // A refusal leaves the transaction as it was. The size is what the client announces; 0: it does not know.
    // ssNoSpace; ssVolInUse: not before others have ended. ssWriteFailed: the transaction will not commit.
    [[nodiscard]] SsRc open(tmTxnDesc* txn, std::int32_t pool, const SsGroup& group, std::uint64_t size,
                            const SsWish& wish = {});
    // Into an output that the caller has made, and whose volumes somebody else accounts for.
    void openOn(std::unique_ptr<SsOutput> made, std::int32_t pool, const SsGroup& group);
    // Before the first data: it goes to this copy pool, too. Each pool is written by itself, and the object comes as
    // fast as the slowest one takes it. A refusal leaves the transaction as it was.
    [[nodiscard]] SsRc addCopy(std::int32_t pool, std::uint64_t size, const SsWish& wish = {});
    bool hasLostCopy() const; // one of them has failed since
    std::span<const SsCopied> copies() const { return copied; }
    // More is to come than was announced. ssNoSpace: that does not fit any more, but what has come is well.
    [[nodiscard]] SsRc expect(std::uint64_t size);
    std::span<std::byte> room(); // where the next data belongs; never empty
    [[nodiscard]] SsRc take(std::size_t count);
    [[nodiscard]] SsRc close(SsStored& stored);
    // The same while the last data is still on its way: the segments are told by ssFinishStores(), for which the caller
    // keeps `stored` where it is. What fails until then, fails the transaction.
    [[nodiscard]] SsRc closeLater(SsStored& stored);
    [[nodiscard]] SsRc drop(tmTxnDesc* txn); // gives back what has come; the transaction goes on without it
    // The same after ssNoSpace, when nothing more can be written. False: the transaction will not commit.
    [[nodiscard]] bool undo();

private:
    void begin(std::int32_t pool, const SsGroup& group);
    void beginFrame();
    void endFrame();
    [[nodiscard]] SsRc write();
    [[nodiscard]] SsRc writeEnd();
    void ended();
    void writeCopies(std::size_t size);
    [[nodiscard]] SsRc finish(std::vector<SsSegment>& segments);
    void noteCopy(std::size_t which, SsRc rc);

    tmTxnDesc* txn = nullptr;
    class SsTxn* part = nullptr; // while it is open; null: openOn
    std::string poolName;
    std::unique_ptr<SsOutput> output;
    std::vector<SsCopied> copied;
    struct Copy {
        std::string poolName;
        std::unique_ptr<SsOutput> output; // null: it has failed
    };
    std::vector<Copy> copyOutputs; // as `copied`
    std::unique_ptr<SsActive> active;
    std::byte* buffer = nullptr; // the output's: room for a block header, then one frame
    std::uint32_t used = 0;      // of the frame
    SsFrame frame;
    std::uint64_t bytes = 0;
};

// Gets the data in order. Another answer than 0 ends it: ssSinkFailed.
using SsSink = std::function<int(std::span<const std::byte>)>;

class SsReader // a stored object, read in parts; what lies side by side is read and tested once
{
public:
    // The transaction keeps the volume online, until the reader's end.
    SsReader(tmTxnDesc* txn, const SsGroup& group, SsStored stored);
    // From volumes that somebody else looks after, and has found to be the right ones.
    using MakeInput = std::function<std::unique_ptr<class SsInput>()>;
    SsReader(MakeInput makeInput, const SsGroup& group, SsStored stored);
    ~SsReader();
    [[nodiscard]] SsRc read(std::uint64_t from, std::uint64_t length, const SsSink& sink); // a length of 0: to the end
    std::uint32_t lastVolume() const; // from which it has read; 0: none

private:
    SsRc open();
    SsRc moveTo(std::uint64_t frame);
    SsRc readEnd();

    tmTxnDesc* const txn;
    const SsGroup group;
    const SsStored stored;
    const std::uint32_t frameSize;
    const std::uint64_t whole;
    MakeInput makeInput; // none: not opened yet
    std::unique_ptr<SsActive> active;
    std::unique_ptr<class SsFrameReader> frames; // this ends before
    std::uint64_t frame = 0;                     // of `data`
    std::span<const std::byte> data;
};
std::uint64_t ssStoredToDataSize(const SsStored& stored); // as the segments tell it

// Before an object's rows let go of a segment: no repair takes it for forgotten until the transaction ends.
[[nodiscard]] SsRc ssKeepSegment(tmTxnDesc* txn, const SsSegment& segment);
// Gives the space back when the transaction commits. ssNoSegment.
[[nodiscard]] SsRc ssDealloc(tmTxnDesc* txn, const SsSegment& segment);
// The same for what the transaction itself has stored. It is shredded first where its pool shreds.
[[nodiscard]] SsRc ssGiveBack(tmTxnDesc* txn, std::span<const SsSegment> segments);

// Overwrites them so many times with random bytes; they stay where they are. Only of disks. ssUnavailable: a volume is
// offline; ssWriteFailed. Where errors do not matter only the first one is given, and not for destroyed volumes.
[[nodiscard]] SsRc ssShred(tmTxnDesc* txn, std::span<const SsSegment> segments, std::uint32_t times,
                           bool ignoresErrors);

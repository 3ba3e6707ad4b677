// Stores and retrieves objects in storage pools.
//
//     SsStore store;
//     if (SsRc rc = store.open(txn, pool, group, size)) return rc;  // ssNoSpace and others: try the next pool
//     while (std::size_t count = receive(store.room()))
//         if (SsRc rc = store.take(count)) return rc;               // undo() may help after ssNoSpace
//     SsStored object;
//     if (SsRc rc = store.close(object)) return rc;                 // to be kept with the object
//
//     SsReader reader(txn, group, object);
//     rc = reader.read(0, 0, [&](std::span<const std::byte> data) { return send(data); });
//
// The data is on its volumes before the transaction has committed.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "storage/ss.h"
#include "storage/ssframe.h"

struct SsSegment { // a part of an object, on one volume
    std::int32_t pool = 0;
    std::uint32_t volume = 0, start = 0, offset = 0;
    std::uint64_t size = 0; // including frame headers, without block headers
    friend bool operator==(const SsSegment&, const SsSegment&) = default;
};
struct SsStored {
    SsFormat format = SsFormat::blocks256K;
    std::vector<SsSegment> segments{};
    std::uint64_t bytes = 0;                  // of data
    std::optional<std::uint64_t> writtenAs{}; // the group in the frames, if the object's id has changed since
};

struct SsCopied {
    std::int32_t pool = 0;
    SsRc rc = ssOk; // after an error the copy is missing, but the transaction can continue
    std::vector<SsSegment> segments{};
};

// Starts flushing the transaction's data in the background. Call it when probably no more data follows.
void ssBeginForce(TmTxnDesc* txn);

// Waits until all objects closed with closeLater() are on their volumes.
[[nodiscard]] SsRc ssFinishStores(TmTxnDesc* txn);

struct SsWish {
    std::uint64_t together = 0; // expected size of this and the following objects
    bool insists = false;       // for the last attempt: may wait for volumes in use
    std::uint64_t largest = 0;  // size of the object's largest file, for MAXSIZE; 0: the object is a single file
    bool staysInPool = false;   // the pool has the object already: neither its ACCESS nor its MAXSIZE counts
};

class SsOutput;
class SsActive;
class SsStore // stores one object in a pool, and at the same time in copy pools
{
public:
    SsStore();
    ~SsStore(); // an object neither closed nor dropped keeps the transaction from committing
    SsStore(const SsStore&) = delete;
    SsStore& operator=(const SsStore&) = delete;

    // Begins to store an object. `size`: told by the client; 0: unknown. ssVolInUse: other transactions must end first.
    // ssWriteFailed: the transaction cannot commit. ssNoSpace and the like leave it unchanged.
    [[nodiscard]] SsRc open(TmTxnDesc* txn, std::int32_t pool, const SsGroup& group, std::uint64_t size,
                            const SsWish& wish = {});
    void openOn(std::unique_ptr<SsOutput> made, std::int32_t pool, const SsGroup& group);
    // Also writes the object to a copy pool; call it before the first data. A refusal leaves the transaction unchanged.
    [[nodiscard]] SsRc addCopy(std::int32_t pool, std::uint64_t size, const SsWish& wish = {});
    bool hasLostCopy() const; // writing to a copy pool has failed
    std::span<const SsCopied> copies() const { return copied; }
    // Announces further bytes. ssNoSpace: the data received so far is not affected.
    [[nodiscard]] SsRc expect(std::uint64_t size);
    std::span<std::byte> room(); // space for the next data; never empty
    [[nodiscard]] SsRc take(std::size_t count);
    [[nodiscard]] SsRc close(SsStored& stored);
    // Does the same as close(), but does not wait for the last data. ssFinishStores() fills in the segments, so
    // `stored` must exist until then. Later errors abort the transaction.
    [[nodiscard]] SsRc closeLater(SsStored& stored);
    [[nodiscard]] SsRc drop(TmTxnDesc* txn); // deletes the received data; the transaction continues
    // Does the same as drop(), after ssNoSpace. False: the transaction cannot commit.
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

    TmTxnDesc* txn = nullptr;
    class SsTxn* part = nullptr; // null: opened with openOn
    std::string poolName;
    std::unique_ptr<SsOutput> output;
    std::vector<SsCopied> copied;
    struct Copy {
        std::string poolName;
        std::unique_ptr<SsOutput> output; // null: failed
    };
    std::vector<Copy> copyOutputs; // in the order of `copied`
    std::unique_ptr<SsActive> active;
    std::byte* buffer = nullptr; // of the output: space for a block header, then one frame
    std::uint32_t used = 0;
    SsFrame frame;
    std::uint64_t bytes = 0;
};

// Receives the data in order. An answer other than 0 ends the reading with ssSinkFailed.
using SsSink = std::function<int(std::span<const std::byte>)>;

class SsReader // reads parts of a stored object, fastest in their order
{
public:
    SsReader(TmTxnDesc* txn, const SsGroup& group, SsStored stored);
    // Reads from volumes that the caller manages.
    using MakeInput = std::function<std::unique_ptr<class SsInput>()>;
    SsReader(MakeInput makeInput, const SsGroup& group, SsStored stored);
    ~SsReader();
    [[nodiscard]] SsRc read(std::uint64_t from, std::uint64_t length, const SsSink& sink); // length 0: to the end
    std::uint32_t lastVolume() const;                                                      // 0: none

private:
    SsRc open();
    SsRc moveTo(std::uint64_t frame);
    SsRc readEnd();

    TmTxnDesc* const txn;
    const SsGroup group;
    const SsStored stored;
    const std::uint32_t frameSize;
    const std::uint64_t whole;
    MakeInput makeInput; // null: not opened yet
    std::unique_ptr<SsActive> active;
    std::unique_ptr<class SsFrameReader> frames; // destroyed before `active`
    std::uint64_t frame = 0;                     // the frame in `data`
    std::span<const std::byte> data;
};
std::uint64_t ssStoredToDataSize(const SsStored& stored); // calculated from the segments

// Protects a segment from repairs until the transaction ends. Call it before the rows that name it are deleted.
[[nodiscard]] SsRc ssKeepSegment(TmTxnDesc* txn, const SsSegment& segment);
// Frees the segment's space at the commit. Can fail with ssNoSegment.
[[nodiscard]] SsRc ssDealloc(TmTxnDesc* txn, const SsSegment& segment);
// Frees segments that this transaction has stored. In shredding pools they are overwritten first.
[[nodiscard]] SsRc ssGiveBack(TmTxnDesc* txn, std::span<const SsSegment> segments);

// Overwrites disk segments with random bytes `times` times, without freeing them. ssUnavailable: a volume is offline.
// `ignoresErrors`: destroyed volumes are skipped and write errors ignored. `canLeave`: ssCancelled when tmIsUnwanted().
[[nodiscard]] SsRc ssShred(TmTxnDesc* txn, std::span<const SsSegment> segments, std::uint32_t times, bool ignoresErrors,
                           bool canLeave = false);

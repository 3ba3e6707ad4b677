// Objects go into storage pools and come back. What is read has been tested by its checksums before anybody gets it.
//
//     SsStore store;
//     if (SsRc rc = store.open(txn, pool, group, size)) return rc;  // ssNoSpace and others: try the next pool
//     while (std::size_t count = receive(store.room()))
//         if (SsRc rc = store.take(count)) return rc;               // the transaction can only be aborted
//     SsStored object;
//     if (SsRc rc = store.close(object)) return rc;                 // to be kept with the object
//
//     rc = ssRetrieve(txn, group, object, 0, 0, [&](std::span<const std::byte> data) { return send(data); });
//
// The data is on its disk before the transaction has committed.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "storage/ss.h"
#include "storage/ssframe.h"

struct SsSegment { // a part of an object that lies on one volume
    std::int32_t pool = 0;
    std::uint32_t volume = 0, start = 0, offset = 0;
    std::uint64_t size = 0; // with frame headers, without block headers
};
struct SsStored {
    SsFormat format = SsFormat::blocks256K;
    std::vector<SsSegment> segments{};
    std::uint64_t bytes = 0; // of data
};

class SsOutput;
class SsStore // one object on its way into a pool
{
public:
    SsStore();
    ~SsStore(); // not closed: the transaction will not commit
    SsStore(const SsStore&) = delete;
    SsStore& operator=(const SsStore&) = delete;

    // A refusal leaves the transaction as it was. The size is what the client announces; 0: it does not know.
    [[nodiscard]] SsRc open(tmTxnDesc* txn, std::int32_t pool, const SsGroup& group, std::uint64_t size);
    std::span<std::byte> room(); // where the next data belongs; never empty
    [[nodiscard]] SsRc take(std::size_t count);
    [[nodiscard]] SsRc close(SsStored& stored);

private:
    void beginFrame();
    void endFrame();
    [[nodiscard]] SsRc write();

    class SsTxn* part = nullptr; // while it is open
    std::unique_ptr<SsOutput> output;
    std::unique_ptr<std::byte[]> buffer; // room for a block header, then one frame
    std::uint32_t used = 0;              // of the frame
    SsFrame frame;
    std::uint64_t bytes = 0;
};

// Gives the sink the data from there on, in order; a length of 0: up to the end. Another answer than 0 ends it:
// ssSinkFailed.
using SsSink = std::function<int(std::span<const std::byte>)>;
[[nodiscard]] SsRc ssRetrieve(tmTxnDesc* txn, const SsGroup& group, const SsStored& stored, std::uint64_t from,
                              std::uint64_t length, const SsSink& sink);
std::uint64_t ssStoredToDataSize(const SsStored& stored); // as the segments tell it

// Gives the space back when the transaction commits. ssNoSegment.
[[nodiscard]] SsRc ssDealloc(tmTxnDesc* txn, const SsSegment& segment);

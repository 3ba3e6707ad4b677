// Sessions that store or load tables of contents. They are all in one list.
#pragma once

#include "bitfile/bf.h"
#include "inventory/imtocsets.h"
#include "movement/toc/toc.h"
#include "output/displayname.h"
#include "output/outmsg.h"
#include "platform/mutex.h"

enum class TocType : std::uint8_t { build, load };
enum class TocState : std::uint8_t { writing, loading, loaded, cancelling };

extern PkMutex tocMutex;

struct TocSession {
    // Not changed after the session has begun.
    std::uint32_t handle = 0;
    TocType type = TocType::load;
    TocRequest request{};
    std::vector<std::uint64_t> contents{}; // ids of the tables
    TocSets sets{};                        // the sets of these tables; empty for images
    std::uint64_t totalEntries = 0;

    std::atomic<std::uint64_t> entries{0};
    BfSession storage;

    TocState state GUARDED_BY(tocMutex) = TocState::writing;
    TocRc failure GUARDED_BY(tocMutex) = tocOk;
    unsigned users GUARDED_BY(tocMutex) = 1;
    Date lastUsed GUARDED_BY(tocMutex) = foreverDate; // none: the session is to be removed

    // Filled by the loading thread, and not changed afterwards.
    ImShownTables tables{};
};
using TocSessionPointer = std::shared_ptr<TocSession>;

// Puts the session into the list, and gives it a handle.
void tocEnter(const TocSessionPointer& session);
void tocLeave(const TocSession& session);

// Loads the session's tables. Runs on a thread of its own.
[[nodiscard]] TocRc tocLoad(TocSession& session);

struct TocFailure { // maps another component's result to an answer and a message
    int rc;
    TocRc answer;
    Message<Text, Text> message; // with the node and the filespace
};
struct TocReporter {              // issues messages about a node's filespace
    OutStreamDesc* out = nullptr; // null: the messages only go to the log
    const std::string& nodeName;
    const std::string& filespace;
    template <typename... Inserts> void tell(Message<Text, Text, Inserts...> message, const Inserts&... more) const
    {
        outTextLogf(out, message, nodeName, outDisplayName(filespace), more...);
    }
    // Issues the message for the result, and returns its answer. Results not in the list: `otherwise` and tocInternal.
    TocRc tell(std::span<const TocFailure> failures, int rc, Message<Text, Text> otherwise) const;
    TocRc tellReading(ImRc rc) const; // as tell(), for results of the inventory
};
inline TocReporter tocReporterOf(const TocSession& session)
{
    return {nullptr, session.request.nodeName, session.request.filespace};
}

class TocRecords;
// Reads a stored table. tocDamaged also when some entries are missing.
[[nodiscard]] TocRc tocReadStored(BfSession& storage, std::uint64_t contents, const TocReporter& teller,
                                  TocRecords& records);
[[nodiscard]] TocRc tocLoadImages(TocSession& session);

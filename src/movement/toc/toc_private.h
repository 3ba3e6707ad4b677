// What is being done with tables of contents. All of it is kept in one list, for the displays and for the halt.
#pragma once

#include "bitfile/bf.h"
#include "inventory/imtocsets.h"
#include "movement/toc/toc.h"
#include "output/displayname.h"
#include "output/outmsg.h"
#include "platform/mutex.h"

enum class TocType : std::uint8_t { build, load };
enum class TocState : std::uint8_t { writing, loading, loaded, cancelling };

extern pkMutex tocMutex;

struct TocSession {
    // Fixed.
    std::uint32_t handle = 0;
    TocType type = TocType::load;
    TocRequest request{};
    std::vector<std::uint64_t> contents{}; // the tables, by their ids
    TocSets sets{};                        // unless they are of images
    std::uint64_t totalEntries = 0;

    std::atomic<std::uint64_t> entries{0}; // so far
    BfSession storage{BfWork::client};

    TocState state GUARDED_BY(tocMutex) = TocState::writing;
    TocRc failure GUARDED_BY(tocMutex) = tocOk;
    unsigned users GUARDED_BY(tocMutex) = 1;
    Date lastUsed GUARDED_BY(tocMutex) = foreverDate; // none: it has ended

    // The loading thread's; then nobody changes them.
    ImShownTables tables{};
};
using TocSessionPointer = std::shared_ptr<TocSession>;

// Into the list, with a handle.
void tocEnter(const TocSessionPointer& session);
void tocLeave(const TocSession& session);

// Runs on a thread of its own.
[[nodiscard]] TocRc tocLoad(TocSession& session);

struct TocFailure { // what an answer of another component is here
    int rc;
    TocRc answer;
    Message<Text, Text> message; // with the node and the filespace
};
struct TocTeller {                // to whom, and of what
    outStreamDesc* out = nullptr; // null: everybody
    const std::string& nodeName;
    const std::string& filespace;
    template <typename... Inserts> void tell(Message<Text, Text, Inserts...> message, const Inserts&... more) const
    {
        outTextLogf(out, message, nodeName, outDisplayName(filespace), more...);
    }
    // A failure that does not stand there is an internal error, with the other message.
    TocRc tell(std::span<const TocFailure> failures, int rc, Message<Text, Text> otherwise) const;
    TocRc tellReading(ImRc rc) const; // of the inventory
};
inline TocTeller tocTellerOf(const TocSession& session)
{
    return {nullptr, session.request.nodeName, session.request.filespace};
}

class TocRecords;
// All of it must have come, or nobody may rely on it.
[[nodiscard]] TocRc tocReadStored(BfSession& storage, std::uint64_t contents, const TocTeller& teller,
                                  TocRecords& records);
[[nodiscard]] TocRc tocLoadImages(TocSession& session);

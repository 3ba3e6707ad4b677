// What happens before a session waits for a drive or a volume: in a restore, the client's user decides whether to wait.
#pragma once

#include <optional>

#include "device/pvr.h"
#include "inventory/im.h"
#include "node/nodesession.h"

[[nodiscard]] PvrRc nodeMayWaitForMedia(const Media& what); // see pvrMayWait

// Whether the client wants to be asked again at the next wait.
bool nodeAnswersNextMount(const Verb& reply);

class NodeMediaWait // while it exists, `mayWait` is asked before its thread waits for a drive or a volume
{
public:
    using MayWait = std::function<PvrRc(const Media& what)>;
    explicit NodeMediaWait(MayWait mayWait);
    ~NodeMediaWait();
    NodeMediaWait(const NodeMediaWait&) = delete;
    NodeMediaWait& operator=(const NodeMediaWait&) = delete;

    const MayWait mayWait;
};

struct NodeMediaQuestion { // asks the client whether it waits for an object, once, and before any of its data is sent
    PvrRc ask(const Media& what);
    PvrRc send(const Media& what, const DevClass& devClass);

    NodeSession& session;
    const StoredObject& object;
    const std::uint64_t id;
    std::optional<PvrRc> answer{};
};

// Before a restore waits for a drive or a volume that others have, its client is told which one it is, and its user
// decides whether to wait.
#pragma once

#include <optional>

#include "device/pvr.h"
#include "inventory/im.h"
#include "node/node.h"

[[nodiscard]] PvrRc smMayWaitForMedia(const Media& what); // see pvrMayWait

// What the client has answered. False: it waits for all volumes from now on, and is only told of them.
bool smAnswersNextMount(const Verb& reply);

class NodeMediaQuestion // may be asked while this lives: no data of the object has been sent yet
{
public:
    NodeMediaQuestion(NodeSession& node, const StoredObject& object, std::uint64_t id);
    ~NodeMediaQuestion();
    NodeMediaQuestion(const NodeMediaQuestion&) = delete;
    NodeMediaQuestion& operator=(const NodeMediaQuestion&) = delete;
    [[nodiscard]] PvrRc ask(const Media& what); // once for each object

private:
    PvrRc send(const Media& what, const DevClass& devClass);

    NodeSession& node;
    const StoredObject& object;
    const std::uint64_t id;
    std::optional<PvrRc> answer{};
};

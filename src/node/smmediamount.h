// Before a restore waits for a drive or a volume, the client's user decides whether to wait.
#pragma once

#include <optional>

#include "device/pvr.h"
#include "inventory/im.h"
#include "node/node.h"

[[nodiscard]] PvrRc smMayWaitForMedia(const Media& what); // see pvrMayWait

// Whether the client wants to be asked again at the next wait.
bool smAnswersNextMount(const Verb& reply);

class NodeMediaQuestion // asks the client before the thread waits; to be destroyed before the object's data is sent
{
public:
    NodeMediaQuestion(NodeSession& node, const StoredObject& object, std::uint64_t id);
    ~NodeMediaQuestion();
    NodeMediaQuestion(const NodeMediaQuestion&) = delete;
    NodeMediaQuestion& operator=(const NodeMediaQuestion&) = delete;
    [[nodiscard]] PvrRc ask(const Media& what); // asks once for each object

private:
    PvrRc send(const Media& what, const DevClass& devClass);

    NodeSession& node;
    const StoredObject& object;
    const std::uint64_t id;
    std::optional<PvrRc> answer{};
};

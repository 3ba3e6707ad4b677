// Retrieving through a storage agent: the agent reads an object's data from a volume that it reaches, and sends the
// data to the client.
#pragma once

#include <optional>

#include "bitfile/bf.h"

struct NodeSession;
struct SmSession;

struct AgentSend {
    bool isPartial = false;
    std::uint16_t headerSize = 0; // size of the header with which the stored data begins
    bool sendsHeader = false;
    std::uint32_t confirmAt = 0; // see ObjectSend
    bool isOnlyWay = false;      // this server must not send the data
};
// Has the agent send an object's data, and adds the arrived bytes to `sent`. No value: this server must send the rest.
std::optional<BfRc> nodeSendByAgent(NodeSession& session, const AgentSend& how, const BfPlace& place,
                                    std::uint64_t& sent);
// Has the agent close the volume that it has read last: others may need the drive. -1: the session is over.
[[nodiscard]] int nodeEndSendByAgent(SmSession& sess);

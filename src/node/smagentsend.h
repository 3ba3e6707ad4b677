// Retrieving through a storage agent: from volumes that the agent reaches, it sends the data to the client itself, in
// its place between this server's verbs.
#pragma once

#include <optional>

#include "bitfile/bf.h"

struct SESSDESC;

struct AgentSend {
    bool isPartial = false;
    std::uint16_t headerSize = 0; // of the stored header, with which the data begins
    bool sendsHeader = false;     // the client gets it, too
    std::uint32_t confirmAt = 0;  // see ObjectSend
    bool isOnlyWay = false;       // this server must not send it, however small it is
};
// Adds the bytes that the client got to `sent`. None: this server has to send the data.
std::optional<BfRc> smSendByAgent(SESSDESC& sess, const AgentSend& how, const BfPlace& place, std::uint64_t& sent);

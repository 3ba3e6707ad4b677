// What a storage agent and its server tell each other about volumes and data that the agent reads or writes itself. The
// verb LFStoreMgr carries it in records. A bitfile is the stored data of one object, or of several small objects.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "session/verbs/verb.h"

enum class AgentMedia : std::uint16_t { // LFStoreMgr's actions; fixed: sent
    mounted = 1,
    needVolume = 2,
    useVolume = 3,
    endOfData = 4,
    mountNoted = 5,
    volumeFull = 7,
    sendData = 12, // the agent sends the client a bitfile's data
};
VerbBuilder agentMediaVerb(AgentMedia action, int rc = 0);

struct AgentVolume {
    std::uint32_t id = 0;
    std::string name{};
    std::uint32_t pool = 0;
    std::string poolName{};
    std::uint32_t classId = 0;
    std::string className{};
    std::string position{}; // of the next block, at most 48 bytes; empty: the beginning
    std::uint32_t nextSegment = 1;
    bool isEmpty = false;
    std::uint64_t capacity = 0;
    bool isNewScratch = false; // any scratch volume will do
    std::string attributes{};  // as in the volume's row, with the key of the volume's data
};
void agentPutVolume(VerbBuilder& verb, const AgentVolume& volume);
[[nodiscard]] bool agentReadVolume(const Verb& verb, AgentVolume& volume); // false: no volume, or an invalid one

struct AgentSegment { // a part of a bitfile on one volume
    std::uint32_t volume = 0, start = 0, offset = 0;
    std::uint64_t size = 0; // with frame headers, without block headers
    std::string position{}; // of the segment's first block
};
inline constexpr std::size_t agentMostSegments = 1800; // of a bitfile: a verb has room for few more
void agentPutSegments(VerbBuilder& verb, const std::vector<AgentSegment>& segments);
[[nodiscard]] bool agentReadSegments(const Verb& verb, std::vector<AgentSegment>& segments);

struct AgentAmounts { // numbers whose meaning depends on the action
    std::uint8_t kind = 0;
    std::uint64_t first = 0, second = 0; // after an object was stored: bytes of the bitfile so far, and of the object
    std::uint32_t count = 0, format = 0; // `count` after an object was stored: objects of the bitfile so far
};
void agentPutAmounts(VerbBuilder& verb, const AgentAmounts& amounts);
[[nodiscard]] bool agentReadAmounts(const Verb& verb, AgentAmounts& amounts);

// Questions of a storage agent to its server about settings, nodes and administrators. The records in the answers have
// a fixed part, which holds the offset and the length of each text, and behind it the texts.
#pragma once

#include <string>
#include <vector>

#include "session/verbs/verb.h"

enum class AgentQuestion : std::uint16_t { // fixed: sent
    settings = 1,
    openNode = 3,
    closeNode = 5,
    nodeSignOn = 6,
    openAdmin = 7,
    closeAdmin = 9,
    adminSignOn = 10,
    authority = 11, // of an administrator over a node
    conversionState = 13,
    sessionCancelled = 29,
};
inline constexpr std::uint16_t answerTo(AgentQuestion question) // the number of its answer
{
    const bool hasRecord = question == AgentQuestion::settings || question == AgentQuestion::openNode ||
                           question == AgentQuestion::openAdmin || question == AgentQuestion::authority ||
                           question == AgentQuestion::conversionState;
    return static_cast<std::uint16_t>(static_cast<std::uint16_t>(question) + hasRecord);
}

// What a verb LFConfigMgr holds: the agent's question, or a part of the answer.
enum class ConfigPart : std::uint16_t { question = 1, devClass = 2, pool = 3, library = 4, end = 5 }; // fixed: sent

// The field of an answer's verb that holds the record.
inline constexpr VerbBlock agentRecord{93};

namespace AgentSettings
{
inline constexpr std::size_t authentication = 0, accounting = 2, subfile = 4; // flags of two bytes
inline constexpr std::size_t serverName = 6, webAuthTimeoutMinutes = 10, fixedSize = 34;
} // namespace AgentSettings

namespace AgentNode
{
inline constexpr std::size_t password = 0, platform = 10, domain = 14; // texts
inline constexpr std::size_t compression = 4, mayDeleteArchives = 5, mayDeleteBackups = 6, passwordExpired = 7,
                             sessionsByServerOnly = 8, keepsMountPoint = 9, autoFsRename = 28, validateProtocol = 29,
                             hasSubfiles = 32, writePath = 51, readPath = 52, lastSessionCancelled = 53;
inline constexpr std::size_t aggregates = 18, txnGroupMax = 30, maxMountPoints = 33; // two bytes
inline constexpr std::size_t type = 35, id = 47;                                     // four bytes
inline constexpr std::size_t fixedSize = 54;
} // namespace AgentNode

namespace AgentAdmin
{
inline constexpr std::size_t password = 0, managedBy = 5; // texts
inline constexpr std::size_t passwordExpired = 4, fixedSize = 13;
} // namespace AgentAdmin

namespace AgentLibrary
{
inline constexpr std::size_t name = 1, flags = 5, type = 9, manager = 33, fixedSize = 49;
} // namespace AgentLibrary

namespace AgentClass
{
inline constexpr std::uint8_t version = 2; // in the first byte
inline constexpr std::uint32_t hasEstimatedCapacity = 0x40;
inline constexpr std::size_t id = 1, name = 5, fields = 9, type = 13, mountLimit = 17, mountWait = 21,
                             mountRetention = 25, format = 37, greatestCapacity = 41, estimatedCapacity = 49,
                             isShared = 61, prefix = 65, library = 69, directories = 73, fixedSize = 81, isWorm = 82,
                             scaleCapacity = 86, encryption = 94, allSize = 106;
} // namespace AgentClass

inline void agentPutText(std::vector<std::byte>& record, std::size_t field, std::size_t fixedSize,
                         std::string_view text)
{
    putBe16(&record[field], static_cast<std::uint16_t>(record.size() - fixedSize));
    putBe16(&record[field + 2], static_cast<std::uint16_t>(text.size()));
    const auto bytes = std::as_bytes(std::span(text));
    record.insert(record.end(), bytes.begin(), bytes.end());
}

inline std::string agentText(std::span<const std::byte> record, std::size_t field, std::size_t fixedSize)
{
    const std::size_t begin = fixedSize + be16(&record[field]), size = be16(&record[field + 2]);
    if (begin + size > record.size()) return {};
    return {reinterpret_cast<const char*>(&record[0] + begin), size};
}

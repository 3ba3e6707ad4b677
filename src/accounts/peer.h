// Attributes of clients, storage agents and servers, which they state when they sign on.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// Bits of a peer's function map; fixed: sent. A bit with several names stands for all of them.
enum Capability : std::uint8_t {
    // Clients.
    takesLongAnswers = 1, // takes VB_ArchQryRespEnhanced1 and VB_BackQryRespEnhanced1
    canConverted = 3,
    canDecline = 4,
    canPlainCompression = 5,
    wantsUnicode = 6,
    canExtendedData = 7,
    canEnhancedSignOn = 8,
    takesWholeOrder = 9, // gets the position of an object's data as three numbers, not as one
    canUserId = 10,      // can sign on as a node with an administrator's name and password
    canSkipMissingObjects = 10,
    canSubfileOffers = 12,
    canSubfiles = 13,
    canObjectSets = 13,
    canEnhancedHeaders = 13,
    takesPieces = 13, // takes a policy set in several pieces
    canLanguages = 14,
    knowsProgress = 15, // takes reports on the progress of restores that the server leads
    canNas = 16,
    canCrc = 17,
    canLongNames = 18,
    knowsDataPaths = 19, // knows that a node may be forbidden to send its data through the server
    canRetentionAnswer = 20,
    takesParts = 20, // can recall a part of a migrated file
    canRetention = 21,
    knowsEvents = 22, // knows that the retention of an archive can begin with an event
    wantsXml = 23,
    canClientPortAnswer = 24,
    canDaySets = 24,
    knowsKeys = 24,
    canAes = 25,
    takesNewSets = 26, // with takesNewerSets: takes the current messages for backup sets
    sendsSeveralSetRequests = 28,
    isTrustedAdmin = 28,
    takesNewerSets = 29,
    takesKeys = 30, // takes encryption keys in restores that the server leads
    takesLongRestores = 30,
    knowsTokenBypass = 30,
    canRenewPassword = 30, // replaces an expired password during the sign-on, if only the server calls it
    takesLongPaths = 31,

    // Servers.
    isDatabaseServer = 16, // serves storage agents
    hasRetention = 31,
    canServerAes = 34,
    hasSharedObjects = 127,
};

class FunctionMap
{
public:
    static constexpr std::size_t size = 16;
    bool has(Capability bit) const { return (map[bit / 8] & mask(bit)) != std::byte{0}; }
    void set(Capability bit, bool on = true)
    {
        map[bit / 8] = on ? map[bit / 8] | mask(bit) : map[bit / 8] & ~mask(bit);
    }
    std::span<const std::byte> bytes() const { return map; }
    void assign(std::span<const std::byte> bytes)
    {
        map = {};
        std::copy_n(bytes.begin(), std::min(bytes.size(), size), map.begin());
    }

private:
    static constexpr std::byte mask(int bit) { return std::byte{0x80} >> (bit % 8); }
    std::array<std::byte, size> map{};
};

struct ClientLevel {
    std::uint16_t version = 0, release = 0, level = 0, sublevel = 0;
    friend auto operator<=>(const ClientLevel&, const ClientLevel&) = default;
};

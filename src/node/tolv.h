// For verbs of the former protocol level: short filespace numbers, texts in EBCDIC, and other bytes for wildcards.
#pragma once

#include <array>
#include <cstddef>
#include <span>
#include <string>
#include <string_view>

#include "node/nodesession.h"
#include "session/signon/smkind.h"

inline bool isTolv(const NodeSession& session) { return session.signOn.protocolLevel == tolvLevel; }

std::uint32_t tolvGetShortId(std::span<const std::byte> id); // 0: none
std::array<std::byte, 2> tolvPutShortId(std::uint32_t id);   // up to tolvHighestFs
inline constexpr std::uint32_t tolvHighestFs = 0xFFFF, tolvAllFs = 250;
inline constexpr std::uint32_t tolvCopyGroup = 1; // the copy group of all objects

std::string tolvWildcardsIn(std::string_view pattern); // encodes wildcards as encodePattern does
std::string tolvWildcardsOut(std::string_view pattern);
std::string tolvTextIn(std::string_view text); // also for patterns
std::string tolvTextOut(std::string_view text);

// A handler that serves only clients of the former protocol level.
template <NodeHandler handler> int tolvOnly(NodeSession& session, const Verb& verb)
{
    return isTolv(session) ? handler(session, verb) : nodeRefuse(session, verb);
}

// Protects archives against deletion.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "inventory/im.h"

// Whether an object of any kind may be deleted: imOk or imRetained.
[[nodiscard]] ImRc imCheckRetention(TmTxnDesc* txn, std::uint64_t id);
// The same for callers that know it as an archive. imNoRetention: the policy has no copy group for it.
[[nodiscard]] ImRc checkArchiveRetention(TmTxnDesc* txn, const StoredObject& archive);

// The client that makes a request; empty fields match all.
struct ImOwner {
    std::uint32_t node = 0;
    std::string_view name{};
};
bool imIsRetInitRepairNeeded(); // some archives may lack the date on which their retention began
// Begins the retention of an archive; has no effect if it has begun already.
[[nodiscard]] ImRc imInitArchiveRetention(TmTxnDesc* txn, std::uint64_t id, const ImOwner& owner,
                                          const Date& since = localDate());
// Puts an archive on hold or releases it. imIsSet: object sets cannot be put on hold.
[[nodiscard]] ImRc imSetArchiveHold(TmTxnDesc* txn, std::uint64_t id, bool isHeld, const ImOwner& owner);

// Whether the node has archives, not counting object sets. No archive can be stored until the transaction ends.
[[nodiscard]] ImRc imHasArchives(TmTxnDesc* txn, std::uint32_t node, bool& has);

// The longest remaining retention of these archives in days.
[[nodiscard]] ImRc imGetRemainingArchiveRetention(TmTxnDesc* txn, std::span<const std::uint64_t> ids,
                                                  std::uint16_t& days);

// What keeps an archive from being deleted: a hold, and while the server protects archives, the days for which its copy
// group keeps it. These can begin with an event that its client tells.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "inventory/im.h"

// imOk: it may be deleted; imRetained. imNoRetention: policy no longer tells how long it is to be kept.
[[nodiscard]] ImRc CheckArchiveRetention(tmTxnDesc* txn, const StoredObject& archive);
[[nodiscard]] ImRc imCheckRetention(tmTxnDesc* txn, std::uint64_t id); // of any object; imNotFound

// Who asks for these; a part that is not given fits all.
struct ImOwner {
    std::uint32_t node = 0;
    std::string_view name{};
};
bool imIsRetInitRepairNeeded(); // some archives may not know when theirs has begun
// Begins the retention of an archive; a second time changes nothing. imNotFound, imWrongOwner, ...
[[nodiscard]] ImRc imInitArchiveRetention(tmTxnDesc* txn, std::uint64_t id, const ImOwner& owner);
// imHeldAlready; imIsSet: object sets cannot be held.
[[nodiscard]] ImRc imSetArchiveHold(tmTxnDesc* txn, std::uint64_t id, bool isHeld, const ImOwner& owner);

// Whether the node has archives, not counting object sets. It gets none until the transaction ends.
[[nodiscard]] ImRc imHasArchives(tmTxnDesc* txn, std::uint32_t node, bool& has);

// The most days for which one of these archives is to be kept from today on; for devices that keep files themselves.
[[nodiscard]] ImRc imGetRemainingArchiveRetention(tmTxnDesc* txn, std::span<const std::uint64_t> ids,
                                                  std::uint16_t& days);

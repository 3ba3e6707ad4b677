// Volumes under retention: a pool with RECLAMATIONTYPE=SNAPLOCK keeps each volume to a date, from when it is full on
// without a change, whatever is still wanted on it. In a period before that date it can be reclaimed. What is worth
// more than that gets a later date, so that no archive lies on a volume that may go.
#pragma once

#include "storage/ss.h"

class outStreamDesc;

// Of volumes whose period has come, those on which less than so many percent can be reclaimed get a later one.
[[nodiscard]] SsRc asExtendWormVols(std::int32_t pool, std::uint32_t threshold);
// Those that are empty and whose time is over; the stream is told of each.
[[nodiscard]] SsRc asDeleteEmptyWormVols(const StoragePool& pool, outStreamDesc* out, std::uint32_t& deleted);

struct AuditControl;
[[nodiscard]] int asAuditRetention(AuditControl& control); // of the database; 0, or why it could not go on
// Whether the file of a volume is kept to the date that the server knows; the later one of the two is right.
[[nodiscard]] SsRc asAuditVolRetention(const std::string& command, std::uint32_t volume, bool fixes);

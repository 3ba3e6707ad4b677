// Volumes under retention, in pools with RECLAMATIONTYPE=SNAPLOCK. Once full, a volume cannot be changed or deleted
// until a certain date.
#pragma once

#include "storage/ss.h"

class OutStreamDesc;

// Extends the retention of volumes whose reclamation period has begun, unless `threshold` percent can be reclaimed.
[[nodiscard]] SsRc asExtendWormVols(std::int32_t pool, std::uint32_t threshold);
// Deletes empty volumes whose retention has ended.
[[nodiscard]] SsRc asDeleteEmptyWormVols(const StoragePool& pool, OutStreamDesc* out, std::uint32_t& deleted);

struct AuditControl;
[[nodiscard]] int asAuditRetention(AuditControl& control); // 0, or why it stopped
// Compares the retention date of a volume's file with that in the database. With `fixes`, both get the later one.
[[nodiscard]] SsRc asAuditVolRetention(const std::string& command, std::uint32_t volume, bool fixes);

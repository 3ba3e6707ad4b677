// Volumes under retention: those of pools with RECLAMATIONTYPE=SNAPLOCK. Once full, a volume cannot be changed or
// deleted until a certain date. It is reclaimed in a period before that date; a volume with too much valid data gets a
// later date instead, so that no archive is on a volume that may be deleted.
#pragma once

#include "storage/ss.h"

class outStreamDesc;

// Extends the retention of volumes whose reclamation period has begun, unless `threshold` percent can be reclaimed.
[[nodiscard]] SsRc asExtendWormVols(std::int32_t pool, std::uint32_t threshold);
// Deletes empty volumes whose retention has ended. The stream gets their names, and those of volumes with data left.
[[nodiscard]] SsRc asDeleteEmptyWormVols(const StoragePool& pool, outStreamDesc* out, std::uint32_t& deleted);

struct AuditControl;
[[nodiscard]] int asAuditRetention(AuditControl& control); // checks the dates in the database; 0, or why it stopped
// Compares the retention date of a volume's file with that in the database. With `fixes`, both get the later one.
[[nodiscard]] SsRc asAuditVolRetention(const std::string& command, std::uint32_t volume, bool fixes);

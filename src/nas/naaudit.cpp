// Finds paths without an existing source or destination, and invalid data movers.
#include "nas/naaudit.h"

#include "db/audittables.h"
#include "device/mms/mmstables.h"
#include "messages/nas.h"
#include "nas/nacatalogue.h"

static bool isWhole(const DataMover& mover)
{
    // Of the formats, 1, 3, 4 and 5 pass; native and nonblock do not belong to a data mover.
    static constexpr std::uint32_t mostPort = 65535;
    static constexpr std::size_t longestName = 64, longestAddress = 1024;
    const bool hasFormat = mover.format == MoverFormat::netappDump ||
                           (mover.format >= MoverFormat::quenbyDump && mover.format <= MoverFormat::ndmpDump);
    return hasFormat && mover.name.size() <= longestName && mover.highAddress.size() <= longestAddress &&
           mover.user.size() <= longestName && mover.port <= mostPort;
}

// A wrong type is reported alone, without a look at the other fields. The row is removed only if
// found() returns true.
static void auditMover(AuditControl& control, AuditTables& tables, const DataMover& mover)
{
    static constexpr std::uint32_t nas = 1;
    const bool isBad = mover.type != nas
                           ? control.found(NA_AUDIT_INV_DM_TYPE, NA_AUDIT_INV_DM_TYPE_FIX, mover.name)
                           : !isWhole(mover) && control.found(NA_AUDIT_INV_DM_ROW, NA_AUDIT_INV_DM_ROW_FIX, mover.name);
    if (isBad) tables.remove(dataMovers, mover);
}

// Data movers are looked up in the database, servers in the directory in memory. This server needs
// no entry there. A source type other than these two counts as a missing source.
static bool hasSource(AuditTables& tables, const NaPath& path)
{
    if (path.sourceType == PathSource::dataMover) {
        DataMover mover{path.source};
        return tables.find(dataMovers, mover);
    }
    return path.sourceType == PathSource::server && (path.isOfThisServer() || serverDirectory.find(path.source));
}

static bool hasDestination(AuditTables& tables, const NaPath& path)
{
    const PathTo to = path.to();
    Library library{to.library};
    Drive drive{to.library, to.drive};
    switch (path.destinationType) {
    case PathDestination::drive:
        return tables.find(drives, drive);
    case PathDestination::library:
        return tables.find(libraries, library);
    }
    // Reached when the stored number is none of the known destination types; the path then counts
    // as one without a destination.
    return false;
}

static void auditPath(AuditControl& control, AuditTables& tables, const NaPath& path)
{
    const bool hasItsSource = hasSource(tables, path);
    // A failed read also looks like a missing row, so each lookup is followed by a check for
    // failure; otherwise an intact path could be reported. The destination is looked up only if
    // the source exists, so a path that lacks both gets one message, about its source.
    if (tables.hasFailed() || (hasItsSource && hasDestination(tables, path)) || tables.hasFailed()) return;
    const bool isBad = hasItsSource
                           ? control.found(NA_AUDIT_INV_DEST, NA_AUDIT_INV_DEST_FIX, path.source, path.destination)
                           : control.found(NA_AUDIT_INV_SOURCE, NA_AUDIT_INV_SOURCE_FIX, path.source, path.destination);
    if (isBad) tables.remove(naPaths, path);
}

int naAudit(AuditControl& control)
{
    AuditTables tables;
    control.tell(NA_AUDIT_BEGIN);
    tables.each(dataMovers, [&](const DataMover& mover) { auditMover(control, tables, mover); });
    tables.each(naPaths, [&](const NaPath& path) { auditPath(control, tables, path); });
    return tables.end();
}

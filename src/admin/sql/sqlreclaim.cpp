// The list of AUDIT RECLAIM as an SQL table.
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "inventory/imids.h"
#include "output/displayname.h"

static bool isStillThere(const DamagedReclamation& suspect)
{
    const TmTxn txn(HERE);
    StoredObject object;
    return imGetObject(txn, suspect.id, object) != imNotFound;
}

static const char* kindOf(const DamagedReclamation& suspect, SqlMore& more)
{
    BackupObject backup;
    switch (suspect.copy) {
    case ImCopy::backup:
        if (imGetBackupRow(more.txn, suspect.id, backup) != imOk) return "*ERROR*";
        return backup.state == ImState::active ? "Backup(Active)" : "Backup(Inactive)";
    case ImCopy::archive:
        return "Archive";
    case ImCopy::spaceManaged:
        return "Space Managed";
    default:
        return "";
    }
}

static SqlOrdinal typeOf(const DamagedReclamation& suspect)
{
    static constexpr std::pair<ImObject, int> types[] = {{ImObject::directory, 0},     {ImObject::file, 1},
                                                         {ImObject::image, 2},         {ImObject::imageBaseExtents, 6},
                                                         {ImObject::imageBaseData, 7}, {ImObject::imageDeltaExtents, 8},
                                                         {ImObject::imageDeltaData, 9}};
    static constexpr int unknown = 10;
    for (const auto& [type, ordinal] : types)
        if (type == suspect.type) return {ordinal};
    return {unknown};
}

int sqlDeclareReclaim(SqlDb& db)
{
    using S = const DamagedReclamation&;
    static const SqlRecords<DamagedReclamation> suspects{
        "RECLAIM_ANALYSIS",
        damagedReclamations,
        {{"CATEGORY", [](S suspect) { return suspect.isPossible ? "POSSIBLE" : "DEFINITE"; }},
         {"NODE_NAME", &DamagedReclamation::node},
         {"FILESPACE_NAME", [](S suspect) { return outDisplayName(suspect.fs); }},
         {"ENTRYTYPE", kindOf},
         {"HL_NAME", [](S suspect) { return outDisplayName(suspect.high); }},
         {"LL_NAME", [](S suspect) { return outDisplayName(suspect.low); }},
         {"OBJTYPE", typeOf},
         {"ID", [](S suspect) { return smFormatId(suspect.id); }},
         {"AUDIT_STATE", [](S suspect) { return suspect.isMarked ? "Marked Damaged" : "Identified"; }}},
        isStillThere};
    return sqlDeclareAll(db, suspects);
}

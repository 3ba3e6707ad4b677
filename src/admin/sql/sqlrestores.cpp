// Restores as an SQL table.
#include "admin/inventory/restorelist.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"

static std::vector<AdmRestore> list()
{
    std::vector<AdmRestore> restores;
    static_cast<void>(admReadRestores(restores)); // after an error, the list is incomplete
    return restores;
}

int sqlDeclareRestores(SqlDb& db)
{
    using R = const AdmRestore&;
    static const SqlRecords<AdmRestore> restores{"RESTORES",
                                                 list,
                                                 {{"SESSION", [](R restore) { return restore.row.number; }},
                                                  {"RESTORE_STATE", &AdmRestore::state},
                                                  {"RESTORE_MINUTES", &AdmRestore::minutes},
                                                  {"NODE_NAME", &AdmRestore::nodeName},
                                                  {"FILESPACE_NAME", &AdmRestore::fsName},
                                                  {"FILESPEC", &AdmRestore::fileSpec},
                                                  {"FILESPACE_ID", [](R restore) { return restore.row.fs; }}}};
    return sqlDeclareAll(db, restores);
}

// Filespaces and virtual filespaces as SQL tables.
#include "admin/fsnames.h"
#include "admin/sql/sqlnoderows.h"
#include "admin/sqltables.h"
#include "kernel/convert.h"

int sqlDeclareFilespaces(SqlDb& db)
{
    using FsRow = SqlNodeRow<Filespace>;
    using F = const FsRow&;
    static constexpr double megabyte = 1 << 20;
    static const SqlRecords<FsRow> spaces{
        "FILESPACES",
        [](TmTxnDesc* txn) { return std::make_unique<SqlNodeRowReader<Filespace>>(txn, filespaces); },
        {{"NODE_NAME", &FsRow::nodeName},
         {"FILESPACE_NAME", [](F fs) { return fs.place.first; }},
         {"FILESPACE_ID", &Filespace::id},
         {"FILESPACE_TYPE", &Filespace::type},
         {"CAPACITY", [](F fs) { return sqlRounded(static_cast<double>(fs.capacity) / megabyte, 1); }},
         {"PCT_UTIL", [](F fs) { return sqlRounded(admFsPercentUsed(fs), 1); }},
         {"BACKUP_START", &Filespace::backupStart},
         {"BACKUP_END", &Filespace::backupEnd},
         {"DELETE_OCCURRED", &Filespace::deletionDate},
         {"UNICODE_FILESPACE", &Filespace::isUnicode},
         {"FILESPACE_HEXNAME", admFsHexName}}};
    using VfsRow = SqlNodeRow<VirtualFilespace>;
    using V = const VfsRow&;
    static constexpr auto isHexadecimal = [](V vfs) { return vfs.pathType == ImPath::hexadecimal; };
    static const SqlRecords<VfsRow> mappings{
        "VFSMAPPINGS",
        [](TmTxnDesc* txn) { return std::make_unique<SqlNodeRowReader<VirtualFilespace>>(txn, virtualFilespaces); },
        {{"NODE_NAME", &VfsRow::nodeName},
         {"VIRTUAL_FS_NAME", &VirtualFilespace::name},
         {"FILESPACE_NAME", &VirtualFilespace::fsName},
         {"PATH", [](V vfs) { return isHexadecimal(vfs) ? strToHex(vfs.path) : vfs.path; }},
         {"HEXADECIMAL", isHexadecimal}}};
    return sqlDeclareAll(db, spaces, mappings);
}

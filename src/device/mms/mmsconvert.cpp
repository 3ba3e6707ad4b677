// Converts the databases of older servers, which had no paths. The rows of libraries and drives held their devices.
#include "device/mms/mms_private.h"
#include "messages/admin.h"
#include "messages/output.h"
#include "output/outmsg.h"

// Turns the device names in old rows into paths, all in one transaction. convert first sets
// missing scratch categories and then defines a path for each library and drive that still holds a
// device; convertMappings does the same for the old table of mapped drives. Each old value is
// cleared, or its row deleted, once its path is defined, so a later run finds nothing more to do.
// The work stops at the first failure.
template <typename Row>
static std::vector<Row> findOld(TmTxnDesc* txn, const Table<Row>& table, TbRc& rc,
                                std::optional<std::string> Row::*device)
{
    std::vector<Row> found;
    // The rows are gathered first, since the caller updates the same table afterwards.
    for (const Row& row : table.scan(txn, rc))
        if (!(row.*device).value_or("").empty()) found.push_back(row);
    return found;
}

// Old rows of L8TX libraries have the scratch category of the oldest drive type. Newer drives use the next category.
static MmsRc convertCategory(TmTxnDesc* txn, Library& library)
{
    static constexpr std::uint32_t oldestType = 3;
    bool hasNewer = false;
    TbRc rc;
    // One drive of another type is enough. With drives of type 3 only, or none, an old category of
    // 300 stays 300; otherwise it becomes 301.
    for (const Drive& drive : drives.scan(txn, rc, library.name)) hasNewer |= drive.deviceType != oldestType;
    if (rc) return mmsTableRc(HERE, rc);
    library.scratchCategory = *library.oldScratchCategory + (hasNewer ? 1 : 0);
    return mmsTableRc(HERE, libraries.update(txn, library, &Library::scratchCategory));
}

static MmsRc convertCategories(TmTxnDesc* txn)
{
    std::vector<Library> old;
    TbRc rc;
    // Rows that have a new category already are left out, which makes a repeated run harmless.
    for (const Library& row : libraries.scan(txn, rc))
        if (row.oldScratchCategory && !row.scratchCategory) old.push_back(row);
    if (rc) return mmsTableRc(HERE, rc);
    // Without old rows the lock of all libraries is not taken, so a converted database starts
    // without waiting for it.
    if (old.empty()) return mmsOk;
    if (const MmsRc failed = mmsLockUniverse(txn, LockMode::exclusive)) return failed;
    for (Library& row : old)
        if (const MmsRc failed = convertCategory(txn, row)) return failed;
    return mmsOk;
}

static MmsRc convert(TmTxnDesc* txn, const MmsPaths& paths)
{
    if (const MmsRc failed = convertCategories(txn)) return failed;
    TbRc rc;
    const std::vector<Library> oldLibraries = findOld(txn, libraries, rc, &Library::oldDevices);
    if (rc) return mmsTableRc(HERE, rc);
    const std::vector<Drive> oldDrives = findOld(txn, drives, rc, &Drive::oldDevice);
    if (rc) return mmsTableRc(HERE, rc);
    if (oldLibraries.empty() && oldDrives.empty()) return mmsOk;
    if (const MmsRc failed = mmsLockUniverse(txn, LockMode::exclusive)) return failed;
    // findOld has chosen only rows with a device, so the value can be read without a test. It is
    // cleared after the path exists, so that the name is not lost between the two.
    for (Library row : oldLibraries) {
        if (const MmsRc failed = paths.define(txn, {row.name, {}, *row.oldDevices})) return failed;
        row.oldDevices.reset();
        if ((rc = libraries.update(txn, row, &Library::oldDevices))) return mmsTableRc(HERE, rc);
    }
    for (Drive row : oldDrives) {
        if (const MmsRc failed = paths.define(txn, {row.library, row.name, *row.oldDevice})) return failed;
        row.oldDevice.reset();
        if ((rc = drives.update(txn, row, &Drive::oldDevice))) return mmsTableRc(HERE, rc);
    }
    return mmsOk;
}

// The old table of devices for other servers. Its columns: 0 server, 1 library, 2 drive, 3 LUN, 6 initiator, 8 device,
// 9 directory.
static constexpr const char* oldMappings = "MMS.Drives.Mapped";

static MmsRc convertMapping(TmTxnDesc* txn, const TbRow& row, const MmsPaths& paths)
{
    const auto text = [&row](std::size_t column) { return std::string(row[column].text()); };
    Drive drive{text(1), text(2)};
    const TbRc rc = drives.fetch(txn, drive);
    if (rc == tbNotFound) outMsgf(ADM_PATH_RESOURCE_NOT_DEFINED, drive.name);
    // A mapping for a drive that no longer exists is told and then counts as done, so the caller
    // deletes it and goes on.
    if (rc) return rc == tbNotFound ? mmsOk : mmsTableRc(HERE, rc);
    return paths.define(txn, {.library = drive.library,
                              .drive = drive.name,
                              .device = text(8),
                              .server = text(0),
                              .lun = text(3),
                              .directory = text(9),
                              .initiator = static_cast<std::uint32_t>(row[6].number())});
}

static MmsRc convertMappings(TmTxnDesc* txn, const MmsPaths& paths)
{
    TbHandle* table;
    TbRc rc = tbOpen(txn, oldMappings, table);
    // Databases without this table have nothing to convert.
    if (rc == tbNoTable) return mmsOk;
    if (!rc) rc = tbSearchBounds(*table, {});
    // Each row is deleted by its key columns right after its conversion. The loop ends with
    // tbNotFound when no row is left, which is the good end; other results are failures.
    for (TbRow row; !rc && !(rc = tbFetchNext(*table, row));) {
        if (const MmsRc failed = convertMapping(txn, row, paths)) return failed;
        rc = tbDelete(*table, TbColumns(row).first(static_cast<std::size_t>(table->counts().keyColumns)));
    }
    if (rc == tbNotFound) return mmsOk;
    outMsgf(DIAG_TB_FETCH, HERE, rc.code, oldMappings);
    return mmsInternal;
}

void mmsConvertDevices(const MmsPaths& paths)
{
    TmTxn txn(HERE);
    MmsRc rc = convert(txn, paths);
    if (!rc) rc = convertMappings(txn, paths);
    // After a failure end() is not called, so nothing is committed. The message also covers a
    // failed commit, with result 0.
    if (rc || txn.end() != tmOk)
        outDiagf(HERE, "The devices of old libraries and drives cannot be converted, result %d.", rc);
}

// Converts EBCDIC names. Objects are converted in batches, each committed with the position reached.
#include "inventory/im_private.h"
#include "inventory/imchange.h"
#include "inventory/imlongname.h"
#include "inventory/imlongtext.h"
#include "inventory/imzpx.h"
#include "kernel/convert.h"
#include "output/outmsg.h"
#include "process/process.h"

// Converts the names of objects and then the patterns of access rules in the given filespaces.
// First, begin records that the conversion is under way and up to which id it goes; convertObjects
// then passes over the objects in id order and gives up to this many at a time to convertBatch,
// which commits them with the last id. Only when the rules are done too does end mark the
// conversion as finished and remove the position, so any earlier failure leaves a place to
// continue from.
static constexpr std::size_t mostAtOnce = 65;

// Converts a name. False: the name is empty, or begins with "/" and thus is in ASCII already.
static bool convert(std::string& high, std::string& low)
{
    // Only `high` decides, and `low` follows it, so the two parts are never in different codes.
    if (high.empty() || high[0] == '/') return false;
    cvtEbcdicToAscii(high);
    cvtEbcdicToAscii(low);
    return true;
}

// ---- Objects -------------------------------------------------------------------------------------------------------

static ImRc convertBackup(TmTxnDesc* txn, std::uint64_t id)
{
    BackupObject row;
    if (const ImRc rc = imGetBackupRow(txn, id, row)) return rc;
    StoredNames names{row.high, row.low};
    // The names are fetched in full before the test, because the whole names are converted and
    // passed to the renaming.
    if (const ImRc rc = imFetchLongName(txn, row.node, row.fs, names.high, names.low)) return rc;
    return convert(names.high, names.low) ? renameBackupVersion(txn, row, std::move(names)) : imOk;
}

static ImRc convertArchive(TmTxnDesc* txn, std::uint64_t id)
{
    ArchiveObject row;
    if (const ImRc rc = imGetArchiveRow(txn, id, row)) return rc;
    StoredNames names{row.high, row.low};
    if (const ImRc rc = imFetchLongName(txn, row.node, row.fs, names.high, names.low)) return rc;
    if (!convert(names.high, names.low)) return imOk;
    return imRenameArchive(
        txn, {}, {id, {row.node, row.fs, row.type, std::move(names.high), std::move(names.low), row.copyGroup}});
}

static ImRc convertObject(TmTxnDesc* txn, const StoredObject& object)
{
    // If the filespace is gone, there is nothing left to convert, and the batch goes on.
    if (const ImRc rc = imLockFs(txn, object.node, object.fs, LockMode::exclusive)) return rc == imNoFs ? imOk : rc;
    const ImRc rc = object.copy == ImCopy::backup ? convertBackup(txn, object.id) : convertArchive(txn, object.id);
    // An object deleted since the scan, or one whose name may not change, is logged and passed
    // over. Otherwise a single one would stop the conversion at the same place in each run.
    if (rc != imNotFound && rc != imFixedName) return rc;
    outDiagf(HERE, "The names of object %s are left as they are.", smFormatId(object.id).c_str());
    return imOk;
}

static ImRc convertBatch(const std::vector<StoredObject>& batch, FsConversion& place, ProcStatus& status)
{
    TmTxn txn(HERE);
    for (const StoredObject& object : batch)
        if (const ImRc rc = convertObject(txn, object)) return rc;
    // The position commits together with the names, so a restart neither repeats nor misses a
    // batch. The batch must not be empty.
    place.restartId = batch.back().id;
    if (const TbRc rc = fsConversions.update(txn, place, &FsConversion::restartId)) return imTableRc(HERE, rc);
    if (const ImRc rc = imCommit(HERE, txn)) return rc;
    // Counted after the commit, so the status shows only what is permanent.
    status.items += batch.size();
    return imOk;
}

static ImRc convertObjects(const ImZpxFilespaces& filespaces, FsConversion& place, ProcStatus& status)
{
    // This transaction only reads. It stays open across the batches, which commit in their own.
    const TmTxn txn(HERE);
    // The scan begins behind restartId, the last object of the last committed batch. The upper end
    // was fixed by begin, so objects added meanwhile do not prolong the scan.
    const TbColValue low(place.restartId), high(*place.highId);
    std::vector<StoredObject> batch;
    // Set to a failure beforehand, so that a scan that ends without a result would not pass for a
    // complete one.
    TbRc rc = tbNoMemory;
    for (const StoredObject& object : storedObjects.scanBetween(txn, rc, {{&low, 1}, {&high, 1}, true})) {
        const bool hasNames = object.copy == ImCopy::backup || object.copy == ImCopy::archive;
        if (status.isCancelled()) return imCancelled;
        if (!hasNames || object.high.starts_with('/') || !filespaces.contains({object.node, object.fs})) continue;
        batch.push_back(object);
        if (batch.size() < mostAtOnce) continue;
        if (const ImRc failed = convertBatch(batch, place, status)) return failed;
        batch.clear();
    }
    if (rc) return imTableRc(HERE, rc);
    // Converts the rest: 150 matching objects make batches of 65 and 65 in the loop and one of 20
    // here.
    return batch.empty() ? imOk : convertBatch(batch, place, status);
}

// ---- Access rules --------------------------------------------------------------------------------------------------

static ImRc convertRule(TmTxnDesc* txn, AccessRule& rule)
{
    const ImTextOwner owner{rule.node, rule.fs, ImLongText::accessPattern};
    // Kept because the next call replaces rule.high with the full text, while deleteLongObject
    // needs the stored value.
    const std::string before = rule.high;
    if (const ImRc rc = imFetchLongObject(txn, owner, rule.high)) return rc;
    const bool isAscii = (rule.high + rule.low).find('/') != std::string::npos; // a pattern may begin with a wildcard
    // The rule may now contain the full text, but since it is not written back, the stored row
    // stays as it was.
    if (isAscii || !convert(rule.high, rule.low)) return imOk;
    if (imIsLongObject(before)) {
        if (const ImRc rc = deleteLongObject(txn, owner, before)) return rc;
        // Moved out first because rule.high receives the new stored value, and one string cannot
        // be both source and target.
        const std::string text = std::move(rule.high);
        if (const ImRc rc = imInsertLongObject(txn, owner, text, rule.high)) return rc;
    }
    return imTableRc(HERE, accessRules.update(txn, rule, &AccessRule::high, &AccessRule::low));
}

// All rules are changed in one transaction, so a failure leaves every one of them unconverted.
// They are collected before the first update, which keeps the scan apart from the changes.
static ImRc convertRules(const ImZpxFilespaces& filespaces)
{
    TmTxn txn(HERE);
    std::vector<AccessRule> found;
    TbRc rc = tbNoMemory;
    for (const AccessRule& rule : accessRules.scan(txn, rc))
        if (filespaces.contains({rule.node, rule.fs})) found.push_back(rule);
    if (rc) return imTableRc(HERE, rc);
    for (AccessRule& rule : found) {
        if (const ImRc failed = convertRule(txn, rule)) return failed;
    }
    return imCommit(HERE, txn);
}

// ---- The whole conversion ------------------------------------------------------------------------------------------

enum : std::uint32_t { underWay = 1, isDone = 2 }; // fixed: stored

static ImRc begin(bool continues, FsConversion& place)
{
    TmTxn txn(HERE);
    ImAttributes attributes;
    if (const TbRc rc = imAttributes.fetch(txn, attributes)) return imTableRc(HERE, rc);
    // Committed before any object changes, so that imZpxConversionNeeded answers yes after an
    // interruption. It compares with the same stored numbers, which must stay equal in both
    // places.
    attributes.fsConversion = underWay;
    if (const TbRc rc = imAttributes.update(txn, attributes, &ImAttributes::fsConversion)) return imTableRc(HERE, rc);
    const TbRc missing = fsConversions.fetch(txn, place);
    if (missing && missing != tbNotFound) return imTableRc(HERE, missing);
    // A fresh start goes back to the first object even if an earlier run left a position.
    if (!continues) place.restartId = 0;
    // An upper end stored by an earlier run is kept, also on a fresh start. Only without one is
    // the present highest id taken.
    place.highId = place.highId.value_or(attributes.highId);
    const TbRc rc = missing ? fsConversions.insert(txn, place) : fsConversions.replace(txn, place);
    return rc ? imTableRc(HERE, rc) : imCommit(HERE, txn);
}

static ImRc end(const FsConversion& place)
{
    TmTxn txn(HERE);
    ImAttributes attributes;
    // The attributes are not read first, as the update names only this column.
    attributes.fsConversion = isDone;
    if (const TbRc rc = imAttributes.update(txn, attributes, &ImAttributes::fsConversion)) return imTableRc(HERE, rc);
    // Removed in the transaction that sets the mark, so a finished conversion leaves no position
    // behind.
    const TbRc rc = fsConversions.remove(txn, place);
    return rc ? imTableRc(HERE, rc) : imCommit(HERE, txn);
}

// After a failure or a cancellation, batches already committed stay converted. A call with
// `continues` set goes on behind them.
ImRc imConvertZpxNames(const ImZpxFilespaces& filespaces, bool continues, ProcStatus& status)
{
    FsConversion place;
    if (const ImRc rc = begin(continues, place)) return rc;
    if (const ImRc rc = convertObjects(filespaces, place, status)) return rc;
    if (const ImRc rc = convertRules(filespaces)) return rc;
    return end(place);
}

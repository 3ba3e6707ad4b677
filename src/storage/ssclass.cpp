// Defines, changes and deletes device classes. Each change locks the catalogue until the transaction ends.
#include "storage/ssclass.h"

#include "accounts/admin.h"
#include "db/icvolhist.h"
#include "device/tapetypes.h"
#include "storage/sequential/assdstream.h"
#include "storage/ss_private.h"

// ---- Rows ----------------------------------------------------------------------------------------------------------

void ClassChanges::apply(ClassDefinition& one) const
{
    // Applied in the order given, so the last value for an attribute wins.
    for (const auto& [attribute, value] : attributes) one.*attribute = value;
    // No list means that the old directories stay. A list replaces them all, and `directory` is
    // filled just for a single entry: with two, it is left empty.
    if (!directories) return;
    one.directories = *directories;
    one.directory.reset();
    if (directories->size() == 1) one.directory = directories->front();
}

DeviceType ssDeviceTypeOf(const DeviceClass& one)
{
    const auto type = ssNumberOf(one.deviceType);
    return type ? static_cast<DeviceType>(*type) : DeviceType::none;
}

DevClass ssToDevClass(const ClassDefinition& one)
{
    DevClass made{one.id, one.name, ssDeviceTypeOf(one)};
    // An attribute without a number leaves the default of DevClass in place.
    const auto take = [](auto& to, const ClassAttribute& from) {
        if (const auto number = ssNumberOf(from)) to = static_cast<std::decay_t<decltype(to)>>(*number);
    };
    take(made.mountLimit, one.mountLimit);
    take(made.mountWaitMinutes, one.mountWaitMinutes);
    take(made.mountRetentionMinutes, one.mountRetentionMinutes);
    // The expected capacity takes precedence over the maximum one.
    take(made.capacity, one.expectedCapacity ? one.expectedCapacity : one.maxCapacity);
    take(made.isShared, one.isShared);
    take(made.isTwoSided, one.isTwoSided);
    if (one.prefix) made.prefix = *one.prefix;
    if (one.library) made.library = *one.library;
    take(made.retryMinutes, one.retryPeriod);
    take(made.retrySeconds, one.retryInterval);
    if (one.serverName) made.server = *one.serverName;
    if (one.highAddress) made.addresses = *one.highAddress;
    made.directories = one.directories;
    take(made.format, one.format);
    take(made.isWorm, one.isWorm);
    take(made.encryption, one.driveEncryption);
    take(made.scalePercent, one.scaledCapacityPct);
    // The tape type is looked up only if the class gives no capacity, so a given one is never
    // replaced by the tape's. `hasOwnCapacity` is also true for types that are not tapes.
    const TapeType* const tape = made.capacity ? nullptr : tapeTypeOf(made.type);
    made.hasOwnCapacity = !tape;
    static constexpr std::uint64_t ofCenteraVolume = std::uint64_t{1} << 40; // a volume only groups objects
    if (made.type == DeviceType::centera) made.capacity = ofCenteraVolume;
    // Multiplies first, because the division drops fractions: a capacity of 1000 at 90 percent
    // gives 900, whereas 90 / 100 alone would be 0.
    if (tape) made.capacity = tapeCapacity(*tape, made.format) * made.scalePercent / 100;
    return made;
}

SsRc ssReadClassDirectories(TmTxnDesc* txn, ClassDefinition& one)
{
    one.directories.clear();
    TbRc rc;
    static constexpr std::uint32_t thisServer = 0;
    for (const ClassDirectory& row : classDirectories.scan(txn, rc, one.id, thisServer))
        if (row.library.empty()) one.directories.push_back(row.directory);
    // A failed scan also ends the loop, so the list may be incomplete unless this answer is ssOk.
    return ssTableRc(HERE, rc);
}

SsRc ssFindClass(TmTxnDesc* txn, ClassDefinition& one)
{
    const SsRc rc = ssFetch<DeviceClass>(txn, deviceClasses, one, ssNoClass);
    return rc ? rc : ssReadClassDirectories(txn, one);
}

enum class Whose { ofThisServer, ofAll }; // storage agents may have other directories

static SsRc removeDirectories(TmTxnDesc* txn, std::uint32_t classId, Whose whose)
{
    static constexpr std::uint32_t thisServer = 0;
    // The rows are collected first and removed after the scan, so that the table does not change
    // under it.
    std::vector<ClassDirectory> rows;
    TbRc rc;
    for (const ClassDirectory& row : classDirectories.scan(txn, rc, classId))
        if (whose == Whose::ofAll || row.server == thisServer) rows.push_back(row);
    if (rc) return ssTableRc(HERE, rc);
    for (const ClassDirectory& row : rows)
        if (const SsRc failed = ssRemove(txn, classDirectories, row)) return failed;
    return ssOk;
}

static SsRc insertDirectories(TmTxnDesc* txn, const ClassDefinition& one)
{
    // Rows are numbered from 1 in the order of the list.
    ClassDirectory row{one.id};
    for (const std::string& directory : one.directories) {
        row.number++;
        row.directory = directory;
        if (const SsRc rc = ssInsert(txn, classDirectories, row)) return rc;
    }
    return ssOk;
}

// ---- Changes -------------------------------------------------------------------------------------------------------

static SsRc store(TmTxnDesc* txn, const std::string& administrator, ClassDefinition& one)
{
    // Common end of defining and updating: the old row must be gone or never have existed. The
    // copy in memory waits for the end of the transaction, so an abort leaves it as it was. It is
    // built now and captured by value, since `one` belongs to the caller and will be gone by then.
    SsTxn* const part = ssGetTxnDesc(txn);
    if (!part) return ssInternal;
    admSign(one, administrator);
    if (const SsRc rc = ssInsert<DeviceClass>(txn, deviceClasses, one)) return rc;
    if (const SsRc rc = insertDirectories(txn, one)) return rc;
    part->atEnd([made = ssToDevClass(one)](bool aborts) {
        if (!aborts) pvrPutDevClass(made);
    });
    return ssOk;
}

SsRc ssDefineClass(TmTxnDesc* txn, const std::string& administrator, const std::string& name,
                   const ClassChanges& attributes)
{
    // This mode excludes other holders of the same mode, so no second definition can slip in
    // between the check of the name and the insert.
    if (const SsRc rc = ssLock(txn, LockType::storage, LockMode::sharedIntentExclusive)) return rc;
    ClassDefinition one;
    one.name = name;
    // ssNoClass is the answer hoped for here. Success means that the name is taken, and any other
    // failure is passed on.
    const SsRc missing = ssFetch<DeviceClass>(txn, deviceClasses, one, ssNoClass);
    if (missing != ssNoClass) return missing ? missing : ssClassExists;
    one.strategy = Strategy::sequential;
    one.first = ssClassNumber(0U);
    attributes.apply(one);
    // Needed before store(), which uses the id for the directory rows and for the copy in memory.
    if (const SsRc rc = ssAssignClassId(one.id)) return rc;
    return store(txn, administrator, one);
}

// Locks before reading, so that the row on which the caller bases its checks cannot be changed by
// another command until the transaction ends.
static SsRc fetchToChange(TmTxnDesc* txn, ClassDefinition& one)
{
    if (const SsRc rc = ssLock(txn, LockType::storage, LockMode::sharedIntentExclusive)) return rc;
    return ssFindClass(txn, one);
}

SsRc ssUpdateClass(TmTxnDesc* txn, const std::string& administrator, const std::string& name,
                   const ClassChanges& changes)
{
    ClassDefinition one;
    one.name = name;
    if (const SsRc rc = fetchToChange(txn, one)) return rc;
    if (!one.canBeChanged) return ssClassIsFixed;
    // An update is a removal and a new insert. The row is removed before apply() alters `one`,
    // while it still matches the table. Rows of storage agents stay, as a command changes just
    // this server's directories. If it gives none, store() writes back those that fetchToChange()
    // read.
    if (const SsRc rc = ssRemove<DeviceClass>(txn, deviceClasses, one)) return rc;
    if (const SsRc rc = removeDirectories(txn, one.id, Whose::ofThisServer)) return rc;
    changes.apply(one);
    if (changes.directories)
        if (const SsRc rc = ssCheckKeptDirectories(txn, one)) return rc;
    return store(txn, administrator, one);
}

// Refuses if volumes outside of pools need the class.
static SsRc checkHistory(TmTxnDesc* txn, const std::string& name)
{
    if (asIsSdClass(name)) return ssClassInHistory;
    if (icLockVolHist(txn, LockMode::shared) != lockGranted) return ssLockConflict;
    TbRc rc;
    bool isThere = false;
    // Rows of remote volumes, or of types that hold no data, do not keep a class alive. The scan
    // runs to its end without leaving early, so the unlock below is always reached.
    for (const VolHistRow& row : volumeHistory.scan(txn, rc))
        isThere |= row.deviceClass == name && icHoldsData(row.type) && row.type != VolHistType::remote;
    icUnlockVolHist(txn);
    // One matching row is enough to refuse, even if the scan failed later. Without a match, a
    // failed scan must not pass for an unused class.
    return isThere ? ssClassInHistory : ssTableRc(HERE, rc);
}

SsRc ssDeleteClass(TmTxnDesc* txn, const std::string& name)
{
    ClassDefinition one;
    one.name = name;
    if (const SsRc rc = fetchToChange(txn, one)) return rc;
    if (!one.canBeDeleted) return ssClassIsNeeded;
    if (one.poolCount > 0) return ssClassHasPools;
    if (const SsRc rc = checkHistory(txn, name)) return rc;
    SsTxn* const part = ssGetTxnDesc(txn);
    if (!part) return ssInternal;
    // Takes the id by value, because `one` ends with this function. If a removal below fails and
    // the transaction aborts, the class stays in memory.
    part->atEnd([id = one.id](bool aborts) {
        if (!aborts) pvrDropDevClass(id);
    });
    const SsRc rc = ssRemove<DeviceClass>(txn, deviceClasses, one);
    // Directories of storage agents go as well, since their rows would otherwise refer to a class
    // that no longer exists.
    return rc ? rc : removeDirectories(txn, one.id, Whose::ofAll);
}

// ---- The start -----------------------------------------------------------------------------------------------------

SsRc ssLoadClasses()
{
    TmTxn txn(HERE);
    // Starts from nothing, so that no class missing from the catalogue survives in memory. After a
    // failure, just the classes read so far are there.
    pvrDropAllDevClasses();
    TbRc rc;
    for (const DeviceClass& row : deviceClasses.scan(txn, rc)) {
        ClassDefinition one{row};
        if (const SsRc failed = ssReadClassDirectories(txn, one)) return failed;
        pvrPutDevClass(ssToDevClass(one));
    }
    return ssTableRc(HERE, rc);
}

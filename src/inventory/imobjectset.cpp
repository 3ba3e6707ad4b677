// Object sets. Each object has the rows of an archive, an entry under its description, and relationships: to the
// container of its volumes, the set on which it is based, and its filespaces.
#include "inventory/imobjectset.h"

#include <algorithm>

#include "db/icvolhist.h"
#include "inventory/im_private.h"
#include "inventory/imdescription.h"
#include "inventory/imfs.h"
#include "inventory/imgroups.h"
#include "kernel/bytes.h"
#include "messages/inventory.h"
#include "output/outmsg.h"

static constexpr std::size_t longestTexts = 1800; // of the names and other texts of a row together

// ---- Groups --------------------------------------------------------------------------------------------------------

ImRc imSetObjectGroupMembers(TmTxnDesc* txn, const MixedGroupMember& row)
{
    if (const TbRc rc = mixedGroupMembers.insert(txn, row)) return imTableRc(HERE, rc);
    const TbRc rc = mixedGroupLeaders.insert(
        txn, {row.node, row.fs, row.member, row.type, row.leader, row.leaderCopy, row.memberCopy});
    return imTableRc(HERE, rc);
}

static ImRc linkFilespaces(TmTxnDesc* txn, const ImSetOfNode& part)
{
    constexpr std::uint64_t isFilespace = std::uint64_t{UINT32_MAX} << 32;
    for (const auto& [name, fs] : part.filespaces) {
        if (const TbRc rc = objectSetFilespaces.insert(txn, {part.id, name, fs})) return imTableRc(HERE, rc);
        std::string today;
        const ImRc missing = imGetFsName(txn, part.node, fs, today);
        if (missing == imNoFs) continue; // deleted while the set was made
        if (missing) return missing;
        if (const ImRc rc =
                imSetObjectGroupMembers(txn, {part.node, imObjectSetFs, part.id, ImGroup::setAndFilespace,
                                              isFilespace | fs, ImObject::filespace, ImCopy::objectSet, ImCopy::any}))
            return rc;
    }
    return imOk;
}

static ImRc linkAll(TmTxnDesc* txn, const ImObjectSet& set, const ImSetOfNode& part)
{
    constexpr ImCopy copy = ImCopy::objectSet;
    ImRc rc = imSetObjectGroupMembers(
        txn, {0, imObjectSetFs, set.container, ImGroup::setAndContainer, part.id, set.type, copy, copy});
    if (!rc && part.base)
        rc = imSetObjectGroupMembers(
            txn, {part.node, imObjectSetFs, part.base, ImGroup::delta, part.id, set.type, copy, copy});
    return rc ? rc : linkFilespaces(txn, part);
}

// ---- Sets ----------------------------------------------------------------------------------------------------------

// A set is kept for so many days from the day on which it became known here; the row has the days from its own date on.
static std::uint32_t daysFromDate(std::uint32_t days, Date known, Date date)
{
    constexpr std::uint32_t most = 30000;
    if (days == imKeepSetForever) return imKeepSetForever;
    const int age = known < date ? 0 : daysBetween(known, date);
    return std::min(most, days + static_cast<std::uint32_t>(age));
}

static constexpr std::uint8_t lacksFiles = 2, lacksEntries = 3; // fixed: stored in the column for the hold of archives
bool imLacksFiles(const ArchiveObject& set) { return set.hold == lacksFiles; }

static ArchiveObject rowOf(const ImObjectSet& set, const ImSetOfNode& part)
{
    ArchiveObject row{part.node, imObjectSetFs, set.type, set.name, part.filespace, set.copyGroup, part.id, set.date};
    row.info = set.info;
    row.owner = set.owner;
    row.description = set.description;
    row.managementClass = set.managementClass;
    if (set.hasContents) row.attribute = 1;
    row.setDays = daysFromDate(set.days, localDate(), set.date);
    row.setData = part.data;
    if (part.lacksFiles) row.hold = lacksFiles;
    row.setTime = set.volumeTime;
    row.retention = set.container;
    row.setStream = part.stream;
    row.setStreamPlace = part.streamPlace;
    return row;
}

// Shortens the filespace's name, which is only for display, so that the texts fit into the row.
static ImRc fit(ArchiveObject& row)
{
    const std::size_t others = row.high.size() + row.info.size() + row.owner.size() + row.description.size();
    if (others > longestTexts) {
        outMsgf(IM_MAXLEN_EXCEEDED, HERE, "object set info", others, longestTexts);
        return imNameTooLong;
    }
    row.low.resize(std::min({row.low.size(), imLongestLowName, longestTexts - others}));
    return imOk;
}

static ImRc storeObjectSet(TmTxnDesc* txn, const ImObjectSet& set, const ImSetOfNode& part)
{
    if (imLockNodeOrFs(txn, part.node, 0, true, LockMode::exclusiveIntentExclusive) != imOk) return imLockConflict;
    ArchiveObject row = rowOf(set, part);
    if (const ImRc rc = fit(row)) return rc;
    TbRc rc = archiveObjects.insert(txn, row);
    if (rc) return imTableRc(HERE, rc);
    if (const ImRc failed = imUpdateArchDescription(txn, row, timeToDate(set.volumeTime))) return failed;
    StoredObject object{row.id, ImCopy::objectSet, row.node, row.fs, row.type, row.high, row.low, row.copyGroup};
    object.headerSize = 0;
    rc = storedObjects.insert(txn, object);
    if (rc) return imTableRc(HERE, rc);
    rc = expiringObjects.insert(
        txn, {row.node, row.fs, ImCopy::objectSet, row.copyGroup, row.managementClass, row.inserted, row.id});
    return rc ? imTableRc(HERE, rc) : linkAll(txn, set, part);
}

ImRc imInsertObjectSet(TmTxnDesc* txn, const ImObjectSet& set)
{
    for (const ImSetOfNode& part : set.nodes)
        if (const ImRc rc = storeObjectSet(txn, set, part)) return rc;
    return imOk;
}

ImRc imUpdateObjectSet(TmTxnDesc* txn, std::uint64_t id, std::uint32_t days)
{
    ArchiveObject set;
    if (const ImRc rc = imGetArchiveRow(txn, id, set)) return rc;
    if (imLockNodeOrFs(txn, set.node, 0, true, LockMode::exclusiveIntentExclusive) != imOk) return imLockConflict;
    set.setDays = daysFromDate(days, timeToDate(imVolumesKey(set).time), set.inserted);
    return imTableRc(HERE, archiveObjects.update(txn, set, &ArchiveObject::setDays), imNotFound);
}

ImRc imNoteLackingEntries(TmTxnDesc* txn, ArchiveObject set)
{
    set.hold = set.hold.value_or(lacksEntries);
    return imTableRc(HERE, archiveObjects.update(txn, set, &ArchiveObject::hold), imNotFound);
}

// ---- Queries -------------------------------------------------------------------------------------------------------

ImRc imGetObjectSetAttrs(TmTxnDesc* txn, std::uint32_t node, ImObject type, const std::string& name,
                         std::optional<std::uint8_t> data, ArchiveObject& set)
{
    const ImNodeLocked locked(txn, node, LockMode::shared);
    if (!locked) return imLockConflict;
    TbRc rc;
    for (const ArchiveObject& row : archiveObjects.scan(txn, rc, node, imObjectSetFs, type, name))
        if (!data || row.setData.value_or(1) == *data) {
            set = row;
            return imOk;
        }
    return rc ? imTableRc(HERE, rc) : imNotFound;
}

ImRc imGetObjectSetFilespaceNames(TmTxnDesc* txn, std::uint64_t id, std::vector<std::string>& names)
{
    TbRc rc;
    for (const ObjectSetFilespace& row : objectSetFilespaces.scan(txn, rc, id)) names.push_back(row.name);
    return imTableRc(HERE, rc);
}

ImRc imGetObjectSetFilespaces(TmTxnDesc* txn, const ArchiveObject& set, std::vector<std::uint32_t>& ids)
{
    TbRc rc;
    for (const MixedGroupMember& row :
         mixedGroupMembers.scan(txn, rc, set.node, imObjectSetFs, set.id, ImGroup::setAndFilespace))
        ids.push_back(static_cast<std::uint32_t>(row.member));
    return imTableRc(HERE, rc);
}

// Completes the filespaces of a set of an older release, which recorded their names without the ids.
static ImRc findOldFilespaces(TmTxnDesc* txn, const ArchiveObject& set, std::vector<ObjectSetFilespace>& held)
{
    std::vector<std::uint32_t> ids;
    if (const ImRc rc = imGetObjectSetFilespaces(txn, set, ids)) return rc;
    if (held.size() == 1 && ids.size() == 1) {
        held[0].fs = ids[0];
        return imOk;
    }
    for (const std::uint32_t fs : ids) {
        ObjectSetFilespace today{set.id};
        const ImRc rc = imGetFsName(txn, set.node, fs, today.name);
        if (!rc) held.push_back(std::move(today));
        if (rc && rc != imNoFs) return rc;
    }
    return imOk;
}

static void avoidDuplicateNames(ImSetNames& names)
{
    const auto clashesWithOther = [&names](const auto& one) {
        const auto isSame = [&one](const auto& other) { return other.second == one.second; };
        return one.second != one.first && std::count_if(names.begin(), names.end(), isSame) > 1;
    };
    for (auto one = names.begin(); (one = std::find_if(names.begin(), names.end(), clashesWithOther)) != names.end();)
        one->second = one->first;
}

ImRc imGetObjectSetNames(TmTxnDesc* txn, const ArchiveObject& set, ImSetNames& names)
{
    std::vector<ObjectSetFilespace> held;
    if (const TbRc rc = objectSetFilespaces.list(txn, held, set.id)) return imTableRc(HERE, rc);
    if (!held.empty() && !held[0].fs)
        if (const ImRc failed = findOldFilespaces(txn, set, held)) return failed;
    for (const ObjectSetFilespace& one : held) {
        std::string today;
        const ImRc missing = one.fs ? imGetFsName(txn, set.node, *one.fs, today) : imNoFs;
        if (missing && missing != imNoFs) return missing;
        names[one.name] = missing ? one.name : today;
    }
    avoidDuplicateNames(names);
    return imOk;
}

ImSetKey imVolumesKey(const ArchiveObject& set)
{
    const std::uint64_t container = set.retention.isNull() ? 0 : set.retention.number();
    const std::int64_t time = set.setTime ? *set.setTime : dateToTime(set.inserted); // older sets have no time
    return {static_cast<std::uint32_t>(time), container ? container : set.id};
}

ImRc imGetObjectSetVolumes(TmTxnDesc* txn, const ArchiveObject& set, ImSetVolumes& volumes)
{
    const auto [time, object] = imVolumesKey(set);
    TbRc rc;
    for (const VolHistRow& entry :
         volumeHistory.scan(txn, rc, time, VolHistType::backupSet, static_cast<std::uint32_t>(object >> 32),
                            static_cast<std::uint32_t>(object))) {
        volumes.deviceClass = entry.deviceClass;
        volumes.names.push_back(entry.volume);
    }
    return imTableRc(HERE, rc);
}

std::string imStreamPlace(const ImSetStream& stream)
{
    std::string place(16, '\0');
    putBe64(place.data(), stream.set);
    putBe64(place.data() + 8, stream.part);
    return place + stream.place;
}

ImSetStream imStreamOf(const ArchiveObject& set)
{
    const std::string place = set.setStreamPlace.value_or("");
    if (place.size() < 16) return {imVolumesKey(set).object, set.id};
    return {be64(place.data()), be64(place.data() + 8), place.substr(16)};
}

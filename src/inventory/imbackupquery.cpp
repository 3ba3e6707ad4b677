// A query reads the table in several passes. Each pass reads one range of keys.
#include "inventory/imbackupquery.h"

#include <algorithm>

#include "accounts/node.h"
#include "bitfile/bforders.h" // the order in which clients fetch files
#include "inventory/im_private.h"
#include "inventory/imdelete.h"
#include "inventory/imgroups.h"
#include "kernel/options.h"
#include "kernel/pattern.h"
#include "kernel/unicode.h"
#include "messages/inventory.h"
#include "output/outmsg.h"
#include "policy/policy.h"

// ---- Types and bounds ----------------------------------------------------------------------------------------------

std::vector<ImObject> imTypesOf(ImBackupTypes types)
{
    using enum ImObject;
    switch (types) {
    case ImBackupTypes::files:
        return {directory, file};
    case ImBackupTypes::groups:
        return {groupBase, groupDifference};
    case ImBackupTypes::images:
        return {imageBase, imageDelta};
    case ImBackupTypes::all:
        // Has no tables of contents; imIsOfTypes nevertheless accepts them for `all`.
        return {directory,        file,          groupBase,         groupDifference, image, imageBase, imageDelta,
                imageBaseExtents, imageBaseData, imageDeltaExtents, imageDeltaData};
    // Any other value is taken as the number of a single object type, so the two enumerations must
    // agree in these values.
    default:
        return {static_cast<ImObject>(types)};
    }
}

bool imIsOfTypes(ImObject type, ImBackupTypes types)
{
    const std::vector<ImObject> all = imTypesOf(types);
    // For `all` the list does not matter, and types missing from it match as well.
    return types == ImBackupTypes::all || std::find(all.begin(), all.end(), type) != all.end();
}

// The member must be read through `this`, because the parameter of the same name has already been
// moved from. With a point in time, the rows are read backwards.
ImBackupQuery::ImBackupQuery(TmTxnDesc* txn, ImReader reader, ImBackupsWanted wanted)
    : txn(txn), reader(std::move(reader)), wanted(std::move(wanted)), hasTime(!this->wanted.pointInTime.isNone()),
      rows(hasTime)
{
}

// Has to be called before the first next(), which drops the passes before this place.
void ImBackupQuery::goOnAt(ImBackupPlace place) { start = std::move(place); }

// Splits the query into ranges by state and type, so that the names can narrow each range. In the
// key they come after the type.
void ImBackupQuery::plan()
{
    // Without a usable beginning of the high-level name, ranges per type would gain nothing if all
    // types are wanted.
    const bool readsEverything = wanted.types == ImBackupTypes::all && !hasTime && // in one pass per state
                                 (!wanted.high || patternPrefixLen(*wanted.high) < 0);
    for (const ImState state : {ImState::active, ImState::inactive}) {
        if (wanted.state && wanted.state != state) continue;
        if (readsEverything) {
            passes.push_back({state});
            continue;
        }
        for (const ImObject type : imTypesOf(wanted.types)) {
            // Directories above the pattern have other low-level names than the pattern, so it
            // cannot bound this pass; hasWantedNames sorts the rows out later.
            const bool hasWay = type == ImObject::directory && wanted.pathDelimiter && wanted.high;
            // Comes first, so that the upper directories are returned before those below them.
            if (hasWay) planWay(state);
            passes.push_back({state, type, {wanted.high, hasWay ? ImPattern() : wanted.low}});
        }
    }
    // The passes must run in the same direction as the rows: inactive versions then come before
    // active ones.
    if (hasTime) std::reverse(passes.begin(), passes.end());
}

// Adds passes for the directories above the pattern's first wildcard. Depending on the client, the delimiter is at the
// end of the high-level name or at the beginning of the low-level one.
void ImBackupQuery::planWay(ImState state)
{
    // The tag is taken off for the search and put back on each name that is made from a piece.
    const std::string_view pattern = withoutUnicodeTag(*wanted.high);
    const std::string tag(hasUnicodeTag(*wanted.high) ? unicodeTag : "");
    const std::string_view known = pattern.substr(0, static_cast<std::size_t>(std::max(patternPrefixLen(pattern), 0)));
    const char delimiter = *wanted.pathDelimiter;
    std::size_t end;
    // Each round takes one directory. If "/home/ann/" is known and a wildcard follows, the passes
    // are for "" with "/home", "/" with "home", "/home" with "/ann", "/home/" with "ann", and at
    // last "/home/ann" with "/" and any characters. Without a delimiter in the known part there is
    // no round at all.
    for (std::size_t begin = known.find(delimiter); begin < known.size(); begin = end) {
        end = std::min(known.find(delimiter, begin + 1), known.size());
        std::string low(known.substr(begin, end - begin));
        // The wildcard may cut a name in the middle: if "/home/an" is known, the last directory
        // can be "/ann" or "/and", so its name is left open.
        if (end == known.size() && known.size() < pattern.size()) low += anyCharacters;
        passes.push_back({state, ImObject::directory, {std::string(known.substr(0, begin)) + tag, low + tag}});
        // The form with the delimiter at the end of the high-level name. It is left out if the
        // known part ends with this delimiter, as nothing of the low-level name is known then.
        if (begin + 1 < known.size())
            passes.push_back(
                {state, ImObject::directory, {std::string(known.substr(0, begin + 1)) + tag, low.substr(1) + tag}});
    }
}

// ---- Ranges of keys ------------------------------------------------------------------------------------------------

namespace
{
// Builds the lowest and highest key of a range, column by column. The calls must follow the order
// of the key: node, file space, state, type, high-level name, low-level name, copy group, id.
class KeyRange
{
public:
    template <typename T> void add(const T& value)
    {
        low.push_back(tbfield::get(value));
        high.push_back(low.back());
    }
    // Further columns may be added only after an exact match, since they narrow nothing behind a
    // column that has a range itself. A pattern that matches anything adds no bound.
    bool add(const ImPattern& pattern, std::size_t width) // answers whether only one name matches
    {
        if (!pattern) return false;
        // A deque leaves its strings in place as it grows, so bounds that were made earlier stay
        // valid.
        std::string &first = texts.emplace_back(), &last = texts.emplace_back();
        const PatternPrefixRc rc = patternPrefix(*pattern, width, first, last);
        if (rc == PATTERN_ANY) return false;
        low.emplace_back(first);
        high.emplace_back(last);
        return rc == PATTERN_EXACT;
    }
    // Moves the end at which reading begins to the given place: the lower bound forwards, the
    // upper one backwards.
    void cutAt(const ImBackupPlace& place, bool backwards)
    {
        std::vector<TbColValue>& bound = backwards ? high : low;
        // Column 4 is the high-level name, after node, file space, state and type. If reading
        // forwards would begin at "c" and the place is at "b", there is nothing to cut.
        if (bound.size() > 4 && (backwards ? bound[4].text() < place.high : bound[4].text() > place.high))
            return; // the range begins after the place
        // Node and file space stay; the rest of the bound is replaced by the place.
        bound.resize(2);
        for (const TbColValue& column :
             {tbfield::get(place.state), tbfield::get(place.type), tbfield::get(place.high), tbfield::get(place.low)})
            bound.push_back(column);
        // A place with an id is a row that was already returned, so reading goes on behind it.
        // Without an id it begins with the name itself.
        isBehindLow = place.id;
        if (!isBehindLow) return;
        bound.push_back(tbfield::get(place.copyGroup));
        if (place.state == ImState::inactive)
            bound.push_back(tbfield::get(place.id)); // not for an active version, which may be replaced
    }
    operator TbBounds() const { return {low, high, isBehindLow, false}; }

private:
    std::vector<TbColValue> low, high;
    bool isBehindLow = false;
    std::deque<std::string> texts; // used by `low` and `high`
};
} // namespace

ImRc ImBackupQuery::open(const Pass& pass)
{
    static constexpr std::size_t longestName = 8192;
    KeyRange range;
    range.add(wanted.node);
    range.add(wanted.fs);
    range.add(pass.state);
    if (pass.type) {
        range.add(*pass.type);
        // Each column is added only if the one before it is exact: "/home" with the low-level
        // pattern "a*" bounds both names, but not the copy group. What the range cannot express is
        // left to test().
        if (range.add(pass.names.high, longestName) && range.add(pass.names.low, imLongestLowName) && wanted.copyGroup)
            range.add(wanted.copyGroup);
    }
    if (start && isAt(pass, *start)) range.cutAt(*start, hasTime);
    // The row read ahead belongs to the previous range.
    ahead = nullptr;
    return rows.open(txn, range);
}

// ---- Reading -------------------------------------------------------------------------------------------------------

bool ImBackupQuery::isAt(const Pass& pass, const ImBackupPlace& place)
{
    // A pass without a type covers all types of its state.
    return pass.state == place.state && (!pass.type || pass.type == place.type);
}

// The file space may have been deleted while the query was paused. This is reported as a lock
// conflict, because the client already has a part of the result.
ImRc imGoOnIn(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs)
{
    Filespace row;
    const ImRc rc = imFetchFsRow(txn, node, fs, row);
    return rc == imNoFs ? imLockConflict : rc;
}

// Runs before the first row and again after each pause, so access rules and lock are always
// renewed together.
ImRc ImBackupQuery::begin()
{
    const bool isOwnNode = reader.node == wanted.node;
    rules.clear();
    // A reader of its own node without an owner name sees everything and needs no rules.
    if (!isOwnNode || !reader.owner.empty()) {
        const ImRc rc =
            imGetRulesFor(txn, reader, {.node = wanted.node, .fs = wanted.fs, .copy = ImCopy::backup}, rules);
        if (rc) return rc;
    }
    const bool seesAny = isOwnNode || !rules.empty();
    // The reader gets an empty result rather than an error.
    if (!seesAny || imIsFsHidden(wanted.node, wanted.fs)) return imEnd;
    locked.emplace(txn, wanted.node, wanted.fs, LockMode::shared);
    if (!*locked) {
        // Emptied again, so that the next call of next() makes another attempt.
        locked.reset();
        outMsgf(IM_OP_LOCK_CONFLICT, "Query Backup", admNodeNameForId(wanted.node));
        return imLockConflict;
    }
    // After a pause the remaining passes are still there and must not be planned a second time.
    if (current) return imGoOnIn(txn, wanted.node, wanted.fs);
    plan();
    const auto isAtStart = [this](const Pass& pass) { return isAt(pass, *start); };
    // If no pass fits the place, all are dropped and the query ends at once.
    if (start) passes.erase(passes.begin(), std::find_if(passes.begin(), passes.end(), isAtStart));
    return imOk;
}

// Returns one matching row in `current`, or imEnd after the last pass. Passes without a match are
// skipped within the same call.
ImRc ImBackupQuery::next()
{
    if (!locked)
        if (const ImRc rc = begin()) return rc == imEnd && current ? imLockConflict : rc; // result would be incomplete
    for (;;) {
        // Also true after a pause: the same pass is then opened again, cut at `start`.
        if (!isInPass) {
            if (passes.empty()) return imEnd;
            if (const ImRc rc = open(passes.front())) return rc;
        }
        const ImRc rc = hasTime ? nextOfTime() : nextVersion();
        isInPass = !rc;
        if (rc != imEnd) return rc;
        // A pass is removed only when it has been read to its end, so one that was interrupted
        // stays at the front.
        passes.pop_front();
    }
}

// Gives up the lock between two calls of next(). A query for a point in time refuses this until
// its last pass is done, since it has read ahead beyond the row it returned; the lock is then
// kept.
bool ImBackupQuery::pause()
{
    if (hasTime && !passes.empty()) return false;
    // Between passes, or at a second pause in a row, the place stays as it was.
    if (isInPass)
        start =
            ImBackupPlace{current->state, current->type, current->high, current->low, current->copyGroup, current->id};
    isInPass = false;
    locked.reset();
    return true;
}

ImRc ImBackupQuery::nextVersion()
{
    ImRc rc;
    // Rows that do not match are passed over; any other error ends the loop.
    do
        if ((rc = rows.next(current))) return rc;
    while ((rc = test(*current)) == imNotFound);
    return rc;
}

// ---- Does a row match? ---------------------------------------------------------------------------------------------

static bool fits(const std::string& text, const ImPattern& pattern) { return !pattern || matchPattern(text, *pattern); }

bool ImBackupQuery::hasWantedNames(const BackupObject& row) const
{
    if (fits(row.high, wanted.high) && fits(row.low, wanted.low)) return true;
    // A directory also matches if it lies on the path to the pattern, even though its own names do
    // not fit.
    return row.type == ImObject::directory && wanted.pathDelimiter && wanted.high &&
           matchUniPathPattern(row.high, row.low, *wanted.high, *wanted.pathDelimiter);
}

// Whether the reader owns the row, or the rules read at the beginning permit seeing it.
bool ImBackupQuery::maySee(const BackupObject& row) const
{
    // A rule without an owner holds for the files of all owners.
    return reader.owns(row) || std::any_of(rules.begin(), rules.end(), [&row](const AccessRule& rule) {
               return (rule.owner.empty() || rule.owner == row.owner) && matchPattern(row.high, rule.high) &&
                      matchPattern(row.low, rule.low);
           });
}

// Answers imNotFound for rows to be passed over, so that callers can tell them from real errors.
// The comparisons within the row come first, and only rows that pass them reach imTestRetrieve.
ImRc ImBackupQuery::test(const BackupObject& row)
{
    // A row whose group map has nothing but imWasGrouped has no role in a group any more, or none
    // yet, and stays hidden.
    const bool isKept = imGetGroupMap(row) != imWasGrouped && !imHasExpired(row);
    const bool isWanted = isKept && hasWantedNames(row) && fits(row.owner, wanted.owner) &&
                          (!wanted.copyGroup || row.copyGroup == wanted.copyGroup) &&
                          (!wanted.managementClass || row.managementClass == wanted.managementClass) &&
                          row.inserted >= wanted.insertedFrom &&
                          (wanted.insertedTo.isNone() || row.inserted <= wanted.insertedTo);
    if (!isWanted || !maySee(row)) return imNotFound;
    const ImRc rc = imTestRetrieve(txn, reader, row, granted);
    // Versions the reader may not retrieve are left out silently instead of ending the query.
    return rc == imNotAuthorized ? imNotFound : rc;
}

// ---- A point in time -----------------------------------------------------------------------------------------------

ImRc ImBackupQuery::nextOfTime()
{
    // `ahead` is the first row of the next name, left by the previous call; it is empty only at
    // the beginning or end of a pass.
    ImRc rc = ahead ? imOk : rows.next(ahead);
    while (!rc && ahead) {
        rc = chooseOfTime();
        if (rc || !chosen) continue;
        // Points to the copy in `chosen`, since the rows have already moved on to the next name.
        current = &*chosen;
        return imOk;
    }
    return rc ? rc : imEnd;
}

// Both ends count. If one version ended on Wednesday because the next was stored then, both were
// active at that moment, and the caller takes the newer.
static bool wasActive(const BackupObject& version, const Date& then)
{
    return version.inserted <= then && version.end() >= then;
}

// Chooses the version of a name that was active at the point in time. Reads all versions: imported ones may not be
// sorted by date.
ImRc ImBackupQuery::chooseOfTime()
{
    chosen.reset();
    // Copied, because `ahead` changes while the versions of this name are read.
    const StoredNames names{ahead->high, ahead->low};
    ImRc rc = imOk;
    while (!rc && ahead->high == names.high && ahead->low == names.low) {
        // Only a version newer than the one chosen so far is worth the test.
        if (wasActive(*ahead, wanted.pointInTime) && (!chosen || imIsOlder(*chosen, *ahead))) {
            rc = test(*ahead);
            if (!rc) chosen = *ahead;
            // With imNotFound the search goes on, so an older version that the reader may see can
            // still be chosen.
            if (rc && rc != imNotFound) return rc;
        }
        rc = rows.next(ahead);
    }
    if (rc && rc != imEnd) return rc;
    // The active version is in another pass, so it has to be looked up to keep both from being
    // returned for one name.
    return chosen && chosen->state == ImState::inactive ? dropIfActiveWas() : imOk;
}

// Clears `chosen` if the active version counts for the same moment, for example if it was stored
// exactly then. If it fails the test, the inactive version stays.
ImRc ImBackupQuery::dropIfActiveWas()
{
    BackupObject active = *chosen;
    ImRc rc = imResolveLongName(txn, active.node, active.fs, active.high, active.low);
    if (!rc) rc = imGetActiveBackupRow(txn, active);
    if (rc) return rc == imNoActive ? imOk : rc;
    // The lookup may have replaced a long name, but test() compares the names as they are shown.
    active.high = chosen->high;
    active.low = chosen->low;
    if (!wasActive(active, wanted.pointInTime)) return imOk;
    rc = test(active);
    if (!rc) chosen.reset();
    return rc == imNotFound ? imOk : rc;
}

// ---- Expiration ----------------------------------------------------------------------------------------------------

ImRc imGetBackupExpiration(TmTxnDesc* txn, const BackupObject& backup, Date& expires)
{
    expires = noDate;
    const bool isContents = backup.type == ImObject::tableOfContents; // expires with its image
    // These have no date of their own, and `expires` stays noDate.
    if (backup.state == ImState::active || !backup.deactivated || isContents) return imOk;
    const PolicyPointer policy = pmOpenDomain(backup.node);
    if (!policy) {
        outMsgf(INV_QRY_OPEN_DOMAIN_FAILURE, admNodeNameForId(backup.node));
        return imInternal;
    }
    std::optional<BackupDays> days;
    // The first class that has an answer counts: the version's own, then the default, then the
    // grace period. The last must have one, as `days` is used below without a test.
    for (const std::uint32_t each : {backup.managementClass, pmDefaultClass, pmGraceClass})
        if (!days) days = policy->backupDays(each);
    // A copy, because the long name is replaced for the search.
    BackupObject stored = backup;
    if (const ImRc rc = imResolveLongName(txn, stored.node, stored.fs, stored.high, stored.low)) return rc;
    ImRank rank;
    if (const ImRc rc = imRankOf(txn, stored, rank)) return rc;
    const std::uint16_t longer = std::max(days->extra, days->only);
    // With 30 days for extra versions and 60 for the only one, the only version and the last of
    // several are kept for 60 days and the others for 30. With 90 and 60, the last of several is
    // kept for 90.
    const std::uint16_t kept = rank == ImRank::only ? days->only : rank == ImRank::lastOfSeveral ? longer : days->extra;
    if (kept != pmNoLimit) expires = addDays(*backup.deactivated, kept);
    return imOk;
}

// ---- Reading the data ----------------------------------------------------------------------------------------------

ImRc imGetRtrvOrder(TmTxnDesc* txn, std::uint64_t id, BfOrder& order, BfOrders* known)
{
    order = {};
    if (options.sharedObjects) {
        StoredObject object;
        if (const ImRc rc = imGetObject(txn, id, object)) return rc;
        // The data are stored under the id of the other object, so the order is looked up there.
        // Zero or no value means that the object has its own data.
        if (object.sharesWith.value_or(0)) id = *object.sharesWith;
    }
    const BfRc rc = known ? known->find(txn, id, order) : bfGetRtrvOrder(txn, id, order);
    const ImRc answer = imRcOf(rc);
    if (answer == imInternal)
        outDiagf(HERE, "Error %d getting retrieve order for object %s.", rc, smFormatId(id).c_str());
    // An object without an order is no error; the caller gets the empty one set above.
    return answer == imNotFound ? imOk : answer;
}

static ImRc testVersion(TmTxnDesc* txn, const ImReader& reader, std::uint64_t id, BackupObject& backup)
{
    if (const ImRc rc = imGetBackupRow(txn, id, backup)) return rc;
    // `backup` is filled in already, and imRtrv relies on this to see whether an expired version
    // is a base.
    if (imHasExpired(backup)) return imNotFound;
    // Needed before the test of the rights, which gets the row with its full names.
    if (const ImRc rc = imFetchLongName(txn, backup.node, backup.fs, backup.high, backup.low)) return rc;
    std::optional<AccessRule> granted;
    return imTestRetrieve(txn, reader, backup, granted);
}

// A base is readable as long as one of its differences is.
ImRc imRtrv(TmTxnDesc* txn, const ImReader& reader, std::uint64_t id)
{
    BackupObject backup, delta;
    const ImRc failed = testVersion(txn, reader, id, backup);
    // Only a base that is missing or expired goes on to its differences; a refusal for lack of
    // rights is final.
    if (failed != imNotFound || !(imGetGroupMap(backup) & imDeltaLeader)) return failed;
    TbRc rc;
    for (const GroupMember& row : groupMembers.scan(txn, rc, backup.node, backup.fs, id, ImGroup::delta)) {
        const ImRc missing = testVersion(txn, reader, row.member, delta);
        // Zero means that this difference is readable, and so is the base. A missing or forbidden
        // one only leads to the next; other errors end the search.
        if (missing != imNotFound && missing != imNotAuthorized) return missing;
    }
    return rc ? imTableRc(HERE, rc) : imNotFound;
}

// Expiration: objects that policy no longer keeps are deleted with their data.
#include <random>

#include "bitfile/bf.h"
#include "bitfile/bftables.h"
#include "db/icvolhist.h"
#include "device/pvrclass.h"
#include "inventory/imarchive.h"
#include "inventory/imchange.h"
#include "inventory/imexpire.h"
#include "inventory/imgroups.h"
#include "inventory/imids.h"
#include "inventory/imretention.h"
#include "inventory/inventoryfixture.h"
#include "platform/clock.h"
#include "policy/policy.h"
#include "session/verbs/verb.h"
#include "session/volumes/virtualvolume.h"
#include "session/volumes/volumesession.h"
#include "storage/ss.h"
#include "support/objects.h"
#include "support/server.h"

namespace
{
constexpr std::int64_t day = 24 * 3600;
constexpr std::uint64_t bytesOfEach = 300;

// One version as both sides of the year test see it, the model and the tables. An empty since
// means that the retention has not begun: the version is active, or it is an archive that still
// waits for its event.
struct Version {
    std::uint64_t id = 0;
    Date inserted{};
    std::optional<Date> since{}; // begin of its retention; noDate: deleted by its client, or too many versions
    std::uint32_t classId = 0;
    bool isActive = false, isHeld = false;
    friend bool operator==(const Version&, const Version&) = default;
    // True for an inactive version with a real begin of retention. Versions with noDate are only
    // waiting for the next run, so they no longer count towards a version limit.
    bool isKept() const { return !isActive && since && !since->isNone(); }
};
// GoogleTest finds this by its name and prints readable versions when two maps differ. The begin
// is shown as whole days, and -1 stands for a retention that has not begun.
void PrintTo(const Version& version, std::ostream* out)
{
    *out << version.id << " of class " << version.classId << (version.isActive ? ", active" : "") << ", since "
         << (version.since ? dateToTime(*version.since) / day : -1);
}
using Versions = std::map<std::uint64_t, Version>;

// Gives each test a storage pool, short ways to create objects, and a run that is awaited. Tests
// create objects through ordinary changes, or through mark() when policy shall not matter, move
// the clock with pass(), call expire() and then ask exists() or count rows.
class ExpirationTest : public Inventory
{
protected:
    // The storage and bitfile layers must be up before the volume can be defined. Note that fs is
    // a member with an initializer, so the filespace is added even before this body runs.
    ExpirationTest()
    {
        EXPECT_EQ(ssInit(), 0);
        EXPECT_EQ(bfInitVars(), 0);
        VolumeRequest volume{engine.makeVolume("pool", 33), "BACKUPPOOL", "ADMIN"};
        EXPECT_EQ(commit([&](TmTxnDesc* txn) { return ssDefineVolume(txn, volume) ? admInternal : admOk; }), admOk);
        testing::internal::CaptureStderr(); // hides the messages of a whole year
    }
    // Ends the capture that the constructor began and sets the clock back by all that pass() has
    // added, so that the next test starts from the real time. Expiration ends before the bitfile
    // and storage layers that it deletes from.
    ~ExpirationTest() override
    {
        testing::internal::GetCapturedStderr();
        clockPass(-passed);
        imEndExpiration();
        bfHalt();
        ssHalt();
    }
    // Moves the clock and remembers by how much, which lets the destructor undo it. A test that
    // moves the clock in another way has to set it back itself.
    void pass(std::int64_t seconds)
    {
        clockPass(seconds);
        passed += seconds;
    }

    // Adds a management class and its two copy groups to the active policy set in one transaction.
    // The class name follows from the id, so 101 becomes CLASS101, and WhatOthersNeedStaysWithThem
    // relies on that name to remove it.
    static void define(std::uint32_t id, const CopyGroup& backup, const CopyGroup& archive)
    {
        EXPECT_EQ(commit([&](TmTxnDesc* txn) {
                      const std::string name = "CLASS" + std::to_string(id);
                      int rc = managementClasses.insert(txn, {"STANDARD", pmActiveSet, name, id});
                      // The groups are copied because the loop fills in their keys. After a first
                      // error the other inserts are skipped and rc keeps that error for the check
                      // below.
                      for (CopyGroup group : {backup, archive}) {
                          group.domain = "STANDARD";
                          group.set = pmActiveSet;
                          group.className = name;
                          group.classId = id;
                          if (!rc) rc = copyGroups.insert(txn, group);
                      }
                      EXPECT_EQ(rc, 0);
                      return admOk;
                  }),
                  admOk);
    }

    // Sleeps until no run is active. The flag is read under the same mutex that the wait releases,
    // and it is tested again after each wakeup because a wakeup alone proves nothing.
    static void waitForEnd()
    {
        const Locked lock(IMV->mutex);
        while (IMV->expirationRuns) IMV->expirationChanges.wait(IMV->mutex);
    }
    // Starts a run and returns without waiting for it, so that a test can take locks, cancel or
    // move the clock meanwhile. The return code is passed on because a second start is expected to
    // fail.
    static ProcRc begin(const ImExpiration& wanted = {.isQuiet = true})
    {
        ProcessNumber process = 0;
        return imBeginExpiration(wanted, process);
    }
    // Starts a run and waits for its end. If the start fails, ASSERT_EQ leaves this function at
    // once, so nothing waits for a run that never began.
    static void expire(const ImExpiration& wanted = {.isQuiet = true})
    {
        ASSERT_EQ(begin(wanted), procOk);
        waitForEnd();
    }
    // Without a restart row the result comes from a row with its defaults, and the tests take that
    // as no position. Other errors of the fetch fail the test.
    static std::optional<std::string> position() // where an interrupted run has stopped
    {
        TmTxn txn(HERE);
        ExpirationRestart row;
        const TbRc rc = expirationRestarts.fetch(txn, row);
        EXPECT_TRUE(rc == tbOk || rc == tbNotFound);
        return row.position;
    }

    // Stores a backup version through the same changes that a client session uses, so an active
    // version of the same name is replaced and version limits apply. With 0 bytes no data is
    // written, which is enough for tests that only look at the inventory. Members of a delta group
    // get the type fileDelta.
    std::uint64_t backup(const std::string& name, std::uint32_t classId, std::uint64_t bytes = bytesOfEach,
                         const ImMembership& group = {}) const
    {
        const ImObject type = group.type == ImGroup::delta ? ImObject::fileDelta : ImObject::file;
        ImBackupInsert insert{{node, fs, type, "/dir", name, 1}};
        EXPECT_EQ(imAssignObjId(insert.id), imOk);
        insert.group = group;
        insert.size = bytes;
        insert.managementClass = classId;
        change(insert);
        if (bytes) storeData({insert.id}, bytes);
        return insert.id;
    }
    // Only files get a size and data here; a directory is nothing but its inventory entry.
    std::uint64_t archive(const std::string& high, const std::string& low, std::uint32_t classId,
                          ImObject type = ImObject::file) const
    {
        ImArchiveInsert insert{{node, fs, type, high, low, 1}};
        EXPECT_EQ(imAssignObjId(insert.id), imOk);
        insert.managementClass = classId;
        if (type == ImObject::file) insert.size = bytesOfEach;
        change(insert);
        if (insert.size) storeData({insert.id}, insert.size);
        return insert.id;
    }
    // Applies one change in a transaction of its own. A test that wants several changes applied
    // together has to fill its own ImChanges, as the year test does.
    void change(ImChange change) const
    {
        ImChanges changes({node, "", pmOpenDomain(node)});
        changes.add(std::move(change));
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return changes.apply(txn); }), imOk);
    }
    void gone(const std::string& name) const
    {
        change(ImBackupDeactivate{{node, fs, ImObject::file, "/dir", name, 1}});
    }
    // Inserts the row as it would look after a limit was exceeded: inactive, with noDate as its
    // deactivation. Such a version is due in the next run whatever its class says, so tests about
    // the run itself need no policy.
    std::uint64_t mark(std::uint32_t in) const // a version beyond the limit
    {
        return store(BackupObject{node, in, ImState::inactive, ImObject::file, "/dir", "/file", 1, 0, {}, noDate});
    }
    // Any result but imOk counts as absent, so an error in the lookup looks like a deleted object
    // too.
    static bool exists(std::uint64_t id)
    {
        StoredObject object;
        return done([&](TmTxnDesc* txn) { return imGetObject(txn, id, object); }) == imOk;
    }
    // The cast cuts off the fraction, so anything below one percent reads as 0. The year test
    // therefore counts the segments as well.
    static int usedPct()
    {
        TmTxn txn(HERE);
        SpaceStatus status;
        StoragePool pool{"BACKUPPOOL"};
        EXPECT_EQ(ssFindPool(txn, pool), ssOk);
        EXPECT_EQ(ssGetPoolStatus(txn, pool, status), ssOk);
        return static_cast<int>(status.usedPct);
    }

    const std::uint32_t fs = add("/home");

private:
    std::int64_t passed = 0;
};

// ---- A year --------------------------------------------------------------------------------------------------------

struct Rules {
    std::uint16_t existing, deleted, extra, only, days;
    std::optional<std::uint16_t> least{}; // set: the days begin with an event
};
// The classes mix small limits, no limits, unlimited days and 0 days. An archive of class 101
// stays 15 days after its event but at least 40 days after it was stored: with the event on day 10
// it goes after day 40, not after day 25. No id may be 0, because the model uses 0 for no class.
const std::map<std::uint32_t, Rules> classes{{100, {3, 2, 5, 20, 10}},
                                             {101, {pmNoLimit, pmNoLimit, 30, 7, 15, 40}},
                                             {102, {4, 1, pmNoLimit, 25, pmKeepForever}},
                                             {103, {2, 3, 9, pmNoLimit, 0}}};

// The comparison is strict, so a retention is not yet over at the very moment it ends. Since the
// year test runs expiration half a day after it stores, 5 days begun on day 10 are over in the run
// of day 15, and 0 days are over in the run of the same day.
bool isOver(const Date& since, std::uint16_t days, std::uint16_t forever)
{
    return days != forever && addDays(since, days) < localDate();
}

// A second, much simpler implementation of the policy rules, kept in memory. store() and remove()
// apply the version limits at once, as the server does, while expire() applies the days. The test
// makes each change on both sides and compares them after each run.
class YearModel // knows what policy keeps
{
public:
    // A new version deactivates the active one. If that one was of another class, all kept
    // versions of the file move to the new class; if there was no active version, the old ones
    // keep theirs. The active version takes one place of the limit: with 3 existing versions, 2
    // inactive ones may stay.
    void store(const std::string& name, const Version& version)
    {
        Versions& all = files[name];
        const std::uint32_t before = deactivate(all, version.inserted);
        for (auto& [id, old] : all)
            if (old.isKept() && before && before != version.classId) old.classId = version.classId;
        all[version.id] = version;
        limit(all, classes.at(version.classId).existing - 1);
    }
    // Returns whether there was an active version, so the caller sends a deactivation to the
    // server only when it has something to deactivate. From now on the smaller or larger limit for
    // deleted files counts, without a place for an active version.
    bool remove(const std::string& name, const Date& date)
    {
        Versions& all = files[name];
        const std::uint32_t classId = deactivate(all, date);
        if (classId) limit(all, classes.at(classId).deleted);
        return classId;
    }
    // A hold outweighs everything, even a deletion by the client, and an archive whose event has
    // not come stays too. Otherwise noDate goes at once, and a real begin needs its days to be
    // over, for event classes also the least days since the insertion.
    void expire()
    {
        for (auto& [name, all] : files) expire(all);
        std::erase_if(archives, [](const auto& entry) {
            const Version& one = entry.second;
            const Rules& rules = classes.at(one.classId);
            if (one.isHeld || !one.since) return false;
            return one.since->isNone() || (isOver(*one.since, rules.days, pmKeepForever) &&
                                           (!rules.least || isOver(one.inserted, *rules.least, pmKeepForever)));
        });
    }

    std::map<std::string, Versions> files{};
    Versions archives{};

private:
    // Stops at the first active version, which is enough because a file has at most one. Its
    // retention begins on the given date, the day of the new version or of the deletion.
    static std::uint32_t deactivate(Versions& all, const Date& date) // class of the deactivated version; 0: none
    {
        for (auto& [id, version] : all)
            if (std::exchange(version.isActive, false)) {
                version.since = date;
                return version.classId;
            }
        return 0;
    }
    // The map is ordered by id, so the oldest kept versions get noDate first. With three kept
    // versions and a limit of 2 only the lowest id is marked. There is no special case for
    // pmNoLimit: the constant has to be larger than any number of versions that the test creates.
    static void limit(Versions& all, int most) // older versions have lower ids
    {
        auto kept = std::count_if(all.begin(), all.end(), [](const auto& entry) { return entry.second.isKept(); });
        for (auto& [id, version] : all)
            if (version.isKept() && kept > most) {
                version.since = noDate;
                kept--;
            }
    }
    // Takes away what is marked, then judges the others by their days. Which days count depends on
    // what is still there, so the order of deletions matters: versions go by class and, since the
    // sort is stable, by age within a class.
    static void expire(Versions& all)
    {
        std::erase_if(all, [](const auto& entry) { return entry.second.since && entry.second.since->isNone(); });
        std::vector<Version> inOrder;
        // Copies are collected because the loop below erases from the map.
        for (const auto& [id, version] : all)
            if (!version.isActive) inOrder.push_back(version);
        std::stable_sort(inOrder.begin(), inOrder.end(),
                         [](const Version& a, const Version& b) { return a.classId < b.classId; });
        for (const Version& version : inOrder) {
            const Rules& rules = classes.at(version.classId);
            // Looked up anew for each version, since earlier rounds may have erased some. The map
            // cannot be empty here, as the version being judged is still in it.
            const Version& newest = all.rbegin()->second;
            // Older versions, and all inactive ones beside an active one, get the extra days. The
            // newest version of a deleted file gets the longer of both periods while others
            // remain, and the only days once it is alone. For class 101 that means 30 days at
            // first, but 7 as soon as the older ones are gone.
            const std::uint16_t days = newest.isActive || newest.id != version.id ? rules.extra
                                       : all.size() == 1                          ? rules.only
                                                                                  : std::max(rules.extra, rules.only);
            if (isOver(*version.since, days, pmNoLimit)) all.erase(version.id);
        }
    }
};

// Makes random changes on the server and in the model for 365 days and compares all rows after
// each daily run. At the end every retention is cut short, and nothing may be left in the tables
// or the pool.
TEST_F(ExpirationTest, LeavesExactlyWhatPolicyKeepsOnEveryDayOfAYear)
{
    const unsigned seed = std::random_device()();
    // A failure prints the seed; putting it in place of the random one repeats the same choices.
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    for (const auto& [id, rules] : classes) {
        CopyGroup backup, archive;
        backup.versionsExisting = rules.existing;
        backup.versionsDeleted = rules.deleted;
        backup.extraDays = rules.extra;
        backup.onlyDays = rules.only;
        archive.type = CopyType::archive;
        archive.archiveDays = rules.days;
        archive.beginsWithEvent = rules.least.has_value();
        archive.leastDays = rules.least;
        define(id, backup, archive);
    }

    YearModel model;
    // Changes one archive on the server and in the model alike. One time in three it sets or
    // releases a hold; otherwise a retention that has not begun either begins or is skipped in
    // favour of a deletion, and one that runs already is always deleted. Held and deleted archives
    // are left alone. The lambda changes the model while it runs, so it has to run just once.
    const auto changeArchive = [&](Version& one) {
        const ImRequester who{.node = node, .policy = pmOpenDomain(node), .date = localDate()};
        const auto apply = [&](TmTxnDesc* txn) {
            if (random() % 3 == 0) return imSetArchiveHold(txn, one.id, one.isHeld = !one.isHeld, {});
            if (one.isHeld || (one.since && one.since->isNone())) return imOk;
            one.since = random() % 2 && !one.since ? localDate() : noDate;
            return one.since->isNone() ? imDeleteArchive(txn, who, one.id) : imUpdateArchiveRetInit(txn, who, one.id);
        };
        EXPECT_EQ(done(apply), imOk);
    };
    // Puts backups and archives into one map, which works because object ids are not shared
    // between them. A hold that is null and one that is 0 both count as not held.
    const auto expectAll = [&] {
        Versions found, wanted = model.archives;
        TmTxn txn(HERE);
        TbRc rc;
        for (const BackupObject& row : backupObjects.scan(txn, rc))
            found[row.id] = {row.id, row.inserted, row.deactivated, row.managementClass, row.state == ImState::active};
        for (const ArchiveObject& row : archiveObjects.scan(txn, rc)) {
            std::optional<Date> since;
            if (!row.retention.isNull()) since = row.retention.date();
            found[row.id] = {row.id, row.inserted, since, row.managementClass, false, row.hold.value_or(0) != 0};
        }
        for (const auto& [name, all] : model.files) wanted.insert(all.begin(), all.end());
        EXPECT_EQ(found, wanted);
    };

    const auto anyClass = [&] {
        return std::next(classes.begin(), static_cast<long>(random() % classes.size()))->first;
    };
    // Ends with the first day that fails, since later days would only repeat the difference.
    for (int today = 0; today < 365 && !HasFailure(); today++) {
        SCOPED_TRACE("day " + std::to_string(today));
        const Date now = localDate();
        ImChanges changes({node, "", pmOpenDomain(node), now});
        std::vector<std::uint64_t> ids;
        // Works for backups and archives. It only adds to the day's changes; the ids are gathered
        // so that the data can be stored in one go after the changes are applied.
        const auto store = [&](auto insert, std::uint32_t classId) {
            EXPECT_EQ(imAssignObjId(insert.id), imOk);
            insert.size = bytesOfEach;
            insert.managementClass = classId;
            ids.push_back(insert.id);
            changes.add(insert);
            return insert.id;
        };
        // Each file gets a new version with a chance of one in four, else a deletion with a chance
        // of one in fifteen. The model is asked last, because remove() already changes it.
        for (int i = 0; i < 8; i++) {
            const std::string name = "/" + std::to_string(i);
            const ImObjectDesc file{node, fs, ImObject::file, "/dir", name, 1};
            const std::uint32_t classId = anyClass();
            if (random() % 4 == 0)
                model.store(name, {store(ImBackupInsert{file}, classId), now, {}, classId, true});
            else if (random() % 15 == 0 && model.remove(name, now))
                changes.add(ImBackupDeactivate{file});
        }
        if (random() % 2) {
            const std::uint32_t classId = anyClass();
            const std::uint64_t id = store(ImArchiveInsert{{node, fs, ImObject::file, "/dir", "/a", 1}}, classId);
            Version& one = model.archives[id] = {id, now, {}, classId};
            // Classes with an event leave since empty until changeArchive() begins the retention;
            // for the others it begins with the insertion.
            if (!classes.at(classId).least) one.since = now;
        }
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return changes.apply(txn); }), imOk);
        storeData(ids, bytesOfEach);
        if (!model.archives.empty())
            changeArchive(
                std::next(model.archives.begin(), static_cast<long>(random() % model.archives.size()))->second);
        pass(day / 2); // so that no retention ends at just this time
        expire();
        model.expire();
        expectAll();
        // A run that reaches its end must leave no place to go on from.
        EXPECT_FALSE(position());
        pass(day / 2);
    }

    // Proves that there was data at all, without which the zero counts at the end would mean
    // nothing.
    EXPECT_GT(count(diskFileSegments), 0u);
    for (auto& [name, all] : model.files)
        if (model.remove(name, localDate())) gone(name);
    // Cuts all periods to one day in the active policy. The least days are removed too, or
    // archives of class 101 would stay for up to 40 days.
    EXPECT_EQ(commit([&](TmTxnDesc* txn) {
                  TbRc rc;
                  for (CopyGroup group : copyGroups.scan(txn, rc, "STANDARD", pmActiveSet)) {
                      group.extraDays = group.onlyDays = group.archiveDays = 1;
                      group.leastDays.reset();
                      EXPECT_EQ(copyGroups.update(txn, group, &CopyGroup::extraDays, &CopyGroup::onlyDays,
                                                  &CopyGroup::archiveDays, &CopyGroup::leastDays),
                                0);
                  }
                  return admOk;
              }),
              admOk);
    // The hold is released before the retention begins, and an error in the first step prevents
    // the second. This also starts those archives whose event never came.
    for (const auto& archive : model.archives)
        EXPECT_EQ(done([&, id = archive.first](TmTxnDesc* txn) {
                      const ImRc rc = imSetArchiveHold(txn, id, false, {});
                      return rc ? rc : imInitArchiveRetention(txn, id, {});
                  }),
                  imOk);
    // Two days are clearly more than the one day of retention, so the strict comparison cannot
    // keep anything back.
    pass(2 * day);
    expire();
    // The counts are unsigned, so their sum is zero only if each table is empty.
    EXPECT_EQ(count(storedObjects) + count(backupObjects) + count(archiveObjects) + count(expiringObjects), 0u);
    EXPECT_EQ(count(diskFileSegments), 0u);
    EXPECT_EQ(usedPct(), 0);
}

// ---- Single cases --------------------------------------------------------------------------------------------------

TEST_F(ExpirationTest, WhatOthersNeedStaysWithThem)
{
    CopyGroup kept, archives;
    archives.type = CopyType::archive;
    archives.archiveDays = 5;
    kept.versionsExisting = kept.versionsDeleted = 9;
    kept.extraDays = kept.onlyDays = 5;
    define(100, kept, archives);
    define(101, kept, archives);
    const std::uint64_t base = backup("/base", 100, 0), other = backup("/other", 100, 0);
    gone("/base");
    gone("/other");
    // Ties the base to a delta member by a bare row. The two files are otherwise alike, so only
    // this row can explain why /base stays and /other goes.
    EXPECT_EQ(done([&](TmTxnDesc* txn) {
                  return imTableRc(HERE, groupMembers.insert(txn, {node, fs, base, ImGroup::delta, 999}));
              }),
              imOk);
    const std::uint64_t directory = archive("/a", "/b", 100, ImObject::directory),
                        empty = archive("/a", "/c", 100, ImObject::directory);
    pass(3 * day);
    // The directory /a/c- merely begins with the name /a/c. Its file must not keep the empty
    // directory /a/c alive, as a comparison of prefixes would do.
    const std::uint64_t file = archive("/a/b", "/file", 100), lost = archive("/a/c-", "/file", 101);
    EXPECT_EQ(commit([](TmTxnDesc* txn) {
                  EXPECT_EQ(managementClasses.remove(txn, {"STANDARD", pmActiveSet, "CLASS101"}), 0);
                  return admOk;
              }),
              admOk);
    // Now the directories are 6 days old and the files 3, with 5 days allowed. The first run
    // leaves directories out, so the empty one goes only in the second.
    pass(3 * day);
    expire({.isQuiet = true, .skipsDirectories = true});
    EXPECT_TRUE(exists(empty));
    expire();
    EXPECT_TRUE(exists(base) && exists(directory) && exists(file) && exists(lost));
    EXPECT_FALSE(exists(other) || exists(empty));
    // The file is now 6 days old as well. It takes two runs: the first deletes the file, and only
    // then does nothing need its directory any more.
    pass(3 * day);
    expire();
    expire();
    EXPECT_FALSE(exists(directory) || exists(file));
    EXPECT_TRUE(exists(lost)); // kept for the days of the default class
}

// The group is deleted in pieces. Meanwhile its leader gets a new expiration entry, which the run has already passed.
TEST_F(ExpirationTest, ALargeGroupGoesInOneRun)
{
    CopyGroup kept, archives;
    archives.type = CopyType::archive;
    kept.extraDays = kept.onlyDays = 5;
    define(100, kept, archives);
    const std::uint64_t leader = backup("/group", 100, 0), other = backup("/other", 100, 0);
    gone("/group");
    EXPECT_EQ(
        done([&](TmTxnDesc* txn) {
            ImRc rc = imOk;
            // The 2500 members are only rows of the group without objects behind them, which makes
            // the group large at little cost.
            for (std::uint64_t member = 0; !rc && member < 2500; member++)
                rc = imSetGroupMembers(txn, {node, fs, 1'000'000 + member}, ImObject::file, leader, ImGroup::peer);
            return rc;
        }),
        imOk);
    pass(6 * day);
    expire();
    EXPECT_FALSE(exists(leader));
    EXPECT_TRUE(exists(other));
    // Neither members, nor the leader's entry, nor the new expiration entry may be left after this
    // single run.
    EXPECT_EQ(count(groupMembers) + count(groupLeaders) + count(expiringObjects), 0u);
}

// A client that stores complete groups does not deactivate a member that the new group lacks.
TEST_F(ExpirationTest, ActiveMembersGoWithAnOldGroupUnlessItsLeaderWasStoredAlone)
{
    CopyGroup kept, archives;
    archives.type = CopyType::archive;
    kept.versionsExisting = 1;
    kept.versionsDeleted = 0;
    define(100, kept, archives);
    const auto add = [this](const std::string& name, std::uint64_t leader) {
        return backup(name, 100, 0, {ImGroup::peer, leader});
    };
    // The second /group puts the first one beyond the limit. Its member /a is still active, but no
    // later group has it, so it must go with its old leader.
    const std::uint64_t first = add("/group", 0), lacking = add("/a", first);
    const std::uint64_t leader = add("/group", 0), old = add("/b", leader), active = add("/c", leader);
    expire();
    EXPECT_FALSE(exists(first) || exists(lacking));
    EXPECT_TRUE(exists(leader) && exists(old) && exists(active));

    // Here /b and /group come back without a group, and /group is then deleted. The old group
    // goes, but /c stays active until its own deactivation further down.
    backup("/b", 100, 0);
    backup("/group", 100, 0);
    gone("/group");
    expire();
    EXPECT_FALSE(exists(leader) || exists(old));
    EXPECT_TRUE(exists(active));
    EXPECT_EQ(count(groupMembers) + count(groupLeaders) + count(expiringObjects), 0u);
    gone("/c");
    expire();
    EXPECT_FALSE(exists(active));

    // The counterpart: the leader belongs to a group when it is deactivated, so its active member
    // goes with it.
    const std::uint64_t deleted = add("/group", 0), member = add("/c", deleted);
    gone("/group");
    expire();
    EXPECT_FALSE(exists(deleted) || exists(member));
}

// A client may delete a group that it has just stored. Then the versions that the group replaced
// must be active again, and members that both groups share must survive.
TEST_F(ExpirationTest, AGroupThatItsClientGivesUpGivesBackTheOneBefore)
{
    CopyGroup kept, archives;
    archives.type = CopyType::archive;
    kept.versionsExisting = 3;
    define(100, kept, archives);
    const auto add = [this](const std::string& name, std::uint64_t leader) {
        return backup(name, 100, 0, {ImGroup::peer, leader});
    };
    const std::uint64_t old = add("/e", 0), shared = add("/c", old);
    // From here on this set holds the ids that have to be active after the newer group is given
    // up. It grows only by versions that do not depend on that group.
    std::set<std::uint64_t> active{old, shared, add("/a", old), add("/d", old)};
    const std::uint64_t base = backup("/f", 100, 0), delta = backup("/f", 100, 0, {ImGroup::delta, base, old});
    active.insert(base);
    change(ImBackupDelete{delta}); // the group keeps the difference
    expire();
    const std::uint64_t leader = add("/e", 0);
    const std::uint64_t inner = add("/inner", 0);
    active.insert(add("/left", inner));
    change(ImGroupAssign{.leader = leader, .members = {inner}});
    active.insert(backup("/inner", 100, 0)); // alone: its group is none any more
    add("/d", leader);
    add("/a", leader);
    add("/new", leader);
    // The unchanged /c becomes a member of the new group as well, without a new version. Deleting
    // the new leader must not take it away from the old group.
    change(ImGroupAssign{.leader = leader, .members = {shared}});
    change(ImBackupDelete{leader});
    const auto found = [this] {
        std::set<std::uint64_t> ids;
        const TmTxn txn(HERE);
        TbRc rc;
        for (const BackupObject& row : backupObjects.scan(txn, rc, node, fs, ImState::active)) ids.insert(row.id);
        return ids;
    };
    // Compared before and after a run: the earlier versions are back at once, and expiration must
    // not touch them afterwards.
    EXPECT_EQ(found(), active);
    expire();
    EXPECT_EQ(found(), active);
    // Only one row beyond the active ones may remain, so the versions of the abandoned group are
    // really deleted and not just inactive.
    EXPECT_EQ(count(backupObjects), active.size() + 1);

    const std::uint64_t large = add("/e", 0); // does not fit into one transaction
    add("/d", large);
    add("/a", large);
    // The room of 1 makes this call stop partway. The next run has to finish the group and bring
    // the earlier versions back.
    std::uint32_t deleted = 0, room = 1;
    EXPECT_EQ(done([&](TmTxnDesc* txn) {
                  return imDeleteDependents(txn, {node, fs, large}, false, deleted, room);
              }),
              imOk);
    expire();
    EXPECT_EQ(found(), active);
}

// The limit is applied when a version is stored, not by the run. A version that an open restore
// may still read is spared at that moment and is caught by the next backup.
TEST_F(ExpirationTest, AVersionThatARestoreCanNeedIsNotOneTooMany)
{
    CopyGroup kept, archives;
    archives.type = CopyType::archive;
    kept.versionsExisting = 2;
    define(100, kept, archives);
    RestoreSession restore{node, fs};
    restore.stamp = restore.pointInTime = localDate();
    const std::uint64_t oldest = backup("/a", 100, 0);
    backup("/a", 100, 0);
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return restoreSessions.insert(txn, restore) ? imInternal : imOk; }), imOk);
    backup("/a", 100, 0);
    // The restore is gone before the run, so the oldest version survives only because it was never
    // marked.
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return restoreSessions.remove(txn, restore) ? imInternal : imOk; }), imOk);
    expire();
    EXPECT_TRUE(exists(oldest));
    backup("/a", 100, 0);
    expire();
    EXPECT_FALSE(exists(oldest));
}

// The three archives have the same paths and differ in their descriptions. A file must keep the
// directories of its own archive, not those of another.
TEST_F(ExpirationTest, EachArchiveOfATreeKeepsItsOwnDirectories)
{
    CopyGroup kept, archives;
    archives.type = CopyType::archive;
    archives.archiveDays = 5;
    define(100, kept, archives);
    const auto store = [&](const std::string& description) {
        std::vector<std::uint64_t> ids;
        const auto add = [&](ImObject type, const std::string& high, const std::string& low) {
            ImArchiveInsert insert{{node, fs, type, high, low, 1}};
            EXPECT_EQ(imAssignObjId(insert.id), imOk);
            insert.managementClass = 100;
            insert.description = description;
            change(insert);
            ids.push_back(insert.id);
        };
        add(ImObject::directory, "/a", "/b");
        for (const char* const low : {"/c", "/d"}) add(ImObject::directory, "/a/b", low);
        add(ImObject::file, "/a/b/d", "/file");
        return ids;
    };
    // Gives one digit per object in the order of storing: /a/b, /a/b/c, /a/b/d and the file.
    const auto areThere = [](const std::vector<std::uint64_t>& ids) {
        std::string there;
        for (const std::uint64_t id : ids) there += exists(id) ? '1' : '0';
        return there;
    };
    const auto first = store("first"), second = store("second");
    pass(3 * day);
    const auto third = store("third");
    // Holds only the file of the second archive. Its directories are 6 days old like those of the
    // first, so whatever stays of them stays because of this file.
    EXPECT_EQ(commit([&](TmTxnDesc* txn) {
                  EXPECT_EQ(imSetArchiveHold(txn, second.back(), true, {}), imOk);
                  return admOk;
              }),
              admOk);
    pass(3 * day);
    expire();
    expire(); // for the directories
    EXPECT_EQ(areThere(first), "0000");
    // The held file lies in /a/b/d, which keeps that directory and /a/b above it. /a/b/c has
    // nothing in it and goes.
    EXPECT_EQ(areThere(second), "1011");
    EXPECT_EQ(areThere(third), "1111");
}

// For volumes of another server the days of a class do not decide, but the mark that this server
// has left in the object's info, together with the grace of the filespace.
TEST_F(ExpirationTest, OtherServersSayWhatTheyNoLongerNeed)
{
    EXPECT_EQ(commit([](TmTxnDesc* txn) {
                  return admRegisterNode(txn, {.name = "SERVER2", .password = "secret", .type = NodeType::server});
              }),
              admOk);
    Filespace volumes{admGetNodeId("SERVER2").value_or(0)};
    volumes.name = "/volumes";
    volumes.type = imServerFsType;
    volumes.info = std::string("\x01\x00\x00\x00\x05", 5); // days of grace
    volumes.localPolicy = 1;
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imAddFs(txn, volumes); }), imOk);
    const Date now = localDate();
    // Builds the info with the state in byte 10 and the date of the mark from byte 34 on; 0 days
    // stands for an object that is not marked. The retention began 900 days ago, so age alone
    // would not save any of them.
    const auto keep = [&](const std::string& name, int markedDaysAgo) {
        std::string info(45, '\0');
        info[0] = 1;
        info[10] = markedDaysAgo ? 1 : 2;
        smDateToVerb(addDays(now, -markedDaysAgo), std::as_writable_bytes(std::span(info)).data() + 34);
        ArchiveObject row{volumes.node, volumes.id, ImObject::file, "FILES/", name, 1, 0, addDays(now, -900)};
        row.info = name == "strange" ? "?" : info;
        row.retention = row.inserted;
        return ::store(row);
    };
    // With 5 days of grace a mark of 3 days is too young and one of 6 days is old enough. The
    // object whose info cannot be read has to stay.
    const std::uint64_t needed = keep("needed", 0), fresh = keep("fresh", 3), over = keep("over", 6),
                        strange = keep("strange", 6);
    expire();
    EXPECT_TRUE(exists(needed) && exists(fresh) && exists(strange));
    EXPECT_FALSE(exists(over));
}

// Database backups go as whole series, and only those whose volumes lie on another server.
// Snapshots are left alone, and the newest series stays however old it gets.
TEST_F(ExpirationTest, OldDatabaseBackupsOnOtherServersGoButForTheNewest)
{
    pvrPutDevClass({.id = 70, .name = "FAR", .type = DeviceType::server, .server = "NOBODY", .retryMinutes = 0});
    pvrPutDevClass({.id = 71, .name = "HERE", .type = DeviceType::file});
    const auto now = static_cast<std::uint32_t>(clockSeconds());
    const auto add = [now](const char* volume, VolHistType type, std::uint32_t series, int daysAgo, const char* on) {
        VolHistRow entry;
        entry.time = now - static_cast<std::uint32_t>(daysAgo * day);
        entry.type = type;
        entry.series = series;
        entry.sequence = 1;
        entry.volume = volume;
        entry.deviceClass = on;
        EXPECT_EQ(commit([&](TmTxnDesc* txn) { return icInsertVolHist(txn, entry) ? admInternal : admOk; }), admOk);
    };
    // The first series ends 80 days ago and goes. The third begins 70 days ago, but its
    // incremental backup is just 20 days old, and that needs the full one before it.
    add("old", VolHistType::backupFull, 1, 90, "FAR");
    add("old+", VolHistType::backupIncr, 1, 80, "FAR");
    add("mine", VolHistType::backupFull, 2, 75, "HERE");
    add("long", VolHistType::backupFull, 3, 70, "FAR");
    add("long+", VolHistType::backupIncr, 3, 20, "FAR");
    add("last", VolHistType::backupFull, 4, 10, "FAR");
    add("picture", VolHistType::dbSnapshot, 1, 90, "FAR");
    const auto left = [] {
        std::set<std::string> names;
        TmTxn txn(HERE);
        TbRc rc;
        for (const VolHistRow& entry : volumeHistory.scan(txn, rc)) names.insert(entry.volume);
        return names;
    };
    expire();
    EXPECT_EQ(left(), (std::set<std::string>{"mine", "long", "long+", "last", "picture"}));
    // After 112 more days the series long is old as a whole and goes. The series last is 122 days
    // old by then and stays as the newest one.
    for (int month = 0; month < 4; month++) {
        pass(28 * day);
        expire();
    }
    EXPECT_EQ(left(), (std::set<std::string>{"mine", "last", "picture"}));
    smEndVolumeDeletions();
}

// The shared lock stops the run at the third filespace once the second is done, which makes the
// moment of the cancellation certain. The next run must begin there and not at the front.
TEST_F(ExpirationTest, ARunThatWasCancelledGoesOnThere)
{
    const std::uint32_t second = add("/second"), third = add("/third");
    const std::uint64_t done = mark(second), left = mark(third);
    EXPECT_EQ(imCancelExpiration(), ImExpirationRc::notRunning);
    {
        TmTxn reader(HERE), other(HERE);
        EXPECT_EQ(imLockFs(reader, node, third, LockMode::shared), imOk);
        EXPECT_EQ(begin(), procOk);
        // Only one run may be active at a time.
        EXPECT_EQ(begin(), procFailed);
        EXPECT_TRUE(untilTrue([&] { return !exists(done); }));
        EXPECT_EQ(imLockFs(other, node, third, LockMode::shared, false), imOk); // the waiting run blocks no readers
        EXPECT_EQ(imCancelExpiration(), ImExpirationRc::ok);
        // The end is awaited while the reader still holds its lock, so the cancellation itself
        // must wake the waiting run.
        waitForEnd();
    }
    EXPECT_TRUE(position());
    // This filespace lies before the stored position. The continued run passes it by, so its
    // version stays until a run covers it again.
    const std::uint64_t before = mark(fs);
    expire();
    EXPECT_FALSE(exists(left));
    EXPECT_TRUE(exists(before));
    EXPECT_FALSE(position());
    // A run for a range of nodes must leave other nodes alone; the second range consists of just
    // this node.
    expire({.isQuiet = true, .firstNode = node + 1, .lastNode = node + 9});
    EXPECT_TRUE(exists(before));
    expire({.isQuiet = true, .firstNode = node, .lastNode = node});
    EXPECT_FALSE(exists(before));
}

// Here an earlier filespace is locked, and the run goes on with the later one. The position it
// leaves must not point behind the filespace that was skipped.
TEST_F(ExpirationTest, AFilespaceThatIsDoneBeforeOthersDoesNotMakeTheNextRunForgetThem)
{
    const std::uint32_t second = add("/second"), third = add("/third");
    const std::uint64_t left = mark(second), done = mark(third);
    {
        TmTxn reader(HERE);
        EXPECT_EQ(imLockFs(reader, node, second, LockMode::shared), imOk);
        EXPECT_EQ(begin(), procOk);
        EXPECT_TRUE(untilTrue([&] { return !exists(done); }));
        EXPECT_EQ(imCancelExpiration(), ImExpirationRc::ok);
        waitForEnd();
    }
    EXPECT_TRUE(exists(left));
    expire();
    EXPECT_FALSE(exists(left));
}

// While the run waits for the first filespace the clock leaps 400 days ahead. The young version
// has 5 days, so it would be lost if the run judged it by the clock of that moment.
TEST_F(ExpirationTest, AClockThatGoesWrongMeanwhileCostsNothing)
{
    CopyGroup kept;
    kept.extraDays = kept.onlyDays = 5;
    define(100, kept, {.type = CopyType::archive});
    const std::uint64_t young = backup("/young", 100, 0), due = mark(fs), other = mark(add("/second"));
    gone("/young");
    {
        TmTxn reader(HERE);
        EXPECT_EQ(imLockFs(reader, node, fs, LockMode::shared), imOk);
        EXPECT_EQ(begin(), procOk);
        // Once the other filespace is done, the run has certainly begun before the clock changes.
        EXPECT_TRUE(untilTrue([&] { return !exists(other); }));
        clockJump(400 * day);
    }
    waitForEnd();
    // clockJump() is not counted in passed, so the test itself takes the jump back.
    clockJump(-400 * day);
    EXPECT_FALSE(exists(due));
    EXPECT_TRUE(exists(young));
}

// The two broken objects stay, and those before and after them must all go in the same run.
TEST_F(ExpirationTest, OneThatCannotBeDeletedKeepsNoOther)
{
    std::vector<std::uint64_t> ids;
    for (int i = 0; i < 20; i++) ids.push_back(mark(fs));
    EXPECT_EQ(done([&](TmTxnDesc* txn) { // the data of two objects is lost
                  for (const std::uint64_t id : {ids[7], ids[13]}) {
                      StoredObject object{id};
                      // The row now claims 100 bytes, though no data was ever stored for it.
                      object.size = 100;
                      EXPECT_EQ(storedObjects.update(txn, object, &StoredObject::size), 0);
                  }
                  return imOk;
              }),
              imOk);
    expire();
    for (std::size_t i = 0; i < ids.size(); i++) EXPECT_EQ(exists(ids[i]), i == 7 || i == 13) << i;
}
} // namespace

// Volumes under retention: the file of a full volume cannot be changed until a certain date.
#include <fcntl.h>
#include <sys/stat.h>

#include "accounts/serverdate.h"
#include "db/audit.h"
#include "device/pvrretention.h"
#include "platform/clock.h"
#include "storage/objects.h"
#include "storage/sequential/as_private.h"
#include "storage/sequential/asretention.h"
#include "storage/ssclass.h"
#include "support/commit.h"

namespace
{
// Checks how long volumes in a pool of write-once files stay protected, and when they are
// extended, repaired or deleted. The date is kept in the volume's row and in the file itself,
// whose write permission is gone once it is protected; the tests compare the two through rowOf and
// daysLeft. Time passes by clockJump, and a test that moves the clock moves it back by the same
// sum at its end, so that the next one starts from the usual date.
constexpr std::int64_t daySeconds = 86'400;

struct WormPool : StoredObjects {
    StoragePool pool{"WORM"};

    WormPool()
    {
        const std::string folder = engine.folder / "kept";
        EXPECT_EQ(folderMake(folder), 0);
        ClassChanges attributes;
        attributes.set(&DeviceClass::deviceType, ssClassNumber(static_cast<std::uint32_t>(DeviceType::file)));
        attributes.set(&DeviceClass::mountLimit, ssClassNumber(std::uint32_t{20}));
        // A volume takes 1'048'576 bytes. The object sizes in the tests are chosen around this
        // limit.
        attributes.set(&DeviceClass::maxCapacity, ssClassNumber(std::uint64_t{1 << 20}));
        attributes.directories = std::vector<std::string>{folder};
        EXPECT_EQ(admInit(), 0);
        set(&ServerSettings::archiveRetentionProtection, true);
        TmTxn txn(HERE);
        EXPECT_EQ(ssDefineClass(txn, "ADMIN", "FILES", attributes), ssOk);
        PoolRequest request{pool, "FILES"};
        request.pool.maxScratch = 100;
        request.pool.reclamationType = 1;
        request.give(PoolKeyword::maxScratch);
        EXPECT_EQ(ssDefinePool(txn, "ADMIN", request), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
        pool = request.pool;
        // This class has a pool of its own that hides the inherited one, and store uses the
        // inherited number. It is known only after ssDefinePool has filled the request.
        StoredObjects::pool = pool.id;
    }

    SsStored storeFor(std::uint16_t days, std::uint64_t id, std::uint64_t size) const
    {
        TmTxn txn(HERE);
        SsStored stored;
        // Must come before the data is stored, in the same transaction, for the days to apply to
        // it.
        ssKeepArchives(txn, days);
        EXPECT_EQ(store(txn, id, size, stored, size), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
        return stored;
    }
    static SequentialVolume rowOf(const SsStored& stored, std::size_t segment = 0)
    {
        TmTxn txn(HERE);
        // Segments count from 0, and at() throws if the object has fewer of them.
        SequentialVolume row{stored.segments.at(segment).volume};
        EXPECT_EQ(ssFetch(txn, sequentialVolumes, row, ssNoVol), ssOk);
        return row;
    }
    // Returns for how many days the file is still protected; -1: it can be written.
    static int daysLeft(const SequentialVolume& volume)
    {
        struct stat status;
        Date held;
        EXPECT_EQ(stat(volume.name.c_str(), &status), 0);
        EXPECT_TRUE(pvrGetArchiveRetention(volume.name, held));
        // 0222 covers the write permissions of owner, group and others. A file with mode 0400 is
        // protected, one with 0600 is not.
        return status.st_mode & 0222 ? -1 : daysBetween(held, localDate());
    }
    static int audit(bool fixes)
    {
        AuditControl control{.name = "AUDITDB", .fix = fixes, .detail = true};
        EXPECT_EQ(asAuditRetention(control), 0);
        return control.faults;
    }
    static SsRc remove(const std::string& volume)
    {
        TmTxn txn(HERE);
        return ssDeleteVolume(txn, volume);
    }
    std::uint32_t deleteOver() const
    {
        std::uint32_t deleted = 0;
        EXPECT_EQ(asDeleteEmptyWormVols(pool, nullptr, deleted), ssOk);
        return deleted;
    }
};
} // namespace

TEST_F(WormPool, KeepsAFullVolumeAsLongAsWhatIsOnIt)
{
    // 500'000 and 900'000 bytes exceed one volume, so the second object fills the first volume and
    // continues on another. Its segment 0 shares a volume with the first object, and its segment 1
    // lies on the volume still being filled.
    const SsStored shortly = storeFor(10, 1, 500'000), longer = storeFor(100, 2, 900'000);
    const SequentialVolume full = rowOf(shortly), filling = rowOf(longer, 1);
    ASSERT_EQ(longer.segments[0].volume, full.id);
    // The longest retention on the volume decides: 100 days plus 30, whatever the object with 10
    // days would allow.
    EXPECT_EQ(daysLeft(full), 130);
    // A volume that is not full must stay writable, so its file has no protection yet, though its
    // row already knows the 100 days.
    EXPECT_EQ(daysLeft(filling), -1);
    EXPECT_EQ(daysBetween(*filling.beginReclaim, localDate()), 100);

    // An empty volume stays until its file is no longer protected.
    removeAlone(shortly);
    removeAlone(longer);
    // Makes the file writable behind the server's back. The start of storage has to protect it
    // again, with the same date.
    ASSERT_EQ(chmod(full.name.c_str(), 0600), 0);
    restart([] {});
    EXPECT_EQ(daysLeft(full), 130);
    EXPECT_EQ(remove(full.name), ssPoolKeepsVolumes);
    {
        TmTxn txn(HERE);
        EXPECT_EQ(ssUpdateVolume(txn, "ADMIN", full.name, VolumeAccess::destroyed), ssOk);
    }
    clockJump(130 * daySeconds);
    EXPECT_EQ(deleteOver(), 0u); // RECLAIMDELAY is not over
    clockJump(5 * daySeconds);
    EXPECT_EQ(deleteOver(), 0u); // the server doubts the clock
    ASSERT_EQ(admAcceptServerDate(), admOk);
    // Both volumes are empty and 135 days have passed, but nothing is deleted until the new date
    // is accepted.
    EXPECT_EQ(deleteOver(), 2u);
    EXPECT_FALSE(fileExists(full.name));
    EXPECT_EQ(audit(false), 0);
    clockJump(-135 * daySeconds);
}

TEST_F(WormPool, ExtendsWhatIsWorthMoreThanItsDate)
{
    // Needs three volumes, so the first one, which rowOf returns, is full.
    const SsStored kept = storeFor(10, 1, 3'000'000);
    const SequentialVolume before = rowOf(kept);
    clockJump(13 * daySeconds);
    ASSERT_EQ(asExtendWormVols(pool.id, 60), ssOk);
    EXPECT_EQ(rowOf(kept).endReclaim, before.endReclaim); // RECLAIMDELAY is not over
    clockJump(1 * daySeconds);
    ASSERT_EQ(asExtendWormVols(pool.id, 60), ssOk);
    // Day 13 changed nothing. On day 14 the object is still stored though its 10 days are over, so
    // the file is protected for a further year and 30 days, counted from the moved date.
    EXPECT_EQ(daysLeft(rowOf(kept)), 365 + 30);
    EXPECT_EQ(audit(false), 0);
    expectWhole(1, kept);
    clockJump(-14 * daySeconds);
}

TEST_F(WormPool, FindsWrongDates)
{
    const SsStored stored = storeFor(100, 1, 1'500'000);
    const SequentialVolume full = rowOf(stored);
    SequentialVolume wrong = full;
    // Takes both dates from the row and, below, the entry made for its deletion, while the file
    // keeps its own date.
    wrong.endReclaim = wrong.beginReclaim = std::nullopt;
    {
        TmTxn txn(HERE);
        ASSERT_EQ(sequentialVolumes.replace(txn, wrong), 0);
        // The entry is looked up with the original row, since the changed one has lost its dates.
        ASSERT_EQ(reclaimDeletes.remove(txn, asDeleteOf(full)), 0);
        ASSERT_EQ(txn.end(), tmOk);
    }
    EXPECT_GT(audit(false), 0);
    // A fault that was repaired is not counted, so the fixing run reports none, and the next run
    // confirms that the repair lasted.
    EXPECT_EQ(audit(true), 0);
    EXPECT_EQ(audit(false), 0);
    EXPECT_EQ(rowOf(stored).endReclaim, full.endReclaim);

    // The file has another date than the volume's row.
    Date held;
    for (const int days : {-1, 200}) {
        // The file's access time carries its retention date; the modification time is left alone.
        const timespec times[] = {{dateToTime(addDays(localDate(), days)), 0}, {0, UTIME_OMIT}};
        ASSERT_EQ(utimensat(AT_FDCWD, full.name.c_str(), times, 0), 0);
        ASSERT_EQ(asAuditVolRetention("AUDIT VOLUME", full.id, true), ssOk);
        // The later date wins. Yesterday (-1) is too early and is raised to the 130 days needed,
        // while 200 stays, and the row takes over the file's date in both cases.
        EXPECT_EQ(daysLeft(full), std::max(days, 130));
        ASSERT_TRUE(pvrGetArchiveRetention(full.name, held));
        EXPECT_EQ(rowOf(stored).endReclaim, held);
    }
    EXPECT_EQ(audit(false), 0);
}

// An error makes a volume full, and so protects its file.
TEST_F(WormPool, WritesNothingMoreAfterAnErrorOrToAProtectedFile)
{
    const SsStored stored = storeFor(100, 1, 1000);
    // The object has just 1000 bytes, so it is the error and not the amount of data that ends
    // writing to this volume.
    asNoteError(stored.segments[0].volume, VolumeAccess::readOnly);
    EXPECT_EQ(rowOf(stored).status, AsStatus::full);
    EXPECT_EQ(daysLeft(rowOf(stored)), 130);
    expectWhole(1, stored);

    const SsStored other = storeFor(100, 2, 1000);
    // The row still says that the volume can be filled. The next store finds the file protected,
    // marks the volume full and goes to another one.
    ASSERT_EQ(chmod(rowOf(other).name.c_str(), 0400), 0);
    EXPECT_NE(storeFor(100, 3, 1000).segments[0].volume, other.segments[0].volume);
    EXPECT_EQ(rowOf(other).status, AsStatus::full);
    expectWhole(2, other);
}

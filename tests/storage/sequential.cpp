// Objects on FILE volumes.
#include <sys/stat.h>

#include <thread>

#include "db/icvolhist.h"
#include "device/pvrbegun.h"
#include "device/pvropen.h"
#include "kernel/options.h"
#include "kernel/pkthread.h"
#include "platform/clock.h"
#include "platform/filefaults.h"
#include "platform/pointcontrol.h"
#include "process/process.h"
#include "storage/objects.h"
#include "storage/sequential/assdstream.h"
#include "storage/ssclass.h"

namespace
{
constexpr std::uint64_t megabyte = 1 << 20;

// Fixture for tests that store objects in a pool of FILE volumes. The constructor defines a device
// class with two directories and 2 MB volumes, then the pool FILEPOOL on it, in one transaction.
// Tests write and read through helpers of the base, and look at the outcome in two ways: statusOf
// and volumeOf ask the database, while volumes and expectVolumes look at the files themselves.
struct FilePool : StoredObjects {
    DevClass files{1, "FILES", DeviceType::file};

    FilePool()
    {
        for (const char* const name : {"one", "two"}) files.directories.push_back((engine.folder / name));
        for (const std::string& directory : files.directories) EXPECT_EQ(folderMake(directory), 0);
        files.mountLimit = 20;
        files.capacity = 2 * megabyte;
        ClassChanges attributes;
        attributes.set(&DeviceClass::deviceType, ssClassNumber(static_cast<std::uint32_t>(files.type)));
        attributes.set(&DeviceClass::mountLimit, ssClassNumber(files.mountLimit));
        attributes.set(&DeviceClass::maxCapacity, ssClassNumber(files.capacity));
        attributes.directories = files.directories;
        TmTxn txn(HERE);
        EXPECT_EQ(ssDefineClass(txn, "ADMIN", files.name, attributes), ssOk);
        PoolRequest request{StoragePool{"FILEPOOL"}, files.name};
        request.pool.maxScratch = 100;
        request.give(PoolKeyword::maxScratch);
        EXPECT_EQ(ssDefinePool(txn, "ADMIN", request), ssOk);
        pool = request.pool.id;
        EXPECT_EQ(txn.end(), tmOk);
    }

    // Both keywords are given at each call, so leaving out the second argument sets the delay of
    // reuse back to 0 days. A test that has set a delay loses it with its next plain call.
    static void setScratch(std::uint32_t most, std::uint32_t reuseDelayDays = 0)
    {
        PoolRequest request{StoragePool{"FILEPOOL"}};
        request.pool.maxScratch = most;
        request.pool.reuseDelayDays = reuseDelayDays;
        request.give(PoolKeyword::maxScratch);
        request.give(PoolKeyword::reuseDelay);
        TmTxn txn(HERE);
        EXPECT_EQ(ssUpdatePool(txn, "ADMIN", request), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // The transaction is ended even when the definition is refused, and that end must succeed too.
    // The caller gets the code of the definition itself.
    SsRc define(std::string name, const char* pool = "FILEPOOL") const
    {
        VolumeRequest volume{std::move(name), pool, "ADMIN"};
        TmTxn txn(HERE);
        const SsRc rc = ssDefineVolume(txn, volume);
        EXPECT_EQ(txn.end(), tmOk);
        return rc;
    }
    static SsRc setAccess(const std::string& volume, VolumeAccess access)
    {
        TmTxn txn(HERE);
        const SsRc rc = ssUpdateVolume(txn, "ADMIN", volume, access);
        // A refusal is returned as it is, without ending the transaction, which then aborts as it
        // goes out of scope. After a success the commit decides: ssOk if it works, ssInternal if
        // not.
        return rc || txn.end() == tmOk ? rc : ssInternal;
    }
    static VolumeStatus statusOf(const std::string& name)
    {
        TmTxn txn(HERE);
        PoolVolume volume{name};
        VolumeStatus status;
        EXPECT_EQ(ssFetch(txn, poolVolumes, volume, ssNoVol), ssOk);
        EXPECT_EQ(ssGetVolumeStatus(txn, volume, status), ssOk);
        return status;
    }
    // Translates the volume id in a stored segment into the volume's name, which for this device
    // type is also the path of its file. Tests can therefore pass the result to file functions.
    static std::string volumeOf(const SsStored& stored, std::size_t segment = 0)
    {
        TmTxn txn(HERE);
        VolumeName name{stored.segments.at(segment).volume};
        EXPECT_EQ(ssFetch(txn, volumeNames, name, ssNoVol), ssOk);
        return name.name;
    }
    void setMountLimit(std::uint32_t most) const
    {
        ClassChanges changes;
        changes.set(&DeviceClass::mountLimit, ssClassNumber(most));
        TmTxn txn(HERE);
        ASSERT_EQ(ssUpdateClass(txn, "ADMIN", files.name, changes), ssOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // Lists what is really in the two directories, including files that mark unfinished volumes.
    // Volumes made elsewhere with engine.makeVolume do not appear, so the count covers scratch
    // volumes alone.
    std::vector<std::string> volumes() const
    {
        std::vector<std::string> all, names;
        for (const std::string& directory : files.directories) {
            EXPECT_EQ(folderList(directory, names), 0);
            for (const std::string& name : names) all.push_back(directory + "/" + name);
        }
        return all;
    }
    // Files of emptied or abandoned volumes may go some time after the transaction has ended, so
    // the count is polled. A failure already recorded in the test ends the loop, or a broken test
    // would wait for a count that cannot come.
    void expectVolumes(std::size_t count) const
    {
        while (volumes().size() != count && !HasFailure()) pkDelayThread(10);
    }
};
} // namespace

TEST_F(FilePool, GivesBackWhatItGot)
{
    // The sizes lie around the data that one frame holds, where an object just fits, just misses
    // or leaves a few bytes over. The last one exceeds two volumes of 2,097,152 bytes and so needs
    // at least three.
    const std::uint64_t sizes[] = {1, 4000, dataOfFrame - 33, dataOfFrame - 5, dataOfFrame, dataOfFrame + 1, 5'000'000};
    std::vector<SsStored> stored(std::size(sizes));
    {
        TmTxn txn(HERE);
        for (std::size_t i = 0; i < std::size(sizes); i++)
            ASSERT_EQ(store(txn, i, sizes[i], stored[i], sizes[i]), ssOk) << i;
        ASSERT_EQ(txn.end(), tmOk);
    }
    const SsStored& largest = stored.back();
    ASSERT_GT(largest.segments.size(), 2u);
    // Consecutive volumes go to different directories, which spreads a large object over both.
    EXPECT_NE(folderOf(volumeOf(largest, 0)), folderOf(volumeOf(largest, 1)));
    SsRc rc;
    // The range ends at 4,500,000, beyond the 4,194,304 bytes that two volumes can hold at most,
    // so the read has to go on to a third one.
    EXPECT_EQ(read(6, largest, 2'500'000, 2'000'000, rc), 2'000'000u); // across the end of a volume
    EXPECT_EQ(rc, ssOk);
    EXPECT_EQ(statusOf(volumeOf(largest, 0)).state, VolumeState::full);
    EXPECT_EQ(statusOf(volumeOf(largest, largest.segments.size() - 1)).state, VolumeState::filling);

    // After a restart the server must find the partly filled volume again and append to it, not
    // begin a new one. The small object therefore has to land behind the largest one.
    restart([] {});
    const SsStored behind = storeAlone(7, 100'000);
    EXPECT_EQ(behind.segments[0].volume, largest.segments.back().volume);
    for (std::size_t i = 0; i < std::size(sizes); i++) expectWhole(i, stored[i]);

    // The object stored last shares a volume with the end of the largest one. That volume must
    // outlive the removal of all the others, which leaves one file, and go with its last object.
    for (const SsStored& one : stored) removeAlone(one);
    expectWhole(7, behind);
    expectVolumes(1);
    removeAlone(behind);
    expectVolumes(0);
}

TEST_F(FilePool, KeepsEmptiedVolumesForTheDelayOfReuse)
{
    const std::string defined = engine.makeVolume("defined", 1);
    ASSERT_EQ(define(defined), ssOk);
    setScratch(100, 3);
    // The defined volume has 1,048,576 bytes, so an object of 1,500,000 fills it and continues on
    // a scratch volume. One object thus tests both kinds.
    const SsStored stored = storeAlone(1, 1'500'000);
    ASSERT_EQ(stored.segments.size(), 2u);
    removeAlone(stored);
    for (const std::string& volume : {volumeOf(stored, 0), volumeOf(stored, 1)})
        EXPECT_EQ(statusOf(volume).state, VolumeState::pending);
    constexpr std::int64_t daySeconds = 86'400;
    // One file, because the defined volume lies outside the class's directories.
    EXPECT_EQ(volumes().size(), 1u);
    // Two days are less than the delay of three, and the restart must neither shorten the wait nor
    // begin it again. Two more days make four, and then the scratch volume is deleted while the
    // defined one becomes empty.
    clockPass(2 * daySeconds);
    restart([] {});
    EXPECT_EQ(volumes().size(), 1u);
    clockPass(2 * daySeconds);
    while (setAccess(defined, VolumeAccess::readWrite) == ssVolInUse) pkDelayThread(10); // does not restart REUSEDELAY
    expectVolumes(0);
    while (statusOf(defined).state != VolumeState::empty && !HasFailure()) pkDelayThread(10);
    // Takes back both steps of two days, so that the clock is right for what follows.
    clockPass(-4 * daySeconds);

    const auto countReuses = [] {
        TbRc rc;
        int count = 0;
        TmTxn txn(HERE);
        for (const VolHistRow& row : volumeHistory.scan(txn, rc)) count += row.type == VolHistType::stgReuse;
        return count;
    };
    // Becoming empty is not yet a reuse. The history gets its row when the next object is written
    // to the volume, which the setting of no scratch volumes forces below.
    EXPECT_EQ(countReuses(), 0);
    setScratch(0);
    EXPECT_EQ(volumeOf(storeAlone(2, 1000)), defined);
    EXPECT_EQ(countReuses(), 1);
}

// While a volume is made or deleted, a second file, whose name ends in ".begun", marks it.
TEST_F(FilePool, LeavesNoFileOfAVolumeThatWasNotCompleteWhenTheServerEnded)
{
    // The first volume is complete and known to the database. The second name is one that the
    // database has never heard of, though it looks like a volume of this class.
    const std::string known = volumeOf(storeAlone(1, 1000)), unknown = files.directories[0] + "/000000FF.DBB";
    // This name has the ending of a marker, yet the file must survive the restart at the end: the
    // ending alone does not make a file the server's to delete.
    const std::string notes = files.directories[0] + "/notes.begun";
    // Makes a file, then gives it up within a transaction. The marker must be there before the
    // outcome is known, so that a server that ends in between can still find the file.
    const auto giveUp = [&](bool isSure) {
        File file;
        EXPECT_EQ(file.open(unknown, fileWrite | fileCreate), 0);
        TmTxn txn(HERE);
        EXPECT_EQ(asGiveUpSdVolume(txn, files.name, unknown), ssOk);
        EXPECT_TRUE(fileExists(unknown + ".begun"));
        // With isSure false the end is not called at all, and the transaction aborts when the
        // lambda returns. The loop below then expects the file to be kept after the abort and
        // deleted after the commit, with the marker gone both times.
        EXPECT_TRUE(!isSure || txn.end() == tmOk);
    };
    for (const bool isSure : {false, true}) {
        giveUp(isSure);
        EXPECT_EQ(fileExists(unknown), !isSure);
        EXPECT_FALSE(fileExists(unknown + ".begun"));
    }
    {
        // Closing a stream does not yet make its volume complete, since nothing has recorded it in
        // the database. Its marker stays, and its file is not among those expected after the
        // restart.
        AsSdOutput stream({pvrFindDevClass(files.name)}, {});
        ASSERT_EQ(stream.open(), ssOk);
        ASSERT_EQ(stream.close(), ssOk);
        EXPECT_TRUE(fileExists(stream.volumes()[0] + ".begun"));
    }
    {
        const std::string next = files.directories[0] + "/000000FE.DBB";
        DevClass first = files;
        // One directory makes the path of the new volume predictable: number 0xfe gives
        // 000000FE.DBB in the first folder.
        first.directories.resize(1);
        std::string made;
        PvrBegun begun;
        // Stops the maker between making the file and returning. The cleanup then runs while the
        // volume is half made, and although its callback knows no volume, it must spare files that
        // a thread of this process is still working on.
        pointHold("pvr.file.made");
        std::thread maker([&] { EXPECT_EQ(pvrFileType.makeScratch(first, 0xfe, ".DBB", made, begun), pvrOk); });
        EXPECT_TRUE(pointAwait("pvr.file.made"));
        EXPECT_TRUE(fileExists(next) && fileExists(next + ".begun"));
        pvrRemoveMarkedFiles([](const std::string&) { return false; }); // as at the start of another server
        EXPECT_TRUE(fileExists(next) && fileExists(next + ".begun"));
        pointRelease("pvr.file.made");
        maker.join();
        EXPECT_EQ(made, next);
        pvrFileType.remove(first, made, true);
    }
    // Leaves what a server could leave if it ended at a bad moment: a file with its marker, and a
    // marker beside a volume that is in the database. The restart has to delete the first pair,
    // but of the second only the marker.
    for (const std::string& name : {unknown, unknown + ".begun", known + ".begun", notes}) {
        File file;
        EXPECT_EQ(file.open(name, fileWrite | fileCreate), 0);
    }
    restart([] {});
    std::vector<std::string> left{known, notes}, found = volumes();
    // Both lists are sorted because the order in which a directory gives its names means nothing
    // here.
    std::sort(left.begin(), left.end());
    std::sort(found.begin(), found.end());
    EXPECT_EQ(found, left);
}

// Three rounds of commits, aborts and a power cut. Writes that were not synchronized are lost
// after each cut, and all that had committed, in this round or an earlier one, must still read
// back whole.
TEST_F(FilePool, KeepsWhatHasCommittedWhenThePowerFails)
{
    const std::string journal = engine.folder / "journal";
    std::map<std::uint64_t, SsStored> kept;
    std::uint64_t next = 1;
    for (int round = 0; round < 3; round++) {
        restart([&] { filesKeepUnsynced(journal); });
        for (int i = 0; i < 6; i++, next++) {
            // Spreads the sizes over 1 to 900,000 in a way that can be repeated. For next = 1,
            // 7,654,321 leaves 454,321, so the size is 454,322; for next = 2 it is 8,643.
            const std::uint64_t size = next * 7'654'321 % 900'000 + 1;
            TmTxn txn(HERE);
            SsStored stored;
            // Odd steps begin to force the volume and write more afterwards, so the commit must
            // also cover what came after the early start. Even steps begin it when all data is
            // written.
            if (i % 2) {
                ASSERT_EQ(store(txn, 0, size, stored, size), ssOk);
                ssBeginForce(txn);
            }
            ASSERT_EQ(store(txn, next, size, stored, size), ssOk);
            if (i % 2 == 0) ssBeginForce(txn);
            // Steps 1 and 4 leave the transaction without ending it. The loop still raises next,
            // so their ids are not used again.
            if (i % 3 == 1) continue; // aborts
            if (i == 5) {
                // The oldest kept object is deallocated in the same transaction that stores a new
                // one, so both changes must survive the cut together.
                for (const SsSegment& segment : kept.begin()->second.segments) ASSERT_EQ(ssDealloc(txn, segment), ssOk);
                kept.erase(kept.begin());
            }
            ASSERT_EQ(txn.end(), tmOk);
            kept[next] = stored;
        }
        // A transaction that is still writing, with more than one volume's worth of data, when the
        // power goes. Its abort comes after the cut, so recovery has to deal with the traces it
        // left on disk.
        TmTxn open(HERE);
        SsStored lost;
        ASSERT_EQ(store(open, 0, 3'000'000, lost, 3'000'000), ssOk);
        filesCutPower();
        open.abort();
        restart([&] { filesLoseUnsynced(journal); });
        for (const auto& [id, stored] : kept) expectWhole(id, stored);
    }
}

TEST_F(FilePool, NeverGivesAWrongByte)
{
    const SsStored first = storeAlone(1, 600'000);
    // A volume has one writer at a time. While this transaction holds the first object's volume,
    // the second object must go to another one, which the test needs for swapping blocks.
    TmTxn other(HERE); // keeps the first object's volume
    SsStored between;
    ASSERT_EQ(store(other, 3, 10, between, 10), ssOk);
    const SsStored second = storeAlone(2, 600'000);
    ASSERT_EQ(other.end(), tmOk);
    ASSERT_NE(first.segments[0].volume, second.segments[0].volume);

    SsRc rc;
    const std::byte wrong[] = {~byteAt(1, 300'000)};
    // Blocks are 262,144 bytes, and the first holds dataOfFrame bytes of the object. Byte 300,000
    // is therefore in the second block, 300,000 - dataOfFrame bytes behind the 80 that come before
    // its data. The read must deliver the first frame and stop before the damaged one.
    overwrite(volumeOf(first), 262'144 + 80 + 300'000 - dataOfFrame, wrong);
    EXPECT_EQ(read(1, first, 0, 0, rc), dataOfFrame);
    EXPECT_EQ(rc, ssDamaged);

    std::vector<std::byte> block(262'144); // a block with the same number from the other volume
    File file;
    std::size_t got = 0;
    ASSERT_EQ(file.open(volumeOf(first), fileRead), 0);
    ASSERT_EQ(file.readAt(0, block, got), 0);
    // The copied block is sound in itself and has the right number, so a check of its content
    // would pass. It has to be refused because it belongs to another volume.
    overwrite(volumeOf(second), 0, block);
    EXPECT_EQ(read(2, second, 0, 0, rc), 0u);
    EXPECT_EQ(rc, ssDamaged);

    // Damage is counted as a read error of the volume. A missing file adds a second one and also
    // makes the volume unavailable, but is not counted as a write error.
    EXPECT_EQ(statusOf(volumeOf(second)).sequential->readErrors, 1u);
    ASSERT_EQ(fileRemove(volumeOf(second)), 0);
    ASSERT_EQ(fileRemove(volumeOf(first)), 0);
    EXPECT_EQ(read(2, second, 0, 0, rc), 0u);
    EXPECT_EQ(rc, ssUnavailable);
    EXPECT_EQ(statusOf(volumeOf(second)).access, VolumeAccess::unavailable);
    EXPECT_EQ(statusOf(volumeOf(second)).sequential->readErrors, 2u);
    EXPECT_EQ(statusOf(volumeOf(second)).sequential->writeErrors, 0u);
    // The first volume still counts as writable although its file is gone. The store must notice
    // this, mark that volume unavailable and succeed on another one.
    expectWhole(4, storeAlone(4, 100'000));
    EXPECT_EQ(statusOf(volumeOf(first)).access, VolumeAccess::unavailable);
}

// Two things can make a store wait: all mount points of the class are taken, or the one volume
// left to write to has a writer. Both are tried in turn.
TEST_F(FilePool, HasOneWriterAVolumeAndSoManyAsItsClassAllows)
{
    setMountLimit(2);
    SsStored first, second, third;
    TmTxn one(HERE), two(HERE);
    ASSERT_EQ(store(one, 1, 500'000, first, 500'000), ssOk);
    ASSERT_EQ(store(two, 2, 500'000, second, 500'000), ssOk);
    EXPECT_NE(first.segments[0].volume, second.segments[0].volume);

    const auto storeThird = [&] { third = storeAlone(3, 500'000); };
    // Both mount points are in use, so the third store waits until the first transaction ends. It
    // then goes on with that transaction's volume, which has room left.
    ThreadIndex thread = startWaiting(storeThird);
    ASSERT_EQ(one.end(), tmOk);
    pkJoinThread(thread);
    EXPECT_EQ(third.segments[0].volume, first.segments[0].volume);
    ASSERT_EQ(two.end(), tmOk);

    setScratch(0); // with the next line, leaves only one volume to write to
    ASSERT_EQ(setAccess(volumeOf(second), VolumeAccess::readOnly), ssOk);
    TmTxn four(HERE);
    SsStored fourth;
    ASSERT_EQ(store(four, 4, 10, fourth, 10), ssOk);
    // This time a mount point is free, but the single writable volume belongs to the fourth
    // transaction. Object 3 is stored a second time, and the check below reads this later copy.
    thread = startWaiting(storeThird);
    ASSERT_EQ(four.end(), tmOk);
    pkJoinThread(thread);
    expectWhole(1, first);
    expectWhole(2, second);
    expectWhole(3, third);
    expectWhole(4, fourth);
}

TEST_F(FilePool, LetsOthersWaitForItsLastNewVolumeWhileItIsMade)
{
    // Two stores are held while they make the two volumes that the pool may have. The other three
    // find neither a volume nor a scratch one left, and must wait for those in the making where
    // they could have failed for lack of space.
    setScratch(2);
    pointHold("pvr.file.made");
    std::vector<ThreadIndex> others;
    std::thread first([this] { expectWhole(1, storeAlone(1, 1000)); });
    EXPECT_TRUE(pointAwait("pvr.file.made"));
    std::thread second([this] { expectWhole(5, storeAlone(5, 1000)); });
    EXPECT_TRUE(pointAwait("pvr.file.made", 2));
    // The id is captured by value because it belongs to one pass of the loop, while the threads
    // run on after it.
    for (const std::uint64_t id : {4, 2, 3})
        others.push_back(startWaiting([this, id] { expectWhole(id, storeAlone(id, 1000)); }));
    pointRelease("pvr.file.made");
    first.join();
    second.join();
    for (const ThreadIndex thread : others) pkJoinThread(thread);
    expectVolumes(2);
}

// A restore cancels the process that has the only mount point.
TEST_F(FilePool, LetsRestoresGoBeforeProcesses)
{
    setMountLimit(1);
    const SsStored kept = storeAlone(1, 1000);
    std::atomic<bool> hasStored{false};
    const auto work = [&](ProcStatus& status) {
        SsStored lost;
        TmTxn txn(HERE);
        EXPECT_EQ(store(txn, 2, 1000, lost, 1000), ssOk);
        hasStored = true;
        while (!status.isCancelled() && !HasFailure()) pkDelayThread(1);
        return false;
    };
    ProcessNumber process = 0;
    ASSERT_EQ(procBeginProcess("MOVING", std::make_shared<ProcStatus>(), work, &process), procOk);
    while (!hasStored) pkDelayThread(1);
    // Reading needs the mount point that the process holds until it is cancelled. The read can
    // therefore succeed only if it cancels the process, whose open transaction then aborts.
    expectWhole(1, kept);
    EXPECT_FALSE(procIsActive(process));
}

// While the process waits for a second mount point, its output volume is closed, and others take the first one.
TEST_F(FilePool, BlamesNoVolumeForTheEndOfAProcess)
{
    const SsStored kept = storeAlone(1, 1000);
    // A read-only volume takes no further output, so reading this object needs a mount of its own
    // beside the volume that the process writes to.
    ASSERT_EQ(setAccess(volumeOf(kept), VolumeAccess::readOnly), ssOk);
    setMountLimit(2);
    SsStored others, before;
    TmTxn one(HERE), two(HERE);
    ASSERT_EQ(store(one, 2, 1000, others, 1000), ssOk);
    const auto work = [&](ProcStatus&) {
        // Leaves a partly filled volume that the output below can continue. Its access is what the
        // last line of the test checks.
        before = storeAlone(3, 1000);
        TmTxn txn(HERE);
        SsStored lost;
        SsStore output;
        EXPECT_EQ(output.open(txn, pool, {7, 4}, 1000), ssOk);
        EXPECT_EQ(SsReader(txn, {7, 1}, kept).read(0, 1000, [](auto) { return 0; }), ssCancelled);
        EXPECT_EQ(output.take(output.room().size()), ssOk);
        return output.close(lost) == ssOk;
    };
    ProcessNumber process = 0;
    ASSERT_EQ(procBeginProcess("MOVING", std::make_shared<ProcStatus>(), work, &process), procOk);
    while (!mediaIsAwaited({.process = process})) pkDelayThread(1);
    // The second transaction takes the mount point that the waiting process has given up. The
    // cancelled process then cannot simply go on with its volume, and that must not be held
    // against the volume.
    EXPECT_EQ(store(two, 5, 1000, others, 1000), ssOk);
    EXPECT_EQ(procCancelProcess(process), procOk);
    for (ProcInfo info; procNextInfo(process, info);) pkDelayThread(1);
    EXPECT_EQ(statusOf(volumeOf(before)).access, VolumeAccess::readWrite);
}

// The counterpart of the restores: a store that needs the only mount point does not cancel the
// process but waits for its end. mayEnd is set after the store has begun to wait, and the process
// checks that nobody has cancelled it.
TEST_F(FilePool, LetsStoresWaitForProcesses)
{
    setMountLimit(1);
    std::atomic<bool> hasStored{false}, mayEnd{false};
    const auto work = [&](ProcStatus& status) {
        SsStored stored;
        TmTxn txn(HERE);
        EXPECT_EQ(store(txn, 2, 1000, stored, 1000), ssOk);
        hasStored = true;
        while (!mayEnd) pkDelayThread(1);
        EXPECT_FALSE(status.isCancelled());
        return txn.end() == tmOk;
    };
    ASSERT_EQ(procBeginProcess("MOVING", std::make_shared<ProcStatus>(), work), procOk);
    while (!hasStored) pkDelayThread(1);
    const ThreadIndex thread = startWaiting([&] { expectWhole(3, storeAlone(3, 1000)); });
    mayEnd = true;
    pkJoinThread(thread);
}

TEST_F(FilePool, GivesANodeSoManyMountPointsAsItMayHave)
{
    smInit();
    const auto beginSession = [] {
        const Session session = smBeginSession(MemoryConnection::pair().first);
        session->id = "ANN";
        session->clientType = ClientType::node;
        // The class allows 20 mounts, so the refusal below comes from the node's own limit. Both
        // sessions have the same node name and share its one mount point.
        session->maxMountPoints = 1;
        return session;
    };
    SsStored kept, refused;
    const Session one = beginSession(), other = beginSession();
    pkSetThreadSession(one->sessNum);
    {
        TmTxn txn(HERE), late(HERE);
        ASSERT_EQ(store(txn, 1, 1000, kept, 1000), ssOk);
        ASSERT_EQ(store(txn, 2, 1000, refused, 1000), ssOk);
        // The session set for the thread decides for whom a store is made. The first transaction
        // may store twice on the mount it has, while the other session is refused until that
        // transaction ends.
        pkSetThreadSession(other->sessNum);
        EXPECT_EQ(store(late, 3, 1000, refused, 1000), ssMountRefused);
        ASSERT_EQ(txn.end(), tmOk);
        EXPECT_EQ(store(late, 3, 1000, refused, 1000), ssOk);
    }
    endSession(*one);
    endSession(*other);
    expectWhole(1, kept);
}

TEST_F(FilePool, RefusesWhatDoesNotFitAndKeepsNothingOfIt)
{
    const SsStored kept = storeAlone(1, 300'000);
    // The transaction is never ended, so whatever a refused store has written is undone on return.
    // The announced size is separate, which lets a store begin as a small one and fail on the way.
    const auto refused = [this](std::uint64_t size, std::uint64_t announced) {
        TmTxn txn(HERE);
        SsStored stored;
        return store(txn, 2, size, stored, announced);
    };
    filesSetSpace(3 * megabyte);
    EXPECT_EQ(refused(6 * megabyte, 1000), ssNoSpace);
    filesForgetFaults();
    expectVolumes(1);
    // Two volumes hold 4 MB together, too little for 6 MB. The store must be refused both when the
    // size is announced truthfully and when it turns out during writing, and the extra volume must
    // go again.
    setScratch(2);
    EXPECT_EQ(refused(6 * megabyte, 6 * megabyte), ssNoSpace);
    EXPECT_EQ(refused(6 * megabyte, 1000), ssNoSpace);
    expectVolumes(1);
    expectWhole(1, kept);
    expectWhole(2, storeAlone(2, megabyte));
}

// When the next store begins, the pool's only volume may still exist.
TEST_F(FilePool, HasRoomRightAfterAStoreThatWasUndone)
{
    setScratch(1);
    for (std::uint64_t id = 1; id <= 12 && !HasFailure(); id++) {
        SsStored undone;
        {
            TmTxn txn(HERE);
            ASSERT_EQ(store(txn, 0, 1000, undone, 1000), ssOk);
        }
        // Varies the pause from 0 to 3, so that the next store meets the deletion of the undone
        // volume at different stages. With one scratch volume allowed, a file still being deleted
        // must not make that store fail.
        pkDelayThread(static_cast<std::uint32_t>(id % 4));
        removeAlone(storeAlone(id, 1000));
    }
}

// While a thread waits for other media, the volume that it writes to is closed.
TEST_F(FilePool, EndsAStoreWhoseVolumeIsGoneWhenItGoesOn)
{
    SsStored stored;
    TmTxn txn(HERE);
    ASSERT_EQ(store(txn, 1, 1000, stored, 1000), ssOk);
    {
        // Makes this thread count as waiting for as long as the object lives. The volume is closed
        // meanwhile, which lets the test delete its file and forces the next store to open it
        // again.
        const PvrWait wait({MediaState::outputAccessWait});
        for (const std::string& volume : volumes()) EXPECT_EQ(fileRemove(volume), 0);
    }
    EXPECT_NE(store(txn, 2, 1000, stored, 1000), ssOk);
    // The first object was lost with the file, so the commit must fail as well. A new transaction
    // is not affected and finds another volume.
    EXPECT_NE(txn.end(), tmOk);
    expectWhole(3, storeAlone(3, 1000));
}

TEST_F(FilePool, HasVolumesThatSomebodyDefines)
{
    setScratch(0);
    SsStored stored;
    {
        TmTxn txn(HERE);
        EXPECT_EQ(store(txn, 1, 10, stored, 10), ssNoSpace);
    }
    const std::string volume = engine.makeVolume("volume", 1), empty = engine.folder / "empty";
    ASSERT_EQ(fileReplace(empty, ""), 0);
    EXPECT_EQ(define(engine.folder / "nowhere"), ssVolNotAvailable);
    EXPECT_EQ(define(empty), ssVolNoRoom);
    ASSERT_EQ(define(volume), ssOk);
    EXPECT_EQ(statusOf(volume).state, VolumeState::empty);
    EXPECT_EQ(statusOf(volume).megabytes, 1);
    stored = storeAlone(1, 300'000);
    EXPECT_EQ(volumeOf(stored), volume);
    // 300,000 of 1,048,576 bytes are 28.61 percent. The tolerance leaves less than a thousand
    // bytes for headers.
    EXPECT_NEAR(statusOf(volume).usedPct, 28.6, 0.1);

    SsRc rc;
    ASSERT_EQ(setAccess(volume, VolumeAccess::unavailable), ssOk);
    EXPECT_EQ(read(1, stored, 0, 0, rc), 0u);
    EXPECT_EQ(rc, ssUnavailable);
    ASSERT_EQ(setAccess(volume, VolumeAccess::readWrite), ssOk);
    expectWhole(1, stored);

    const auto remove = [&] {
        TmTxn txn(HERE);
        const SsRc failed = ssDeleteVolume(txn, volume);
        return failed || txn.end() == tmOk ? failed : ssInternal;
    };
    EXPECT_EQ(remove(), ssVolHasData);
    removeAlone(stored);
    // Unlike a scratch volume, a defined one stays in the pool when its last object goes, and it
    // needs an explicit deletion.
    EXPECT_EQ(statusOf(volume).state, VolumeState::empty);
    ASSERT_EQ(remove(), ssOk);
    ASSERT_EQ(define(volume), ssOk);
    std::uint64_t bytes = 0;
    // The volume holds no object yet but is already marked as taken. Deleting it must have removed
    // the earlier mark, since the definition just before this succeeded.
    EXPECT_EQ(pvrFileType.measure(files, volume, bytes), pvrInUse);
}

// The space of aborted transactions is used again.
TEST_F(FilePool, TakesOnlyTheBytesOfSmallTransactions)
{
    static constexpr std::uint64_t size = 100'000, fitting = 19;
    ASSERT_EQ(define(engine.makeVolume("volume", 2)), ssOk);
    std::vector<SsStored> all;
    // The first pass allows no scratch volume and fills the defined one. That is then made
    // read-only, so the second pass has to fill the single scratch volume.
    for (const std::uint32_t scratch : {0, 1}) {
        setScratch(scratch);
        for (std::uint64_t i = 0; i < fitting; i++) {
            all.push_back(storeAlone(all.size(), size));
            SsStored undone;
            TmTxn txn(HERE);
            // An undone store of 200,000 follows each kept one of 100,000. With i = 17, 1,800,000
            // + 200,000 bytes fit into 2,097,152; with i = 18, 1,900,000 + 200,000 do not. Had the
            // aborted stores kept their space, the volume would be full much earlier.
            EXPECT_EQ(store(txn, 0, size * 2, undone, size * 2), i + 1 < fitting ? ssOk : ssNoSpace);
        }
        SsStored none;
        TmTxn txn(HERE);
        EXPECT_EQ(store(txn, 0, size, none, size), ssNoSpace);
        const std::string volume = volumeOf(all.back());
        for (std::uint64_t i = 1; i < fitting; i++) EXPECT_EQ(volumeOf(all[all.size() - 1 - i]), volume);
        struct stat status;
        ASSERT_EQ(stat(volume.c_str(), &status), 0);
        // st_blocks counts units of 512 bytes. The space really taken on disk must stay within the
        // capacity, whatever was written and undone in between.
        EXPECT_LE(status.st_blocks * 512, 2 * megabyte) << volume;
        ASSERT_EQ(setAccess(volume, VolumeAccess::readOnly), ssOk);
    }
    for (std::size_t id = 0; id < all.size(); id++) expectWhole(id, all[id]);

    const std::string defined = volumeOf(all.front());
    for (std::size_t id = 0; id < fitting; id++) removeAlone(all[id]);
    {
        TmTxn txn(HERE);
        ASSERT_EQ(ssDeleteVolume(txn, defined), ssOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    ASSERT_EQ(define(defined), ssOk);
    // Use, deletion and a new definition must leave the file at its full size.
    EXPECT_EQ(statusOf(defined).megabytes, 2);
}

// Files of a later state are there after the database has been restored, so names run ahead of ids.
TEST_F(FilePool, GivesNoVolumeTheNameOfALostOne)
{
    static constexpr std::uint32_t others = 8;
    // Making the volume read-only after the store forces the next object onto a new volume, so
    // each call yields another name.
    const auto storeOnNew = [&](std::uint64_t id) {
        const std::string volume = volumeOf(storeAlone(id, 1000));
        EXPECT_EQ(setAccess(volume, VolumeAccess::readOnly), ssOk);
        return volume;
    };
    const std::string first = storeOnNew(1);
    // The file name begins with the volume's id in hexadecimal, and the conversion stops at the
    // dot: 0000000A.BFS gives 10.
    const auto id = static_cast<std::uint32_t>(std::stoul(first.substr(first.rfind('/') + 1), nullptr, 16));
    // Occupies the next eight names in both directories, since either may be chosen. The next
    // volume must skip them and gets a name ahead of its id.
    for (const std::string& directory : files.directories)
        for (std::uint32_t i = 1; i <= others; i++) {
            char name[16];
            std::snprintf(name, sizeof name, "/%08X.BFS", id + i);
            File file;
            EXPECT_EQ(file.open(directory + name, fileWrite | fileCreate), 0);
        }
    const std::string lost = storeOnNew(2);
    EXPECT_EQ(fileRemove(lost), 0);
    // Later ids could catch up with the name of the lost volume, and its file no longer stands in
    // the way. The database still knows that name, so it must not be given out again.
    for (std::uint64_t next = 3; next < 6; next++) EXPECT_NE(storeOnNew(next), lost);
    EXPECT_FALSE(fileExists(lost));
}

TEST_F(FilePool, LeavesAloneWhatIsSomebodyElses)
{
    std::byte header[pvrBlockHeader];
    pvrPutBlock(header, {99, 0, 1000});
    // A block header at either of these two offsets shows that the file is in use. The volume has
    // a proper size otherwise, so the header alone must cause the refusal, whichever pool it is
    // defined for.
    for (const std::uint64_t offset : {0, 4096}) {
        const std::string foreign = engine.makeVolume("foreign" + std::to_string(offset), 1);
        overwrite(foreign, offset, header);
        EXPECT_EQ(define(foreign), ssVolInUse);
        EXPECT_EQ(define(foreign, "BACKUPPOOL"), ssVolInUse);
    }
}

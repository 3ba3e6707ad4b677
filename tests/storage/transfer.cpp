// Objects on disk volumes.
#include "output/stream.h"
#include "platform/filefaults.h"
#include "storage/disk/ds_private.h"
#include "storage/objects.h"
#include "support/server.h"

namespace
{
struct DiskPool : StoredObjects {
    DiskPool()
    {
        TmTxn txn(HERE);
        StoragePool found{"BACKUPPOOL"};
        EXPECT_EQ(ssFindPool(txn, found), ssOk);
        pool = found.id;
    }

    // Commits before it returns, so that later transactions find the volume. The returned name
    // also serves as the path when a test opens or damages the volume as a file.
    std::string define(const char* name, int megabytes)
    {
        VolumeRequest volume{engine.makeVolume(name, megabytes), "BACKUPPOOL", "ADMIN"};
        TmTxn txn(HERE);
        EXPECT_EQ(ssDefineVolume(txn, volume), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
        return volume.name;
    }
    double usedPct() const
    {
        TmTxn txn(HERE);
        StoragePool found{"BACKUPPOOL"};
        SpaceStatus status;
        EXPECT_EQ(ssFindPool(txn, found), ssOk);
        EXPECT_EQ(ssGetPoolStatus(txn, found, status), ssOk);
        return status.usedPct;
    }
};

} // namespace

TEST_F(DiskPool, GivesBackWhatItGot)
{
    define("one", 9);
    define("two", 9);
    // The sizes near dataOfFrame end just before, at and just after the edge of a frame.
    // 10,000,000 bytes are more than a 9 MB volume holds, so that object must be split.
    const std::uint64_t sizes[] = {1,         4000, dataOfFrame - 33, dataOfFrame - 5, dataOfFrame, dataOfFrame + 1,
                                   10'000'000};
    std::vector<SsStored> stored(std::size(sizes));
    {
        TmTxn txn(HERE);
        for (std::size_t i = 0; i < std::size(sizes); i++)
            ASSERT_EQ(store(txn, i, sizes[i], stored[i], std::min<std::uint64_t>(sizes[i], 1'000'000)), ssOk) << i;
        ASSERT_EQ(txn.end(), tmOk);
    }
    EXPECT_GT(stored.back().segments.size(), 1u);
    SsRc rc;
    for (std::size_t i = 0; i < std::size(sizes); i++) {
        SCOPED_TRACE(sizes[i]);
        EXPECT_EQ(ssStoredToDataSize(stored[i]), sizes[i]);
        EXPECT_EQ(read(i, stored[i], 0, 0, rc), sizes[i]);
        EXPECT_EQ(rc, ssOk);
        // For 4000 bytes the starts are 2000 and 3999; for 1 byte both are 0. A length of 0 means
        // up to the end, so a start of 2000 gives 2000 bytes.
        for (const std::uint64_t from : {sizes[i] / 2, sizes[i] - 1}) {
            EXPECT_EQ(read(i, stored[i], from, 1, rc), 1u);
            EXPECT_EQ(rc, ssOk);
            EXPECT_EQ(read(i, stored[i], from, 0, rc), sizes[i] - from);
            EXPECT_EQ(rc, ssOk);
        }
        // A start at the size itself is ssBeyondEnd even with length 0, while a valid start with
        // one byte too many is ssPastEnd.
        read(i, stored[i], sizes[i], 0, rc);
        EXPECT_EQ(rc, ssBeyondEnd);
        read(i, stored[i], 0, sizes[i] + 1, rc);
        EXPECT_EQ(rc, ssPastEnd);
    }
    restart([] {});
    EXPECT_EQ(read(6, stored[6], 0, 0, rc), sizes[6]);
    EXPECT_EQ(rc, ssOk);
}

// A lost disk then costs no more than what lay on it.
TEST_F(DiskPool, KeepsOnOneVolumeWhatIsStoredTogether)
{
    // Six objects of 4,000,000 bytes make 24,000,000, more than one 17 MB volume holds. The pool
    // must therefore change volumes, but only between objects and not within one.
    for (const char* const name : {"c", "a", "b"}) define(name, 17);
    TmTxn txn(HERE);
    for (std::uint64_t id = 0; id < 6; id++) {
        SsStored stored;
        if (id % 2) {
            ASSERT_EQ(store(txn, id, 4'000'000, stored, 1000), ssOk);
        } else {
            SsStore output; // an aggregate: each file tells its size when it comes
            ASSERT_EQ(output.open(txn, pool, {7, id}, 40'000), ssOk);
            for (int file = 0; file < 100; file++) {
                ASSERT_EQ(output.expect(40'000), ssOk);
                for (std::size_t left = 40'000; left > 0;) {
                    const std::size_t count = std::min(left, output.room().size());
                    ASSERT_EQ(output.take(count), ssOk);
                    left -= count;
                }
            }
            ASSERT_EQ(output.close(stored), ssOk);
        }
        for (const SsSegment& segment : stored.segments) EXPECT_EQ(segment.volume, stored.segments[0].volume) << id;
    }
    EXPECT_EQ(txn.end(), tmOk);
}

TEST_F(DiskPool, KeepsAVolumeThatComesBackBeforeItIsOffline)
{
    std::string name = define("one", 9);
    // While these pointers are held the volume is in use, so varying it off cannot complete. They
    // are cleared only after both calls have returned.
    std::vector<DsVolumePointer> users = dsHoldWritable(pool);
    const OutStream out = outOpenStream("", catchNothing, StreamType::command);
    // Once the vary-off has begun, the pool hands out no writable volume, which is the signal to
    // vary it on again. Without this wait the vary-on could come first. The thread has its own
    // copy of the name because both calls run at once.
    std::thread online([this, same = name]() mutable {
        EXPECT_TRUE(untilTrue([this] { return dsHoldWritable(pool).empty(); }));
        EXPECT_EQ(ssVaryOnVol(same, nullptr), ssOk);
    });
    EXPECT_EQ(ssVaryOffVol(name, out.get()), ssVolOnline);
    online.join();
    users.clear();
    EXPECT_EQ(dsHoldWritable(pool).size(), 1u);
    outCloseStream(out);
}

TEST_F(DiskPool, KeepsWhatHasCommittedWhenThePowerFails)
{
    const std::string journal = engine.folder / "journal";
    define("one", 9);
    restart([&] { filesKeepUnsynced(journal); });
    SsStored stored[3];
    {
        TmTxn txn(HERE);
        for (std::uint64_t id = 0; id < std::size(stored); id++) {
            ASSERT_EQ(store(txn, id, 1'000'000, stored[id], 1'000'000), ssOk);
            // The force begins after objects 0 and 1, so object 2 is written behind it and the
            // commit must still make all three last.
            if (id == 1) ssBeginForce(txn);
        }
        ASSERT_EQ(txn.end(), tmOk);
    }
    filesCutPower();
    restart([&] { filesLoseUnsynced(journal); });
    for (std::uint64_t id = 0; id < std::size(stored); id++) expectWhole(id, stored[id]);
}

TEST_F(DiskPool, NeverGivesAWrongByte)
{
    const std::string volume = define("one", 9);
    const SsStored first = storeAlone(1, 600'000), second = storeAlone(2, 600'000);
    ASSERT_EQ(first.segments.size(), 1u);
    // Block 0 lies 4096 bytes into the volume, so start 64 gives 65 * 4096 = 266,240. Only the
    // first segment counts, hence the check above for a single one.
    const auto placeOf = [](const SsStored& stored) { return (stored.segments[0].start + std::uint64_t{1}) * 4096; };

    SsRc rc;
    const std::byte wrong[] = {std::byte{0x5A}, ~byteAt(1, 300'000)};
    // Byte 300,000 is in the second frame: pass one frame of 262,144 bytes, the 80 bytes ahead of
    // the data, then the data bytes that follow those of the first frame. The complement of the
    // right byte is certain to differ from it.
    overwrite(volume, placeOf(first) + 262'144 + 80 + 300'000 - dataOfFrame, {wrong + 1, 1});
    EXPECT_EQ(read(1, first, 0, 0, rc), dataOfFrame); // the frame before the damaged one
    EXPECT_EQ(rc, ssDamaged);
    EXPECT_EQ(read(1, first, 299'000, 10, rc), 0u); // even if the wrong byte is not wanted
    EXPECT_EQ(rc, ssDamaged);

    // The first frame of object 1 is still intact, so its content alone gives no reason to refuse
    // it. In the place of object 2's first frame it must be refused all the same, as it belongs to
    // another object.
    std::vector<std::byte> frame(262'144);
    File file;
    ASSERT_EQ(file.open(volume, fileRead), 0);
    std::size_t got = 0;
    ASSERT_EQ(file.readAt(placeOf(first), frame, got), 0);
    overwrite(volume, placeOf(second), frame);
    EXPECT_EQ(read(2, second, 0, 0, rc), 0u);
    EXPECT_EQ(rc, ssDamaged);
}

TEST_F(DiskPool, GetsALostMapOfFreeBlocksAgain)
{
    define("one", 9);
    const SsStored first = storeAlone(1, 3'000'000);
    const std::uint32_t volume = first.segments[0].volume;
    const double before = usedPct();
    bool isMissing = true;
    EXPECT_EQ(dsRecreateMap(volume, isMissing), ssOk);
    EXPECT_FALSE(isMissing);
    {
        TmTxn txn(HERE);
        ASSERT_EQ(bvDestroy(txn, dsBitVectorName(volume)), bvOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    EXPECT_EQ(dsRecreateMap(volume, isMissing), ssOk);
    EXPECT_TRUE(isMissing);
    // An equal percentage shows that the new map counts the first object's blocks as used. Storing
    // a second object before reading the first shows that none of them was handed out again.
    EXPECT_EQ(usedPct(), before);
    expectWhole(2, storeAlone(2, 3'000'000));
    expectWhole(1, first);
}

TEST_F(DiskPool, RefusesWhatDoesNotFitAndKeepsNothingOfIt)
{
    define("one", 2);
    const double before = usedPct();
    SsStored stored;
    {
        TmTxn txn(HERE);
        // This refusal leaves the transaction usable: the next store succeeds and the commit goes
        // through. The refusal in the second transaction comes midway and aborts it.
        EXPECT_EQ(store(txn, 1, 5'000'000, stored, 5'000'000), ssNoSpace);
        EXPECT_EQ(store(txn, 1, 100'000, stored, 100'000), ssOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    {
        TmTxn txn(HERE);
        SsStored other;
        EXPECT_EQ(store(txn, 2, 5'000'000, other, 1000), ssNoSpace); // fails after it has begun
        EXPECT_EQ(txn.end(), tmAborted);
    }
    // With the one good object removed, the exact starting figure returns only if neither refused
    // store left blocks behind.
    removeAlone(stored);
    EXPECT_EQ(usedPct(), before);
    SsRc rc;
    read(1, stored, 0, 0, rc);
    EXPECT_EQ(rc, ssSegmentMoved);
}

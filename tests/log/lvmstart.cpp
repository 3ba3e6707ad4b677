// Installing, starting and ending the volume manager.
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <random>
#include <thread>

#include "buildfolder.h"
#include "kernel/bytes.h"
#include "kernel/paths.h"
#include "log/lvm_private.h"
#include "output/repository.h"
#include "platform/filefaults.h"
#include "platform/pointcontrol.h"
#include "support/testfolder.h"

using Names = std::vector<std::string>;

static std::string contentOf(const std::string& file)
{
    std::string content;
    EXPECT_EQ(fileReadAll(file, content), 0);
    return content;
}

// The fixture only prepares the registry, and each test makes and installs its own volumes. A
// typical test installs, ends the manager, changes the volume files while nobody uses them, and
// starts again. The files must not be exchanged before lvmEnd, and LVMV exists only between a
// successful start or installation and that call.
struct LvmStart : testing::Test {
    static void SetUpTestSuite() { EXPECT_EQ(outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt"), ""); }
    LvmStart()
    {
        EXPECT_EQ(fileReplace(folder / "registry", "[Server/x]\nPath=" + folder.path()), 0);
        EXPECT_EQ(psOpenRegistry(folder / "registry"), 0);
        psSetInstance(InstanceKind::server, "x");
    }
    ~LvmStart() override
    {
        // Faults and held points are dropped before lvmEnd, which could otherwise fail or wait at
        // one of them.
        filesForgetFaults();
        pointsForget();
        lvmEnd();
    }

    // Truncating first turns an existing volume into zeros again, which tests use to simulate a
    // replaced disk.
    std::string make(const std::string& name, std::uint64_t megabytes = 5) const
    {
        File file;
        EXPECT_EQ(file.open(folder / name, fileWrite | fileCreate | fileTruncate), 0);
        EXPECT_EQ(file.resize(megabytes << 20), 0);
        return folder / name;
    }
    LvmRc install(const Names& log, const Names& db) const { return lvmInstall(log, db); }
    // Uses one mode for all three arguments. Tests that treat the database differently from the
    // log call lvmInit themselves.
    static LvmRc start(LvmMode mode = LvmMode::normal) { return lvmInit(mode, mode, mode); }

    // Returns the messages of a start that must be refused.
    std::string refusal(LvmMode mode = LvmMode::normal) const
    {
        // A refused start must not change a byte in the folder, so that the operator can correct
        // the cause and try again.
        const std::string before = contents();
        testing::internal::CaptureStderr();
        const LvmRc rc = start(mode);
        const std::string told = testing::internal::GetCapturedStderr();
        EXPECT_NE(rc, lvmOk);
        EXPECT_EQ(LVMV, nullptr);
        EXPECT_TRUE(contents() == before);
        return told;
    }
    // One line with name and hash for each file, so a file that appears, vanishes or changes makes
    // a difference.
    std::string contents() const
    {
        Names names;
        std::string all;
        EXPECT_EQ(folderList(folder.path(), names), 0);
        for (const std::string& name : names)
            all += name + std::to_string(std::hash<std::string>()(contentOf(folder / name))) + "\n";
        return all;
    }

    const TestFolder folder;
};

static void writeRecord(const std::string& text, LvmRestartKind kind = restartDb)
{
    lvmWriteRestartRecord(kind, std::as_bytes(std::span(text)));
}

// The question marks show up in a comparison if the call leaves part of the buffer untouched. A
// record that was never written reads as zeros.
static std::string readRecord(std::size_t size, LvmRestartKind kind = restartDb)
{
    std::string text(size, '?');
    lvmReadRestartRecord(kind, std::as_writable_bytes(std::span(text)));
    return text;
}

static void copyFile(const std::string& from, const std::string& to) { EXPECT_EQ(fileReplace(to, contentOf(from)), 0); }

// Adds a synced copy to the copy set of the volume's first partition. It relies on a free slot,
// marked by -1, and on volumes that still hold no data, because nothing is copied.
static void addCopy(const std::string& name, LvId volume = lvDb)
{
    const Locked lock(LVMV->mutex);
    const LatchHeld latch(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    LvmCopySet& set = *LVMV->copySets[static_cast<std::size_t>(LVMV->volumes[volume]->partitions[0].copySet)];
    LvmDisk* disk = nullptr;
    ASSERT_EQ(lvmAddDisk(name, disk), lvmOk);
    disk->copyIndex = set.copyIndex;
    disk->volume = volume;
    disk->state = LvmCopyState::synced;
    *std::find(set.disks.begin(), set.disks.end(), -1) = disk->diskIndex;
    // The new disk needs its own area before the checkpoint, which writes the tables to the disks
    // and makes the copy permanent.
    ASSERT_EQ(lvmInitVolumeArea(*disk), lvmOk);
    ASSERT_EQ(lvmCheckpoint(LvmCkpt::disksAndCopies), lvmOk);
}

static LvmCopyState stateOf(const std::string& name)
{
    const Locked lock(LVMV->mutex);
    return lvmFindDisk(name)->state;
}

TEST_F(LvmStart, findsWhatWasInstalled)
{
    // The table of the database's partitions needs a second page.
    const Names log{make("log1"), make("log2", 13)}, db{make("db1", 4 * 700 + 1), make("db2", 12)};
    ASSERT_EQ(install(log, db), lvmOk);
    const std::string longest(lvmRestartRecordSize, 'x');
    writeRecord("database");
    writeRecord(longest, restartLog);
    // Starting several times shows that a start leaves the volumes in a state from which the next
    // one works just as well.
    for (int i = 0; i < 3; i++) {
        lvmEnd();
        ASSERT_EQ(start(), lvmOk);
        // The logs of 5 and 13 MB give 1 and 3 partitions. The database gets 700 and 2, so its
        // last partition has index 701 and is number 1 on the second volume, which is disk 3 after
        // two logs and db1.
        EXPECT_EQ(LVMV->volumes[lvLog]->allocatedPartitions, 1u + 3);
        EXPECT_EQ(LVMV->volumes[lvDb]->allocatedPartitions, 700u + 2);
        const LvmLPEntry& last = LVMV->volumes[lvDb]->partitions.at(701);
        EXPECT_EQ(last.partition, 1);
        EXPECT_EQ(last.copySet, LVMV->disks[3]->copyIndex);
        EXPECT_EQ(LVMV->disks[3]->name, db[1]);
        EXPECT_EQ(LVMV->disks[3]->residual, 1024u);
        EXPECT_EQ(readRecord(8), "database");
        EXPECT_EQ(readRecord(longest.size(), restartLog), longest);
        EXPECT_EQ(readRecord(4, restartIc), std::string(4, '\0'));
    }
}

TEST_F(LvmStart, installsOnlyOnEmptyVolumes)
{
    const std::string log = make("log"), db = make("db"), small = make("small", 4);
    // The same file under two names must be recognized, here by another spelling of the path and
    // below by a symbolic link. Otherwise two volumes would overwrite each other.
    EXPECT_EQ(install({log}, {db, folder / "./db"}), lvmInstallFailed);
    EXPECT_EQ(install({log}, {folder / "missing"}), lvmInstallFailed);
    // A partition takes 4 MB and the manager's own area comes on top, so 4 MB aren't enough.
    EXPECT_EQ(install({log}, {small}), lvmTooSmall);
    ASSERT_EQ(symlink(db.c_str(), (folder / "link").c_str()), 0);
    EXPECT_EQ(install({log}, {db, folder / "link"}), lvmInstallFailed);
    EXPECT_EQ(contentOf(log).find_first_not_of('\0'), std::string::npos) << "nothing was written so far";

    ASSERT_EQ(install({log}, {db}), lvmOk);
    writeRecord("precious");
    lvmEnd();
    // A volume that belongs to an installation is refused even if the log is new. The old
    // definition must survive as well, since the start that follows depends on it.
    EXPECT_EQ(install({make("log2")}, {db}), lvmInstallFailed);
    ASSERT_EQ(start(), lvmOk);
    EXPECT_EQ(readRecord(8), "precious");
}

TEST_F(LvmStart, takesTheWholeSpaceOfItsVolumes)
{
    const std::string log = make("log"), db = make("db"), more = make("more", 9);
    // The files are sparse, so their blocks must be claimed at installation. If that were put off,
    // a full disk would show only when a database page is written.
    filesSetSpace(1 << 20);
    EXPECT_EQ(install({log}, {db}), lvmInstallFailed);
    filesForgetFaults();
    // The failed attempt must not leave anything on the volumes that makes them look used.
    ASSERT_EQ(install({log}, {db}), lvmOk);
    filesSetSpace(1 << 20);
    EXPECT_EQ(lvmAddVol(lvDb, more), lvmNotAvailable);
    filesForgetFaults();
    ASSERT_EQ(lvmAddVol(lvDb, more), lvmOk);
    struct stat status;
    ASSERT_EQ(stat(more.c_str(), &status), 0);
    // st_blocks counts units of 512 bytes; a sparse file would have fewer than its size needs.
    EXPECT_GE(status.st_blocks * 512, status.st_size);
}

// Restart records are written to page 16 and then to page 1.
TEST_F(LvmStart, survivesHalfWrittenRestartRecords)
{
    const Names volumes{make("log"), make("db")};
    ASSERT_EQ(install({volumes[0]}, {volumes[1]}), lvmOk);
    writeRecord("old");
    const std::string old[] = {contentOf(volumes[0]), contentOf(volumes[1])};
    writeRecord("new");
    const std::string fresh[] = {contentOf(volumes[0]), contentOf(volumes[1])};
    lvmEnd();

    // With page 16 torn, page 1 still has the old record. With page 1 torn, page 16 is already
    // complete and the new record counts. At each moment one of the two pages is whole.
    for (const std::size_t torn : {16, 1})
        for (std::size_t sector = 1; sector < lvmSectors; sector++) {
            // Both volumes are torn at the same place, so neither can help the other out.
            for (std::size_t i = 0; i < volumes.size(); i++) {
                std::string content = old[i];
                const auto write = [&](std::size_t page, std::size_t size) {
                    content.replace(page * lvmPageSize, size, fresh[i], page * lvmPageSize, size);
                };
                if (torn == 1) write(16, lvmPageSize);
                write(torn, sector * blkSectorSize);
                ASSERT_EQ(fileReplace(volumes[i], content), 0);
            }
            ASSERT_EQ(start(), lvmOk) << "page " << torn << " torn at sector " << sector;
            EXPECT_EQ(readRecord(3), torn == 1 ? "new" : "old");
            lvmEnd();
        }
}

TEST_F(LvmStart, refusesVolumesThatDoNotFit)
{
    const std::string log = make("log"), db = make("db"), second = make("db2"), other = make("other", 9);
    ASSERT_EQ(install({log}, {db, second}), lvmOk);
    for (const std::string& name : {log, db, second}) copyFile(name, name + ".old");
    // Two more records put the old copies two checkpoints behind. A lag of one would be accepted,
    // since a stop between two volumes can cause it.
    writeRecord("new");
    writeRecord("newer");
    lvmEnd();
    for (const std::string& name : {log, db, second}) copyFile(name, name + ".good");

    const struct {
        const char* what;
        std::string from, to;
        const char* told;
    } cases[] = {
        {"another volume of the same server", second + ".good", db, "0293"},
        {"an older copy", db + ".old", db, "0228"},
        {"an older copy of the first volume", log + ".old", log, "0228"},
        {"an empty file", make("empty"), db, "0228"},
        {"another size", other, second, "0228"},
    };
    // Each case puts one wrong file in place, expects the message for that volume and the one for
    // the whole start, and then restores the good files.
    for (const auto& one : cases) {
        copyFile(one.from, one.to);
        const std::string told = refusal();
        EXPECT_NE(told.find(one.told), told.npos) << one.what << ": " << told;
        EXPECT_NE(told.find("0229"), told.npos) << one.what << ": " << told;
        for (const std::string& name : {log, db, second}) copyFile(name + ".good", name);
    }
    ASSERT_EQ(fileRemove(db), 0);
    EXPECT_NE(refusal().find("0268"), std::string::npos);
    copyFile(db + ".good", db);
    // None of the refusals has done harm: with the right files back, the last record is there.
    ASSERT_EQ(start(), lvmOk);
    EXPECT_EQ(readRecord(5), "newer");
}

TEST_F(LvmStart, refusesVolumesOfOthers)
{
    const std::string log = make("log"), db = make("db"), log2 = make("log2"), db2 = make("db2");
    ASSERT_EQ(install({log}, {db}), lvmOk);
    lvmEnd();
    // The second installation in this folder replaces the definition file, so the first one is
    // kept for later.
    copyFile(folder / "zoruzev.dsk", folder / "first");
    ASSERT_EQ(install({log2}, {db2}), lvmOk);
    lvmEnd();

    // The log of one installation is combined with the database of the other. Both are intact, but
    // they don't belong together.
    ASSERT_EQ(fileReplace(folder / "zoruzev.dsk", log + "\n" + db2 + "\n"), 0);
    EXPECT_NE(refusal().find("0227"), std::string::npos);
    copyFile(folder / "first", folder / "zoruzev.dsk");
    copyFile(db, folder / "kept");
    copyFile(db2, db);
    EXPECT_NE(refusal().find("0227"), std::string::npos);
    // Formatting writes the contents anew, but it must not overwrite a volume that belongs to
    // another installation.
    EXPECT_NE(refusal(LvmMode::format).find("0227"), std::string::npos);
    copyFile(folder / "kept", db);

    File file; // stands for another process that uses the volume
    ASSERT_EQ(file.open(db, fileRead), 0);
    ASSERT_TRUE(file.lock());
    EXPECT_NE(refusal().find("0226"), std::string::npos);
    ASSERT_EQ(file.close(), 0);
    EXPECT_EQ(start(), lvmOk);
}

TEST_F(LvmStart, goesOnWithTheMirrorCopy)
{
    const std::string log = make("log"), db = make("db"), mirror = make("mirror");
    ASSERT_EQ(install({log}, {db}), lvmOk);
    addCopy(mirror);
    lvmEnd();
    ASSERT_EQ(start(), lvmOk);
    EXPECT_EQ(stateOf(mirror), LvmCopyState::synced);
    lvmEnd();

    copyFile(db, folder / "kept");
    // The volume is now blank, and the start must go on with the mirror alone.
    make("db");
    ASSERT_EQ(start(), lvmOk);
    EXPECT_EQ(stateOf(db), LvmCopyState::offline);
    lvmEnd();
    copyFile(folder / "kept", db);
    ASSERT_EQ(start(), lvmOk);
    // Once a start has gone on without a copy, its return isn't enough to make it good. Reading
    // from it could give outdated pages.
    EXPECT_EQ(stateOf(db), LvmCopyState::offline) << "it has missed what was written without it";
    lvmEnd();

    ASSERT_EQ(fileRemove(mirror), 0);
    // The only copy left is offline, so a normal start has nothing it may rely on.
    EXPECT_NE(refusal().find("0229"), std::string::npos);
    ASSERT_EQ(start(LvmMode::format), lvmOk) << "what is written anew needs any copy";
    EXPECT_EQ(stateOf(db), LvmCopyState::synced);
    lvmEnd();

    make("db", 6);
    ASSERT_EQ(start(LvmMode::format), lvmOk) << "and any that can be made again";
    EXPECT_EQ(stateOf(mirror), LvmCopyState::synced);
}

// The disk with the newer copies is missing at a start that finds the older ones again.
TEST_F(LvmStart, takesOlderCopiesOnlyWhenTold)
{
    // The mirrors fall behind in two ways: they are away during a start, or their writes fail
    // while the server runs. In both cases their own tables still call them good.
    for (const bool isMissing : {true, false}) {
        const Names newer{make("log"), make("db")}, older{make("mirrorlog"), make("mirrordb")};
        // Moves the lost files away and brings the found ones back, as if disks were unplugged and
        // plugged in again.
        const auto exchange = [](const Names& lost, const Names& found) {
            for (const std::string& name : lost) ASSERT_EQ(rename(name.c_str(), (name + ".away").c_str()), 0);
            for (const std::string& name : found) ASSERT_EQ(rename((name + ".away").c_str(), name.c_str()), 0);
        };
        ASSERT_EQ(install({newer[0]}, {newer[1]}), lvmOk);
        addCopy(older[1]);
        addCopy(older[0], lvLog);
        writeRecord("old");
        if (isMissing) {
            lvmEnd();
            exchange(older, {});
            ASSERT_EQ(start(), lvmOk);
        } else {
            fileFail({FileOperation::write, "/mirror", EIO, 1, true});
        }
        // Many records put the mirrors far behind, so that their tables can't pass for those of
        // the last checkpoint.
        for (int i = 0; i < 9; i++) writeRecord("new");
        lvmEnd();
        filesForgetFaults();

        exchange(newer, isMissing ? older : Names());
        // The older copies would be usable by themselves. The start still stops and names the
        // missing volumes, because going on would silently lose the new records.
        const std::string told = refusal();
        for (const std::string& part :
             {"KVQ0264E Volume " + newer[0], "KVQ0264E Volume " + newer[1], std::string("KVQ0259E")})
            EXPECT_NE(told.find(part), told.npos) << part << " in " << told;
        // A definition file that names just this volume is the operator's word that the older
        // copies are to be used.
        ASSERT_EQ(fileReplace(folder / "zoruzev.dsk", older[0]), 0);
        ASSERT_EQ(start(), lvmOk);
        EXPECT_EQ(readRecord(3), "old");
        writeRecord("own");
        lvmEnd();
        exchange({}, newer);
        // There are now two histories. The returned volumes have more records, but the one that
        // was chosen must win.
        ASSERT_EQ(start(), lvmOk);
        EXPECT_EQ(readRecord(3), "own") << "what has been written since is not given up";
        lvmEnd();
    }
}

TEST_F(LvmStart, remembersACopyThatFailedDuringACheckpoint)
{
    const std::string log = make("log"), db = make("db"), mirror = make("mirror");
    ASSERT_EQ(install({log}, {db}), lvmOk);
    addCopy(mirror);
    fileFail({FileOperation::write, "mirror"});
    writeRecord("new");
    // The checkpoint itself succeeds, because one copy of the database is left, and the mirror
    // drops out.
    EXPECT_EQ(stateOf(mirror), LvmCopyState::offline);
    lvmEnd();
    ASSERT_EQ(start(), lvmOk);
    // That the mirror is offline must be on the volumes too. Otherwise the next start would take
    // it for good although it lacks the record.
    EXPECT_EQ(stateOf(mirror), LvmCopyState::offline);
    EXPECT_EQ(readRecord(3), "new");

    fileFail({FileOperation::sync, "/db"});
    const Locked lock(LVMV->mutex);
    const LatchHeld latch(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    // With the mirror offline, no copy of the database is left that could take over, so the
    // failure is reported to the caller.
    EXPECT_EQ(lvmCheckpoint(LvmCkpt::record), lvmWriteFailed) << "the last copy";
}

TEST_F(LvmStart, findsTheVolumesWithoutTheWholeDefinitionFile)
{
    const std::string log = make("log"), db = make("db"), file = folder / "zoruzev.dsk";
    // Of this file, installation keeps the first comment, replaces the token of 13 digits and
    // drops the old volume line.
    ASSERT_EQ(fileReplace(file, "#dsk_comment# mine\n#dsk_comment#page_shadow_token:1240102030405\nold\n"), 0);
    ASSERT_EQ(install({log}, {db}), lvmOk);
    lvmEnd();
    const std::string written = contentOf(file);
    const std::size_t token = std::string("#dsk_comment# mine\n#dsk_comment#page_shadow_token:").size();
    // If the token stayed the same, a shadow of the former database could be taken for one of the
    // new.
    EXPECT_NE(written.substr(token, 13), "1240102030405") << "another database, another page shadow";
    EXPECT_EQ(written.substr(token + 13), "\n" + log + "\n" + db + "\n");

    ASSERT_EQ(fileRemove(file), 0);
    // The first pass starts without the file. Each later one starts with what the pass before
    // left: an empty file, then one that names only the database, twice and with blanks and a
    // carriage return.
    for (const std::string& left : {std::string(), "  " + db + "\r\n\n" + db, std::string("#dsk_comment#\n")}) {
        ASSERT_EQ(start(), lvmOk) << left;
        // A volume that is named twice counts once, and the log that isn't named is found as well.
        EXPECT_EQ(LVMV->disks.size(), 2u);
        lvmEnd();
        EXPECT_TRUE(contentOf(file).ends_with("\n" + log + "\n" + db + "\n")) << contentOf(file);
        ASSERT_EQ(fileReplace(file, left), 0);
    }
    // The copy supplied the volumes so far. Without it, a definition file with nothing but a
    // comment gives no volume to start from.
    ASSERT_EQ(fileRemove(file + ".copy"), 0);
    EXPECT_NE(refusal().find("0212"), std::string::npos);
}

// Changes a restart record and a disk state in one checkpoint: an odd step goes with stale, an
// even one with synced. The record is set directly in memory, since lvmWriteRestartRecord would
// make a checkpoint of its own and separate the two.
static void writeStep(int step, const std::string& mirror)
{
    const Locked lock(LVMV->mutex);
    const LatchHeld latch(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    putLe32(lvmRestartSlot(LVMV->recordPage.get(), restartDb), static_cast<std::uint32_t>(step));
    lvmFindDisk(mirror)->state = step % 2 ? LvmCopyState::stale : LvmCopyState::synced;
    ASSERT_EQ(lvmCheckpoint(LvmCkpt::disks), lvmOk);
}

// After a power failure during a checkpoint, the restart records are as new as the tables.
TEST_F(LvmStart, survivesAPowerFailureAtAnyStep)
{
    const std::string log = make("log"), db = make("db"), mirror = make("mirror"), journal = folder / "journal";
    ASSERT_EQ(install({log}, {db}), lvmOk);
    addCopy(mirror);
    lvmEnd();
    // The counter is in shared memory because the child that advances it is killed. In ordinary
    // memory, the parent would never see its steps.
    auto* const done =
        static_cast<int*>(mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    // A new seed for each run covers more cases over time, and the trace shows it when a check
    // fails.
    const unsigned seed = std::random_device()();
    SCOPED_TRACE(seed);
    for (unsigned round = 0; round < 60; round++) {
        const pid_t child = fork();
        if (child == 0) {
            filesKeepUnsynced(journal);
            // The rounds alternate between the two points and stop there at the 1st to the 10th
            // time. Rounds 0 and 1 use the first time, rounds 2 and 3 the second, and round 20
            // begins again with the first.
            pointEnd(round % 2 ? "lvm.checkpoint.tablesWritten" : "lvm.checkpoint.recordsWritten", 1 + round / 2 % 10);
            // The child leaves with _exit so that it doesn't run the parent's cleanup. The parent
            // notices, as it expects an end by a signal.
            if (start() != lvmOk) _exit(1);
            // The counter goes up only after writeStep has returned, so it never counts a step
            // that isn't confirmed.
            for (;; ++*done) writeStep(*done + 1, mirror);
        }
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        ASSERT_TRUE(WIFSIGNALED(status)) << status;
        // The volumes are changed to what a power failure could leave of the writes that weren't
        // synced. Each third round passes 0 instead of a seed.
        filesLoseUnsynced(journal, round % 3 ? seed + round : 0);
        ASSERT_EQ(start(), lvmOk) << "round " << round;
        const int found = static_cast<int>(le32(readRecord(4).data()));
        // A confirmed step must not be lost. The step under way may have become permanent or not,
        // and both are correct.
        EXPECT_TRUE(found == *done || found == *done + 1) << found << " instead of " << *done;
        // The state must fit the step that was found, which shows that record and tables come from
        // the same checkpoint.
        EXPECT_EQ(stateOf(mirror), found % 2 ? LvmCopyState::stale : LvmCopyState::synced) << "round " << round;
        *done = found;
        lvmEnd();
    }
    munmap(done, 4096);
}

// A volume can be one checkpoint ahead of the others when the server stops.
TEST_F(LvmStart, takesTheNewestTablesThatAreWhole)
{
    const std::string log = make("log"), db = make("db");
    ASSERT_EQ(install({log}, {db}), lvmOk);
    for (const char* const record : {"one", "two", "six"}) {
        writeRecord(record);
        for (const std::string& name : {log, db}) copyFile(name, name + record);
    }
    lvmEnd();
    // Combines the log of one checkpoint with the database of another and damages one bit in the
    // log's tables, so that only the database's tables are whole.
    const auto putTogether = [&](const std::string& logOf, const std::string& dbOf) {
        std::string ahead = contentOf(log + logOf);
        ahead[2 * lvmPageSize + 1000] ^= 1; // in the table of volumes
        ASSERT_EQ(fileReplace(log, ahead), 0);
        copyFile(db + dbOf, db);
    };
    // The database is two checkpoints behind the log here. More than the checkpoint under way
    // would be lost, so the start must refuse.
    putTogether("six", "one");
    const std::string told = refusal();
    for (const std::string& part : {"KVQ0264E Volume " + log, "KVQ0264E Volume " + db, std::string("KVQ0259E")})
        EXPECT_NE(told.find(part), told.npos) << part << " in " << told;
    // With a lag of one, the last checkpoint can't have been confirmed, and its predecessor is the
    // right state.
    putTogether("six", "two");
    ASSERT_EQ(start(), lvmOk);
    EXPECT_EQ(readRecord(3), "two");
}

// One of the volumes must have intact tables with everything that was confirmed.
TEST_F(LvmStart, survivesStopsAtAnyTwoWrites)
{
    ASSERT_EQ(install({make("log")}, {make("db")}), lvmOk);
    lvmEnd();
    filesCutPower(); // from here on syncs take no time
    std::uint32_t done = 0, found = 0;
    // Starts, makes the given number of checkpoints and fails at the chosen write after some
    // sectors of it. Only successful checkpoints are counted in done, while found is what the
    // start has read.
    const auto runAndStop = [&](unsigned write, unsigned sectors, int steps) { // false: it was not stopped
        fileFail({FileOperation::write, folder.path(), EIO, write, true, sectors * blkSectorSize});
        LvmRc rc = start();
        if (!rc) found = le32(readRecord(4).data());
        for (; !rc && steps > 0; steps--) {
            const Locked lock(LVMV->mutex);
            const LatchHeld latch(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
            putLe32(lvmRestartSlot(LVMV->recordPage.get(), restartDb), done + 1);
            // The last checkpoint writes only the records, the one before it disks and copies too,
            // so stops fall into both kinds.
            rc = lvmCheckpoint(steps == 1 ? LvmCkpt::record : LvmCkpt::disksAndCopies);
            if (!rc) done++;
        }
        lvmEnd();
        filesForgetFaults();
        return rc != lvmOk;
    };
    testing::internal::CaptureStderr();
    // The first stop hits a start or its two checkpoints, the second one the start that follows.
    // Each loop goes on until its write number is beyond the last write of the run, so no pair is
    // left out.
    for (unsigned first = 1, firstHits = true; firstHits; first++)
        for (unsigned second = 1, secondHits = true; secondHits; second++) {
            firstHits = runAndStop(first, (first + second) % lvmSectors, 2);
            secondHits = runAndStop(second, (first + 3 * second) % lvmSectors, 0);
            // No run has so many writes, so this start is undisturbed and must succeed.
            ASSERT_FALSE(runAndStop(UINT_MAX, 0, 0)) << "writes " << first << " and " << second;
            ASSERT_TRUE(found == done || found == done + 1) << found << " instead of " << done;
            // A step that wasn't confirmed may have survived. It is then the base for the next
            // round.
            done = found;
        }
    (void)testing::internal::GetCapturedStderr();
    filesLoseUnsynced(folder / "journal");
}

// When the database's disk is lost, the log must be enough.
TEST_F(LvmStart, aLogWithoutItsDatabaseSurvivesStopsAtAnyWrite)
{
    const std::string log = make("log"), db = make("db");
    ASSERT_EQ(install({log}, {db}), lvmOk);
    writeRecord("kept");
    lvmEnd();
    // Stops a start at the given write, which gets through with 0 to 7 sectors, and gives the log
    // the normal mode whatever the mode of the database is.
    const auto startUntil = [&](unsigned write, LvmMode database) {
        fileFail({FileOperation::write, folder.path(), EIO, write, true, write % lvmSectors * blkSectorSize});
        const LvmRc rc = lvmInit(LvmMode::normal, LvmMode::normal, database);
        lvmEnd();
        filesForgetFaults();
        return rc;
    };
    testing::internal::CaptureStderr();
    for (unsigned write = 1, stops = true; stops; write++) {
        // The rounds end with the first normal start that needs fewer writes than the number
        // reached.
        stops = startUntil(write, LvmMode::normal) != lvmOk;
        ASSERT_EQ(fileRemove(db), 0);
        // In turn, the lost database file is replaced by an empty one, by one of 1 MB, or not at
        // all, before formatting is interrupted as well.
        if (write % 3) make("db", write % 3 - 1);
        (void)startUntil(write, LvmMode::format);
        // The new file has 0 to 4 MB, less than it had at installation, so formatting must also
        // bring it to its size.
        make("db", write % 5);
        ASSERT_EQ(lvmInit(LvmMode::normal, LvmMode::normal, LvmMode::format), lvmOk) << write;
        // The record comes from the log alone, since nothing of the old database volume is left.
        EXPECT_EQ(readRecord(4), "kept");
        EXPECT_EQ(stateOf(db), LvmCopyState::synced);
        lvmEnd();
    }
    (void)testing::internal::GetCapturedStderr();
}

static bool isHalting()
{
    const Locked lock(LVMV->mutex);
    return LVMV->halting;
}

TEST_F(LvmStart, haltsAfterTheCheckpointUnderWay)
{
    ASSERT_EQ(install({make("log")}, {make("db")}), lvmOk);
    // The writer stops in the middle of its checkpoint. It must not hold the mutex at this point,
    // because isHalting needs it while the writer waits.
    pointHold("lvm.checkpoint.recordCopyWritten");
    std::thread writer([] { writeRecord("last"); });
    ASSERT_TRUE(pointAwait("lvm.checkpoint.recordCopyWritten"));
    std::atomic<bool> isHalted{false};
    std::thread halt([&] {
        lvmHalt();
        isHalted = true;
    });
    while (!isHalting()) pkDelayThread(1);
    // The checkpoint is still held, so lvmHalt must not have returned.
    EXPECT_FALSE(isHalted);
    pointRelease("lvm.checkpoint.recordCopyWritten");
    writer.join();
    halt.join();
    lvmEnd();
    ASSERT_EQ(start(), lvmOk);
    // The record was under way when halting began and still had to become permanent.
    EXPECT_EQ(readRecord(4), "last");
}

// Changes of the database's volumes, also while pages are written.
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <random>
#include <thread>

#include "buildfolder.h"
#include "kernel/bytes.h"
#include "kernel/paths.h"
#include "kernel/serverstate.h"
#include "log/lvm_private.h"
#include "output/repository.h"
#include "output/stream.h"
#include "platform/filefaults.h"
#include "platform/pointcontrol.h"
#include "support/testfolder.h"

// Changes the volumes of a small database in a temporary folder and checks the outcome in two
// ways: describe() condenses volumes, copies and partitions into a short text, and Pages rereads
// content that tells which page and version it belongs to. The constructor installs one log volume
// and one data volume and starts on them. Deletion and copying may go on in background processes,
// so tests call awaitProcesses before they look at a final state, and restart to see that the
// state was also stored. File faults and held points choose the moment of a failure or an overlap.
struct LvmConfig : testing::Test {
    static void SetUpTestSuite() { EXPECT_EQ(outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt"), ""); }
    LvmConfig()
    {
        // The registry names the test folder as the path of server x, so it has to be written
        // before it is opened and before instance x is selected.
        EXPECT_EQ(fileReplace(folder / "registry", "[Server/x]\nPath=" + folder.path()), 0);
        EXPECT_EQ(psOpenRegistry(folder / "registry"), 0);
        psSetInstance(InstanceKind::server, "x");
        pkInitThreads();
        // A volume has 1 MB of tables, then partitions of 4 MB. 5 MB therefore give one partition
        // and 13 MB give three, which is why the tests begin with "+a:3/3".
        const std::vector<std::string> log{make("log", 5)}, db{make("a", 13)};
        EXPECT_EQ(lvmInstall(log, db), lvmOk);
        restart();
    }
    ~LvmConfig() override
    {
        // Faults and held points go first: a process still waiting at a point would keep
        // awaitProcesses from returning. lvmEnd comes last because processes that are still
        // running use the volumes.
        filesForgetFaults();
        pointsForget();
        awaitProcesses();
        lvmEnd();
    }

    // Sets the size and writes nothing, so a new file reads as zeros and counts as unused. Called
    // for an existing name, it gives that file another size.
    std::string make(const std::string& name, std::uint64_t megabytes) const
    {
        File file;
        EXPECT_EQ(file.open(folder / name, fileWrite | fileCreate), 0);
        EXPECT_EQ(file.resize(megabytes << 20), 0);
        return folder / name;
    }
    // Compares the description from before the stop with the one that the start builds from the
    // disk. A change that was made in memory but not stored shows up here.
    static void restart()
    {
        const std::string before = describe();
        lvmEnd();
        ASSERT_EQ(lvmInit(LvmMode::normal, LvmMode::normal, LvmMode::normal), lvmOk);
        EXPECT_EQ(describe(), before);
    }
    // "+a:3/3" is a volume with all of its 3 partitions in use; "+a~b:3/3" has a stale copy, "+a-b:3/3" an offline one.
    static std::string describe(LvId id = lvDb)
    {
        std::string text;
        for (const LvmVolumeInfo& volume : lvmQueryVolumes(id)) {
            if (!text.empty()) text += " ";
            for (const LvmVolumeInfo::Copy& copy : volume.copies) {
                const char state = copy.state == LvmCopyState::synced  ? '+'
                                   : copy.state == LvmCopyState::stale ? '~'
                                                                       : '-';
                // The state sign is put before the bare file name: a synced copy "/tmp/t/a"
                // becomes "+a".
                text += state + copy.name.substr(copy.name.rfind('/') + 1);
            }
            // A partition has 1024 pages, so 3072 allocated of 3072 defined pages give ":3/3". The
            // numbers belong to the volume as a whole, not to a single copy.
            text +=
                ":" + std::to_string(volume.allocatedPages / 1024) + "/" + std::to_string(volume.definedPages / 1024);
        }
        return text;
    }
    // Polls until the process list is empty. It does not return while a process is held at a
    // point, so a test has to release the point first.
    static void awaitProcesses()
    {
        for (ProcInfo info; procNextInfo(0, info);) pkDelayThread(1);
    }

    // Lets the copy be larger than the original and leaves the outcome in `added`: the surplus
    // megabytes and the number of the copying process, which is 0 when there is nothing to copy.
    LvmRc addCopy(const std::string& name, std::uint64_t megabytes = 13, const std::string& copied = "a")
    {
        return lvmAddCopy(lvDb, make(name, megabytes), folder / copied, true, added);
    }
    LvmRc varyOn(const std::string& name) { return lvmVaryOn(folder / name, process); }
    LvmRc varyOff(const std::string& name) const { return lvmVaryOff(folder / name); }
    LvmRc remove(const std::string& name) { return lvmDelVol(folder / name, process); }
    // Takes both steps. After lvmResize alone the extension stays pending, and a further lvmResize
    // is refused with lvmExtendRuns.
    void grow(std::uint32_t capacity) const
    {
        EXPECT_EQ(lvmResize(lvDb, capacity), lvmOk);
        EXPECT_EQ(lvmCommitExtend(lvDb), lvmOk);
    }

    const TestFolder folder;
    LvmNewCopy added;
    ProcessNumber process = 0;
};

// ---- Pages that tell their number and version -------------------------------------------------------------------

class Pages
{
public:
    // Version 0 means that a page was not written yet. Buffers are allocated at the first write,
    // so a large `count` costs little.
    explicit Pages(std::uint32_t count) : versions(count), buffers(count) {}

    void write(std::uint32_t page)
    {
        PagePointer& buffer = buffers[page];
        // The buffer is kept between writes because the loop below fills it only up to
        // lvmTrailerAt; the trailer has to carry over to the next write of the same page.
        if (!buffer) {
            buffer = pkNewPage();
            std::fill_n(buffer.get(), lvmPageSize, std::byte{});
        }
        versions[page]++;
        // Each 8-byte word holds version + offset * page. For version 3 of page 2 the words are 3,
        // 19, 35 and so on, so a page in the wrong place or a mix of two versions is noticed. On
        // page 0 the words hold the version alone.
        for (std::size_t at = 0; at < lvmTrailerAt; at += 8) putLe64(&buffer[at], versions[page] + at * page);
        EXPECT_EQ(lvmWritePage(lvDb, page, buffer.get()), lvmOk) << page;
    }
    // With the step 37, 3072 pages give 84 writes, from page 0 to page 3071, and so touch both
    // ends of the three partitions.
    void writeSome(std::uint32_t step = 37)
    {
        for (std::uint32_t page = 0; page < versions.size(); page += step) write(page);
    }
    // Rereads the pages that were written at least once and expects the last version. A failed
    // ASSERT leaves this method but not the calling test, which goes on unless it asks
    // HasFatalFailure.
    void check() const
    {
        const PagePointer found = pkNewPage();
        for (std::uint32_t page = 0; page < versions.size(); page++) {
            if (!versions[page]) continue;
            ASSERT_EQ(lvmReadPage(lvDb, page, found.get()), lvmOk) << page;
            for (std::size_t at = 0; at < lvmTrailerAt; at += 8)
                ASSERT_EQ(le64(&found[at]), versions[page] + at * page) << page;
        }
    }

private:
    std::vector<std::uint64_t> versions;
    std::vector<PagePointer> buffers;
};

// The length makes files of different size comparable: 12 MB are the three partitions that a 13 MB
// volume and its 18 MB copy have in common. The file must have at least the first megabyte, or
// substr throws.
static std::string dataOf(const std::string& file, std::size_t megabytes) // without the tables at the file's beginning
{
    std::string content;
    EXPECT_EQ(fileReadAll(file, content), 0);
    return content.substr(1 << 20, megabytes << 20);
}

// Captures stderr while `work` runs. Messages of background processes are caught only if `work`
// also waits for them, and calls cannot be nested, as GoogleTest allows one capture at a time.
static std::string told(const std::function<void()>& work)
{
    testing::internal::CaptureStderr();
    work();
    return testing::internal::GetCapturedStderr();
}

// ---- The list of the volumes ------------------------------------------------------------------------------------

TEST_F(LvmConfig, NoVolumeGoesWhileTheListLacksThoseThatStay)
{
    // The list of the volumes cannot be written. Adding b still succeeds, but the list on disk
    // does not know b. If a went now, the next start would find a list that names just the deleted
    // volume.
    fileFail({.operation = FileOperation::write, .name = "zoruzev.dsk", .error = ENOSPC, .lasts = true});
    ASSERT_EQ(addCopy("b"), lvmOk);
    awaitProcesses();
    EXPECT_EQ(remove("a"), lvmWriteFailed);
    EXPECT_EQ(describe(), "+a+b:3/3");
    filesForgetFaults();
    EXPECT_EQ(remove("a"), lvmOk);
    // With the file of a gone, the restart succeeds only if the list now names b.
    EXPECT_EQ(fileRemove(folder / "a"), 0);
    restart();
}

// ---- Size -------------------------------------------------------------------------------------------------------

TEST_F(LvmConfig, GrowsAndShrinksInTwoSteps)
{
    // 12 MB hold 1 MB of tables and two partitions; the remaining 3 MB are too few for a third.
    ASSERT_EQ(lvmAddVol(lvDb, make("b", 12)), lvmOk);
    EXPECT_EQ(describe(), "+a:3/3 +b:0/2");
    restart();
    Pages pages(5 * 1024);
    ASSERT_EQ(lvmResize(lvDb, 5), lvmOk);
    pages.writeSome(); // before lvmCommitExtend
    EXPECT_EQ(lvmResize(lvDb, 5), lvmExtendRuns);
    // The abort keeps 4 of the 5 partitions, so b falls from two used partitions to one. The pages
    // already written to the fifth stay in the file, and pages.check finds them once grow has
    // taken that partition again.
    EXPECT_EQ(lvmAbortExtend(lvDb, 4), lvmOk);
    EXPECT_EQ(describe(), "+a:3/3 +b:1/2");
    grow(5);
    restart();
    pages.check();

    // Beginning a reduction reserves the right to it and blocks a second one, but frees nothing.
    // The partitions go at the commit, so the abort has nothing to restore.
    ASSERT_EQ(lvmBeginReduce(lvDb, 2), lvmOk);
    EXPECT_EQ(lvmBeginReduce(lvDb, 1), lvmReduceRuns);
    EXPECT_EQ(describe(), "+a:3/3 +b:2/2") << "nothing is given back yet";
    lvmAbortReduce(lvDb);
    ASSERT_EQ(lvmBeginReduce(lvDb, 2), lvmOk);
    EXPECT_EQ(lvmCommitReduce(lvDb, 2), lvmOk);
    EXPECT_EQ(describe(), "+a:2/3 +b:0/2");
    restart();
    // After the reduction b holds no data, so nothing has to move: the deletion is finished on
    // return and no process is started.
    EXPECT_EQ(remove("b"), lvmOk);
    EXPECT_EQ(process, 0u);
    EXPECT_EQ(describe(), "+a:2/3");
    restart();
}

// ---- Deletion ---------------------------------------------------------------------------------------------------

TEST_F(LvmConfig, ADeletedVolumesPagesMoveElsewhere)
{
    ASSERT_EQ(lvmAddVol(lvDb, make("b", 12)), lvmOk);
    ASSERT_EQ(lvmAddVol(lvDb, make("c", 13)), lvmOk);
    // The fourth partition goes to b, which leaves one partition free on b and three on c as
    // targets for the data of a.
    grow(4);
    Pages pages(4 * 1024);
    pages.writeSome(5);

    pointHold("lvm.checkpoint.recordsWritten");
    ASSERT_EQ(remove("a"), lvmOk);
    ASSERT_TRUE(pointAwait("lvm.checkpoint.recordsWritten")); // one partition has moved
    // These changes are refused while partitions move. File d does not even exist, so the running
    // deletion is noticed before the file is looked at.
    EXPECT_EQ(lvmVaryOff(folder / "a"), lvmDeleteRuns);
    EXPECT_EQ(lvmResize(lvDb, 5), lvmDeleteRuns);
    EXPECT_EQ(lvmAddVol(lvDb, folder / "d"), lvmDeleteRuns);
    // The cancelled process is still held at the point and can react only after the release, so
    // its message has to be captured around both the release and the wait.
    EXPECT_EQ(procCancelProcess(process), procOk);
    const std::string cancelled = told([&] {
        pointRelease("lvm.checkpoint.recordsWritten");
        awaitProcesses();
    });
    EXPECT_NE(cancelled.find("deletion of database volume " + folder / "a was cancelled"), cancelled.npos) << cancelled;
    // The partition that has moved to b stays there; the cancellation stops further moves and
    // undoes none.
    EXPECT_EQ(describe(), "+a:2/3 +b:2/2 +c:0/3");
    restart();
    pages.check();

    const std::string deleted = told([&] {
        ASSERT_EQ(remove("a"), lvmOk);
        // Writes while the remaining partitions move. A write that went only to the old place
        // would be missing in the checks after the file of a is gone.
        pages.writeSome();
        awaitProcesses();
    });
    EXPECT_NE(deleted.find(folder / "a is deleted"), deleted.npos) << deleted;
    EXPECT_EQ(describe(), "+b:2/2 +c:2/3");
    ASSERT_EQ(fileRemove(folder / "a"), 0);
    pages.check();
    restart();
    pages.check();
}

TEST_F(LvmConfig, AFailedMoveLosesNothing)
{
    ASSERT_EQ(lvmAddVol(lvDb, make("b", 13)), lvmOk);
    Pages pages(3 * 1024);
    pages.writeSome();
    // The writes to b fail from the twelfth on, when the move has begun. Volume a must keep the
    // data until the move is complete, so the check below succeeds and a second deletion can start
    // afresh.
    fileFail({FileOperation::write, "/b", EIO, 12, true});
    ASSERT_EQ(remove("a"), lvmOk);
    const std::string failed = told(awaitProcesses);
    EXPECT_NE(failed.find(folder / "a could not be deleted"), failed.npos) << failed;
    filesForgetFaults();
    pages.check();
    ASSERT_EQ(remove("a"), lvmOk);
    awaitProcesses();
    EXPECT_EQ(describe(), "+b:3/3");
    pages.check();
}

// ---- Loss -------------------------------------------------------------------------------------------------------

// The start goes on without them, also after a stop at any of its writes.
TEST_F(LvmConfig, LostVolumesWithoutDataAreNotNeeded)
{
    const auto start = [] { return lvmInit(LvmMode::normal, LvmMode::normal, LvmMode::normal); };
    ASSERT_EQ(lvmAddVol(lvDb, make("z", 12)), lvmOk);
    grow(5);
    Pages pages(5 * 1024);
    pages.writeSome();
    // The loop needs a value other than lvmOk to begin. It ends when a start succeeds despite the
    // fault, that is, when `write` exceeds the number of writes a start makes.
    LvmRc interrupted = lvmFailed, rc = lvmOk;
    for (unsigned write = 1; interrupted; write++) {
        ASSERT_EQ(lvmAddVol(lvDb, make("b", 13)), lvmOk);
        ASSERT_EQ(addCopy("c", 13, "b"), lvmOk);
        ASSERT_EQ(lvmAddVol(lvLog, make("log2", 9)), lvmOk);
        lvmEnd();
        for (const char* const lost : {"b", "c", "log2"}) ASSERT_EQ(fileRemove(folder / lost), 0);
        // The folder's path matches the files of all volumes, so the start breaks off at write 1,
        // then 2, and so on. The second start, without the fault, has to cope with what was half
        // done.
        fileFail({FileOperation::write, folder.path(), EIO, write, true});
        (void)told([&] {
            interrupted = start();
            lvmEnd();
            filesForgetFaults();
            rc = start();
        });
        ASSERT_EQ(rc, lvmOk) << "write " << write;
        ASSERT_EQ(describe() + describe(lvLog), "+a:3/3 +z:2/2+log:1/1");
    }
    pages.check();
    // The opposite case: with six partitions in use, one more than a and z offer, b holds data.
    // Its loss must stop the start.
    ASSERT_EQ(lvmAddVol(lvDb, make("b", 13)), lvmOk);
    grow(6);
    lvmEnd();
    ASSERT_EQ(fileRemove(folder / "b"), 0);
    EXPECT_NE(told([&] { EXPECT_EQ(start(), lvmStartFailed); }).find("0229"), std::string::npos);
}

// ---- Copies -----------------------------------------------------------------------------------------------------

TEST_F(LvmConfig, ANewCopyFollowsWhileEverybodyWrites)
{
    Pages pages(3 * 1024);
    pages.writeSome();
    std::atomic<bool> isDone{false};
    std::atomic<std::uint32_t> writes = 0;
    std::thread writer([&] {
        // 1009 and 3072 have no common divisor, so the writer visits all 3072 pages before it
        // repeats one, and jumps across the volume: 0, 1009, 2018, 3027, 964.
        for (std::uint32_t page = 0; !isDone; page = (page + 1009) % (3 * 1024), writes++) pages.write(page);
    });
    pointHold("lvm.copy.step");
    ASSERT_EQ(addCopy("b", 18), lvmOk);
    EXPECT_EQ(added.excessMB, 5);
    EXPECT_NE(added.process, 0u);
    ASSERT_TRUE(pointAwait("lvm.copy.step"));
    // The copying stands still while 100 more writes go through, so they have to reach the new
    // copy without its help.
    for (const std::uint32_t before = writes; writes < before + 100;)
        pkDelayThread(1); // until copied and uncopied pages were written
    pointRelease("lvm.copy.step");
    awaitProcesses();
    // The writer must have ended before the files are compared, as a write could be between the
    // two copies. Pages has no lock either, so this thread uses it again only after the join.
    isDone = true;
    writer.join();
    EXPECT_EQ(describe(), "+a+b:3/3");
    EXPECT_TRUE(dataOf(folder / "a", 12) == dataOf(folder / "b", 12));
    restart();
    // With a offline, the check can read only what the copying and the writer put on b.
    ASSERT_EQ(varyOff("a"), lvmOk);
    EXPECT_EQ(describe(), "-a+b:3/3");
    pages.check();
    restart();
    ASSERT_EQ(remove("a"), lvmOk);
    EXPECT_EQ(describe(), "+b:3/3");
    restart();
    pages.check();
}

TEST_F(LvmConfig, ACopyThatComesBackGetsWhatItMissed)
{
    Pages pages(3 * 1024);
    pages.writeSome();
    ASSERT_EQ(addCopy("b"), lvmOk);
    awaitProcesses();
    ASSERT_EQ(varyOff("a"), lvmOk);
    // These versions reach b alone, so a has old but intact pages when it comes back.
    pages.writeSome();
    restart();

    // Given a command's stream, lvmVaryOn does the copying itself instead of starting a process,
    // so the copy is synced and `process` is 0 when it returns.
    const OutStream out = outOpenStream("", catchNothing, StreamType::command);
    EXPECT_EQ(lvmVaryOn(folder / "a", process, out.get()), lvmOk);
    outCloseStream(out);
    EXPECT_EQ(process, 0u);
    EXPECT_EQ(describe(), "+a+b:3/3") << "when the call returns";
    EXPECT_TRUE(dataOf(folder / "a", 12) == dataOf(folder / "b", 12));
    ASSERT_EQ(varyOff("b"), lvmOk);
    pages.check();

    make("b", 14); // the file gets another size
    EXPECT_EQ(varyOn("b"), lvmNotAvailable);
    EXPECT_EQ(describe(), "+a-b:3/3");
}

TEST_F(LvmConfig, NewCopiesAreFilledOneAfterTheOther)
{
    Pages pages(3 * 1024);
    pages.writeSome();
    // The point holds the first copying, so both new copies are still stale when the pages are
    // written again. They must get these writes although they are not yet filled.
    pointHold("lvm.copy.step");
    ASSERT_EQ(addCopy("b"), lvmOk);
    ASSERT_EQ(addCopy("c"), lvmOk);
    EXPECT_EQ(describe(), "+a~b~c:3/3");
    pages.writeSome();
    pointRelease("lvm.copy.step");
    awaitProcesses();
    EXPECT_EQ(describe(), "+a+b+c:3/3");
    EXPECT_TRUE(dataOf(folder / "a", 12) == dataOf(folder / "c", 12));
}

TEST_F(LvmConfig, ACopyThatCannotBeFilledIsOffline)
{
    Pages pages(3 * 1024);
    pages.writeSome();
    pointHold("lvm.copy.step");
    ASSERT_EQ(addCopy("b"), lvmOk);
    ASSERT_TRUE(pointAwait("lvm.copy.step"));
    EXPECT_EQ(describe(), "+a~b:3/3");
    EXPECT_EQ(varyOff("b"), lvmSyncRuns);
    EXPECT_EQ(remove("b"), lvmSyncRuns);
    const ProcessNumber copying = added.process;
    ProcInfo info;
    ASSERT_TRUE(procNextInfo(copying, info));
    // The 13 MB volume has 12 MB of partitions; the megabyte of tables is not copied.
    EXPECT_EQ(info.text, "Volume " + folder / "b: 0 of 12 megabytes copied.");
    EXPECT_EQ(procCancelProcess(copying), procOk);
    const std::string cancelled = told([&] {
        pointRelease("lvm.copy.step");
        awaitProcesses();
    });
    EXPECT_NE(cancelled.find(folder / "b was cancelled"), cancelled.npos) << cancelled;
    EXPECT_EQ(describe(), "+a-b:3/3");

    // Once the target cannot be written, once the source cannot be read. Either way the incomplete
    // copy b goes offline, while a stays in use even though its reads failed.
    for (const bool copyFails : {true, false}) {
        fileFail({copyFails ? FileOperation::write : FileOperation::read, copyFails ? "/b" : "/a", EIO, 12, true});
        const std::string failed = told([&] {
            ASSERT_EQ(varyOn("b"), lvmOk);
            awaitProcesses();
        });
        filesForgetFaults();
        EXPECT_NE(failed.find("Copying to database volume " + folder / "b has failed"), failed.npos) << failed;
        EXPECT_EQ(describe(), "+a-b:3/3");
    }
    restart();
    ASSERT_EQ(varyOn("b"), lvmOk);
    awaitProcesses();
    EXPECT_EQ(describe(), "+a+b:3/3");
}

TEST_F(LvmConfig, ADamagedPageDoesNotSpread)
{
    Pages pages(3 * 1024);
    pages.writeSome();
    ASSERT_EQ(addCopy("b"), lvmOk);
    awaitProcesses();
    const std::string good = dataOf(folder / "b", 12);
    File file;
    ASSERT_EQ(file.open(folder / "a", fileWrite), 0);
    // Damages nine bytes of page 37, which writeSome has written. Filling c has to notice this,
    // take the page from b and also mend a; `good` was read from b before.
    ASSERT_EQ(file.writeAt((1 << 20) + 37 * lvmPageSize + 1000, std::vector<std::byte>(9, std::byte{77})), 0);
    ASSERT_EQ(addCopy("c"), lvmOk);
    awaitProcesses();
    EXPECT_TRUE(dataOf(folder / "c", 12) == good);
    EXPECT_TRUE(dataOf(folder / "a", 12) == good);
}

// The database grows while the first copy is filled.
TEST_F(LvmConfig, StaleCopiesAreFilledAfterTheNextStart)
{
    Pages pages(3 * 1024);
    ASSERT_EQ(lvmBeginReduce(lvDb, 2), lvmOk);
    ASSERT_EQ(lvmCommitReduce(lvDb, 2), lvmOk);
    ASSERT_EQ(addCopy("b"), lvmOk);
    awaitProcesses();
    pointHold("lvm.copy.step");
    ASSERT_EQ(addCopy("c"), lvmOk);
    ASSERT_TRUE(pointAwait("lvm.copy.step"));
    // A cancellation normally makes the unfinished copy offline. During a halt it must stay stale,
    // so that the next start can fill it again.
    ASSERT_TRUE(pkBeginHalt());
    procCancelProcess(added.process);
    pointRelease("lvm.copy.step");
    awaitProcesses();
    pkEndHalt();
    EXPECT_EQ(describe(), "+a+b~c:2/3") << "the halt does not cost a copy";
    {
        // Makes b stale too, and stores it, as restart reads the states from the disk. The change
        // and the checkpoint are made under the mutex and the exclusive checkpoint latch.
        const Locked lock(LVMV->mutex);
        const LatchHeld latch(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
        lvmFindDisk(folder / "b")->state = LvmCopyState::stale;
        ASSERT_EQ(lvmCheckpoint(LvmCkpt::disks), lvmOk);
    }
    restart();

    pointHold("lvm.copy.step");
    lvmStartStaleSync();
    ASSERT_TRUE(pointAwait("lvm.copy.step"));
    // The third partition is added and written while b is being filled and c still waits. Both
    // have to include it although the copying began with two partitions.
    grow(3);
    pages.writeSome(5);
    pointRelease("lvm.copy.step");
    awaitProcesses();
    EXPECT_EQ(describe(), "+a+b+c:3/3");
    const std::string data = dataOf(folder / "a", 12);
    EXPECT_TRUE(dataOf(folder / "b", 12) == data);
    EXPECT_TRUE(dataOf(folder / "c", 12) == data);
    restart();
}

// ---- Power failures ---------------------------------------------------------------------------------------------

// Moves the data from one volume to the other and back, until the power fails. Refusals are ignored: a change may have
// been made before the last power failure.
static void changeForever(const std::string& first, const std::string& second)
{
    ProcessNumber process;
    // Does not return; the process is ended from outside. After a full round the data is on `to`
    // alone and `from` is free, so swapping the two makes the next round move it back.
    for (std::string from = first, to = second;; std::swap(from, to)) {
        LvmNewCopy copy;
        const std::function<LvmRc()> changes[] = {
            [&] { return lvmAddVol(lvDb, to); },
            [&] { return lvmResize(lvDb, 4) != lvmOk ? lvmFailed : lvmCommitExtend(lvDb); },
            [&] { return lvmBeginReduce(lvDb, 3) != lvmOk ? lvmFailed : lvmCommitReduce(lvDb, 3); },
            [&] { return lvmDelVol(from, process); },
            [&] { return lvmAddCopy(lvDb, from, to, false, copy); },
            [&] { return lvmVaryOff(from); },
            [&] { return lvmVaryOn(from, process); },
            [&] { return lvmDelVol(from, process); },
        };
        for (const auto& change : changes) {
            (void)change();
            // Fills copies that an earlier power failure left stale. The wait follows because a
            // running copy or deletion would have the next change refused.
            lvmStartStaleSync();
            LvmConfig::awaitProcesses();
        }
    }
}

TEST_F(LvmConfig, EveryPageSurvivesAPowerFailureAtAnyStep)
{
    Pages pages(3 * 1024);
    pages.writeSome();
    const std::string second = make("b", 13), journal = folder / "journal";
    const unsigned seed = std::random_device()();
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    for (int round = 0; round < 25; round++) {
        // The volumes are closed before the fork, so that parent and child do not work on the same
        // files at once; the child starts for itself.
        lvmEnd();
        static constexpr const char* points[] = {"lvm.checkpoint.tablesWritten", "lvm.checkpoint.recordsWritten",
                                                 "lvm.copy.step"};
        const char* const point = points[random() % 3];
        // The child ends at the 1st to 60th arrival at the chosen point, which spreads the
        // failures over the changes of changeForever.
        const unsigned pass = 1 + random() % 60;
        const pid_t child = fork();
        if (child == 0) {
            filesKeepUnsynced(journal);
            pointEnd(point, pass);
            // A failed start ends with an exit code instead of a signal, which the parent tells
            // apart with WIFSIGNALED. _exit also keeps the child from running the cleanup of the
            // parent's test.
            if (lvmInit(LvmMode::normal, LvmMode::normal, LvmMode::normal) != lvmOk) _exit(1);
            changeForever(folder / "a", second);
        }
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        ASSERT_TRUE(WIFSIGNALED(status)) << status;
        // Unsynced writes are dropped before the parent starts on the files, as a power failure
        // would. The child moves pages but writes no new versions, so the parent's `versions` stay
        // valid for the check.
        filesLoseUnsynced(journal, round % 3 ? random() : 0);
        ASSERT_EQ(lvmInit(LvmMode::normal, LvmMode::normal, LvmMode::normal), lvmOk) << point << " " << pass;
        pages.check();
        ASSERT_FALSE(HasFatalFailure()) << point << " " << pass << " " << describe();
    }
}

// ---- Refusals ---------------------------------------------------------------------------------------------------

TEST_F(LvmConfig, RefusedChangesLeaveEverythingAsItWas)
{
    ASSERT_EQ(addCopy("b"), lvmOk);
    awaitProcesses();
    ASSERT_EQ(lvmAddVol(lvDb, make("second", 5)), lvmOk);
    ASSERT_EQ(addCopy("third", 5, "second"), lvmOk);
    EXPECT_EQ(added.process, 0u) << "nothing to copy";
    ASSERT_EQ(varyOff("third"), lvmOk);
    ASSERT_EQ(lvmAddVol(lvDb, make("fourth", 9)), lvmOk);
    const std::string before = describe();
    EXPECT_EQ(before, "+a+b:3/3 +second-third:0/1 +fourth:0/2");
    const std::string small = make("small", 4), mid = make("mid", 9), large = make("large", 17);

    { // the volume of another server
        LvmOwnRecord own;
        own.configuration = 4711;
        const PagePointer page = pkNewPage();
        std::fill_n(page.get(), lvmPageSize, std::byte{});
        // The record carries a foreign configuration number and is sealed like a real one, so the
        // volume is recognized as another server's and not as a file with other data.
        lvmPutOwnRecord(page.get(), own);
        lvmSealPage(page.get(), lvmRecordAddress);
        File file;
        ASSERT_EQ(file.open(make("foreign", 13), fileWrite), 0);
        ASSERT_EQ(file.writeAt(lvmPageSize, {page.get(), lvmPageSize}), 0);
        File letter; // a file with other data
        ASSERT_EQ(letter.open(make("letter", 13), fileWrite), 0);
        ASSERT_EQ(letter.writeAt(100, std::as_bytes(std::span("Dear Ann"))), 0);
    }
    const auto addVol = [&](const std::string& name) { return lvmAddVol(lvDb, folder / name); };
    const auto copy = [&](const std::string& name, const std::string& copied, bool mayBeLarger = false) {
        return lvmAddCopy(lvDb, folder / name, folder / copied, mayBeLarger, added);
    };
    // The calls run in this order while the array is filled, before the first comparison. Three
    // partitions are in use and six exist (3 + 1 + 2), so 7 is too far, 3 is no change, and 4 is
    // no reduction.
    const struct {
        const char* what;
        LvmRc expected, found;
    } cases[] = {
        {"add: no logical volume", lvmFailed, lvmAddVol(lvNone, mid)},
        {"add: defined", lvmAlreadyDefined, addVol("a")},
        {"add: no file", lvmNotAvailable, addVol("none")},
        {"add: small", lvmTooSmall, addVol("small")},
        {"add: foreign", lvmNotAvailable, addVol("foreign")},
        {"add: other data", lvmNotAvailable, addVol("letter")},
        {"copy: other data", lvmNotAvailable, copy("letter", "a")},
        {"copy: defined", lvmAlreadyDefined, copy("a", "b")},
        {"copy: of nothing", lvmNotFound, copy("mid", "none")},
        {"copy: of a log volume", lvmNotFound, copy("mid", "log")},
        {"copy: smaller", lvmCopyUnsuitable, copy("mid", "a")},
        {"copy: larger", lvmCopyLarger, copy("large", "a")},
        {"copy: foreign", lvmNotAvailable, copy("foreign", "a")},
        {"delete: unknown", lvmFailed, remove("none")},
        {"delete: the good one of two, without data", lvmMirrorsNotInSync, remove("second")},
        {"off: unknown", lvmFailed, varyOff("none")},
        {"off: alone", lvmOnlyCopy, varyOff("fourth")},
        {"off: the good one of two", lvmNoOtherCopy, varyOff("second")},
        {"off: twice", lvmAlreadyOffline, varyOff("third")},
        {"on: unknown", lvmFailed, varyOn("none")},
        {"on: twice", lvmAlreadyOnline, varyOn("a")},
        {"extend: no logical volume", lvmFailed, lvmResize(lvNone, 4)},
        {"extend: to nothing", lvmBadCapacity, lvmResize(lvDb, 0)},
        {"extend: to the same", lvmBadCapacity, lvmResize(lvDb, 3)},
        {"extend: too far", lvmNoSpace, lvmResize(lvDb, 7)},
        {"extend: not begun", lvmFailed, lvmCommitExtend(lvDb)},
        {"extend: not begun", lvmFailed, lvmAbortExtend(lvDb, 3)},
        {"reduce: to nothing", lvmBadCapacity, lvmBeginReduce(lvDb, 0)},
        {"reduce: to more", lvmFailed, lvmBeginReduce(lvDb, 4)},
        {"reduce: too far", lvmNoSpace, lvmBeginReduce(lvDb, 7)},
        {"reduce: not begun", lvmFailed, lvmCommitReduce(lvDb, 2)},
    };
    for (const auto& one : cases) EXPECT_EQ(one.found, one.expected) << one.what;
    EXPECT_EQ(describe(), before);

    // The same call was refused above without the permission to be larger. It makes the third copy
    // of a, which fills the copy set, so "fifth" finds no place.
    ASSERT_EQ(copy("large", "a", true), lvmOk);
    awaitProcesses();
    EXPECT_EQ(addCopy("fifth"), lvmCopySetFull);
    // The order matters: second cannot go while its offline copy third exists. Afterwards a has
    // three partitions to move, but fourth has room for two.
    for (const char* const name : {"large", "b", "third", "second"}) EXPECT_EQ(remove(name), lvmOk) << name;
    EXPECT_EQ(remove("a"), lvmNoRoomToMove);
    EXPECT_EQ(describe(), "+a:3/3 +fourth:0/2");
    restart();
}

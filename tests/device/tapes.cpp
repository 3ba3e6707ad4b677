// Volumes on tape, in drives of MANUAL libraries.
#include <filesystem>

#include "db/icvolhist.h"
#include "device/mms/mms_private.h"
#include "device/pvrblock.h"
#include "device/tape/tapelabel.h"
#include "kernel/bytes.h"
#include "messages/device.h"
#include "messages/storage.h"
#include "platform/pointcontrol.h"
#include "start/keptvolumes.h"
#include "support/storagetest.h"
#include "support/virtuallibrary.h"

namespace
{
// Plays server and operator against a MANUAL library whose one drive is a directory, with
// cartridges as entries in it. Files go to the disk pool BACKUPPOOL first, and a backup then
// copies them to the tape pool COPIES. Backups run in the background, so a test starts one, checks
// the message that asks for a tape, moves cartridges, answers with reply and waits for
// endsProcess. Messages pile up until server.forget, which must come before the step whose
// messages are checked. To read a tape itself, a test opens the drive after the server has
// dismounted the volume.
struct Tapes : StorageTest {
    const TestLibrary library{{.slots = 0, .ports = 0}};
    const std::string drive = library.drive(0);

    Tapes()
    {
        std::filesystem::create_directory(drive);
        run("DEFINE VOLUME BACKUPPOOL disk FORMATSIZE=30 WAIT=YES");
        run("DEFINE LIBRARY HAND");
        defineDrive("HAND", "D1", drive);
        run("DEFINE DEVCLASS TAPES DEVTYPE=LTO LIBRARY=HAND");
        // Five scratch volumes are allowed besides the defined ones, so a test that defines TAPEA
        // has a pool of up to six.
        run("DEFINE STGPOOL COPIES TAPES POOLTYPE=COPY MAXSCRATCH=5");
    }

    // Leaves out WAIT=YES so that the caller can act while the backup runs; the caller must then
    // wait with endsProcess. The messages are forgotten after the file is stored, so later checks
    // see just this backup.
    void backUp(std::uint64_t bytes)
    {
        storeFile(bytes);
        server.forget();
        run("BACKUP STGPOOL BACKUPPOOL COPIES");
    }
    void putIn(const std::string& name, const std::string& kind = "megabytes 20") const
    {
        library.add("drive0", name, kind);
    }
    // An empty place means outside the drive. The cartridge keeps its contents there, so putBack
    // returns the same tape, while putIn adds a new one.
    void takeOut(const std::string& name) const { library.carry(name, "drive0", ""); }
    void putBack(const std::string& name) const { library.carry(name, "", "drive0"); }
    void putInAgain(const std::string& name) const // after the drive has ejected it
    {
        takeOut(name);
        putBack(name);
    }
};

// Returns what one read delivers, cut from the largest block size to the real length. Look at code
// first: at a tape mark or an error the block holds no data to rely on.
std::vector<std::byte> nextBlock(TapeDrive& drive, int& code)
{
    std::vector<std::byte> block(pvrBlockSize);
    std::size_t size = 0;
    code = drive.read(block, size);
    block.resize(size);
    return block;
}
} // namespace

TEST_F(Tapes, AreLabelledBeforeTheyAreNeeded)
{
    // Expects an empty drive and leaves it empty: the cartridge goes in after the command, before
    // the reply, and comes out when the process has ended.
    const auto label = [this](const std::string& command) {
        server.forget();
        run("LABEL LIBVOLUME HAND " + command);
        putBack("NEW");
        reply();
        EXPECT_TRUE(endsProcess());
        takeOut("NEW");
    };
    putIn("NEW");
    takeOut("NEW");
    label("TAPE001");
    EXPECT_TRUE(server.says(MMS_MANUAL_LABEL_COMPLETED));
    library.spoil("drive0 08 8/00/05"); // the first read finds no data
    label("TAPE002");
    // One read without data does not make the tape count as blank. The label TAPE001 is still
    // found, and without OVERWRITE=YES it is kept.
    EXPECT_TRUE(server.says(MMS_LABEL_ALREADY_EXISTS));
    EXPECT_TRUE(server.says(MMS_LABEL_FAILED));
    label("TAPE003 OVERWRITE=YES");
    EXPECT_TRUE(server.says(MMS_MANUAL_LABEL_COMPLETED));
    putBack("NEW");
    backUp(1000);
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(run("QUERY CONTENT TAPE003").rows.size(), 1u);
}

TEST_F(Tapes, AreLabelledAndGoOnWhereTheyStopped)
{
    putIn("NEW");
    backUp(1000);
    EXPECT_TRUE(server.says(OPER_PROMPT_LABEL2));
    reply(" LABEL=tape001");
    EXPECT_TRUE(endsProcess());
    // TAPE001 is still mounted, so this file is added behind the first without a request, hence
    // the count of 0 below.
    backUp(700'000);
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(server.troubles(), "");
    EXPECT_EQ(server.count(OPER_MOUNT_VOLUME), 0u);
    EXPECT_EQ(run("QUERY CONTENT TAPE001").rows.size(), 2u);
    audit("TAPE001");

    restart();
    putInAgain("NEW");
    backUp(5);
    EXPECT_TRUE(endsProcess());
    audit("TAPE001");

    // A cartridge that was not asked for is refused.
    run("DISMOUNT VOLUME TAPE001");
    takeOut("NEW");
    putIn("OTHER");
    backUp(6);
    EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
    putInAgain("OTHER");
    reply();
    // OTHER is blank and has no label to compare. The request stays open after this reply, so NEW
    // and a second reply can still satisfy it.
    EXPECT_TRUE(server.says(OPER_LABEL_IO_ERROR));
    takeOut("OTHER");
    putBack("NEW");
    reply();
    EXPECT_TRUE(endsProcess());
    run("MOVE DRMEDIA * WHERESTATE=MOUNTABLE TOSTATE=VAULT WAIT=YES"); // dismounts it

    // The format of the tape.
    std::unique_ptr<TapeDrive> tape;
    ASSERT_EQ(TapeDrive::open(drive, tape), 0);
    ASSERT_EQ(tape->load(), compOk);
    TapeLabels labels;
    ASSERT_EQ(tapeReadLabels(*tape, labels), compOk);
    EXPECT_EQ(labels.name(), "TAPE001");
    EXPECT_EQ(labels.blocks, 5u);
    EXPECT_EQ(labels.volume, "VOL1*UHL1*" + std::string(70, ' '));
    EXPECT_TRUE(labels.first.starts_with("HDR1KORB.BFS.V"));
    EXPECT_EQ(labels.first.substr(27, 8), "00010001");
    // The tail is compared to its last blank: 80 - 47 = 33 characters, which are 17 of text and 16
    // spaces.
    EXPECT_EQ(labels.first.substr(47), " 993650000000KORB" + std::string(16, ' '));
    EXPECT_EQ(labels.second, "HDR2U6214400000 0" + std::string(63, ' '));
    int code = 0;
    std::uint32_t number = 5;
    // The comma drops the assigned block and lets code decide, so the loop ends at the first read
    // that does not return 0. Data blocks are numbered on from the labels, starting with 5.
    for (std::vector<std::byte> block; block = nextBlock(*tape, code), !code; number++) {
        PvrBlock header;
        ASSERT_TRUE(pvrReadBlock(block.data(), header));
        EXPECT_EQ(header.number, number);
        EXPECT_EQ(be16(&block[22]), 5u);
        EXPECT_EQ(header.bytes + pvrBlockHeader, block.size());
    }
    EXPECT_EQ(code, compTapemark);
    // number now stands one past the last data block, so 11 or more means that at least blocks 5
    // to 10 were read.
    EXPECT_GE(number, 5u + 6);
    EXPECT_EQ(nextBlock(*tape, code).size(), 80u); // EOF1

    // If labelling was interrupted, the tape counts as blank.
    bool isNearEnd = false;
    ASSERT_EQ(tape->locate(2), compOk);
    const std::vector<std::byte> second = nextBlock(*tape, code);
    // Reading moved the tape on, so it must be positioned again. Writing the same bytes changes
    // nothing in block 2 but ends the recorded data behind it, which leaves blocks 0 to 2 alone on
    // the tape.
    ASSERT_EQ(tape->locate(2), compOk);
    ASSERT_EQ(tape->write(second, isNearEnd), compOk);
    EXPECT_EQ(tapeReadLabels(*tape, labels), compEndOfData);
}

TEST_F(Tapes, AreFollowedByTheNextOneWhenTheyAreFull)
{
    // Two megabytes cannot hold the 3,000,000 bytes stored below, so the file has to continue on a
    // second tape.
    putIn("A", "megabytes 2");
    run("DEFINE VOLUME COPIES TAPEA");
    backUp(3'000'000);
    EXPECT_TRUE(server.says(END_OF_VOLUME));
    EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
    takeOut("A");
    putIn("B");
    reply(" LABEL=TAPEB");
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(valueOf("SELECT STATUS FROM VOLUMES WHERE VOLUME_NAME='TAPEA'"), "FULL");
    const double megabytes = std::stod(valueOf("SELECT EST_CAPACITY_MB FROM STGPOOLS WHERE STGPOOL_NAME='COPIES'"));
    // One defined volume and five scratch volumes make six. The bounds of 7.2 and 15 allow 1.2 to
    // 2.5 megabytes for each.
    EXPECT_GT(megabytes, 6 * 1.2); // the pool can have six such tapes
    EXPECT_LT(megabytes, 6 * 2.5);

    server.forget();
    run("AUDIT VOLUME TAPEB"); // its file begins on TAPEA
    // TAPEB is in the drive at first, so the audit asks for A, where the file begins, and then for
    // B again. Forgetting inside the loop keeps the first request from passing for the second.
    for (const auto& [last, next] : {std::pair("B", "A"), std::pair("A", "B")}) {
        EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
        server.forget();
        takeOut(last);
        putBack(next);
        reply();
    }
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(server.troubles(), "");
}

TEST_F(Tapes, ComeFromTheLoaderOfTheirDriveBeforeAnybodyIsAsked)
{
    const TestLibrary stack({.slots = 0, .ports = 0, .drives = {"9840"}});
    std::filesystem::create_directory(stack.drive(0));
    // The cartridge waits in the loader, not in the drive. That no mount is requested below shows
    // that it was loaded without an operator.
    stack.add("drive0.next", "ONE");
    run("DEFINE LIBRARY STACK");
    defineDrive("STACK", "D1", stack.drive(0));
    run("DEFINE DEVCLASS CARTS DEVTYPE=ECARTRIDGE LIBRARY=STACK");
    run("DEFINE STGPOOL MORE CARTS POOLTYPE=COPY MAXSCRATCH=5");
    storeFile();
    server.forget();
    run("BACKUP STGPOOL BACKUPPOOL MORE");
    EXPECT_TRUE(server.says(OPER_PROMPT_LABEL2));
    reply(" LABEL=TAPE1");
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(run("QUERY CONTENT TAPE1").rows.size(), 1u);
    EXPECT_EQ(server.count(OPER_MOUNT_VOLUME), 0u);
}

TEST_F(Tapes, AreNotTakenFromOthers)
{
    putIn("A");
    std::unique_ptr<TapeDrive> tape;
    bool isNearEnd = false;
    ASSERT_EQ(TapeDrive::open(drive, tape), 0);
    ASSERT_EQ(tapeWriteLabels(*tape, tapeMakeLabels("TAPEA", "KORB.BFS", pvrBlockSize)), compOk);
    std::vector<std::byte> block(1000);
    // Of the 1000 bytes, 952 are data and 48 are the header. The server number is set afterwards,
    // so that filling in the header cannot replace it.
    pvrPutBlock(block.data(), {.number = 4, .bytes = 952});
    putBe32(&block[32], 1); // the number of another server
    ASSERT_EQ(tape->write(block, isNearEnd), compOk);
    // Closes the drive, which the server needs next.
    tape = nullptr;

    backUp(1000);
    EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
    putInAgain("A");
    reply();
    EXPECT_TRUE(server.says(SCRATCH_REJECT));
    // The rejected tape leaves the request open, and the process would go on waiting for another
    // one.
    run("CANCEL REQUEST ALL");
    EXPECT_TRUE(endsProcess());

    run("DEFINE VOLUME COPIES TAPEA");
    // Without scratch volumes the backup has no other tape to turn to than TAPEA.
    run("UPDATE STGPOOL COPIES MAXSCRATCH=0");
    putInAgain("A");
    server.forget();
    // backUp would store another file, but the one from the cancelled backup still has no copy.
    run("BACKUP STGPOOL BACKUPPOOL COPIES");
    EXPECT_TRUE(server.says(PVR_OTHERS_DATA));
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(valueOf("SELECT ACCESS FROM VOLUMES WHERE VOLUME_NAME='TAPEA'"), "UNAVAILABLE");
    run("DISMOUNT VOLUME TAPEA");

    ASSERT_EQ(TapeDrive::open(drive, tape), 0);
    ASSERT_EQ(tape->load(), compOk);
    ASSERT_EQ(tape->locate(4), compOk);
    int code = 0;
    // The foreign block must be unchanged after both attempts.
    EXPECT_EQ(nextBlock(*tape, code), block);
}

TEST_F(Tapes, KeepWhatTheyHaveWhenTheirDriveFails)
{
    putIn("A");
    run("DEFINE VOLUME COPIES TAPEA");
    backUp(1000);
    EXPECT_TRUE(endsProcess());

    // If a reset costs blocks, their file is copied again.
    for (const char* const operation : {"drive0 0A 6/29/00", "drive0 10 6/29/00"}) {
        library.spoil(operation);
        backUp(1000);
        EXPECT_TRUE(server.says(VERIFYING_LABEL));
        EXPECT_TRUE(endsProcess());
    }
    backUp(1000);
    EXPECT_TRUE(endsProcess());
    audit("TAPEA");
    // One file from before the resets, one from each of the two passes and one after them make
    // four.
    EXPECT_EQ(run("QUERY CONTENT TAPEA").rows.size(), 4u);

    // A tape that refuses data twice becomes read-only.
    library.spoil("drive0 0A 3/52/00\ndrive0 0A 3/52/00");
    backUp(1000);
    EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
    // The first request must not satisfy the check for the second, which comes when TAPEA has
    // become read-only and another volume is needed.
    server.forget();
    putInAgain("A");
    EXPECT_TRUE(server.says(SS_VOL_NOW_READO_ERR));
    EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
    run("CANCEL REQUEST ALL");
    EXPECT_TRUE(endsProcess());
    putInAgain("A");
    audit("TAPEA");
}

TEST_F(Tapes, AreHandedBackWhileTheyAreProtected)
{
    using enum std::filesystem::perms;
    putIn("A");
    for (const std::size_t files : {1U, 2U}) { // first the tape is blank
        // Without write permission the cartridge acts as write-protected. The permission returns
        // before the reply, so the same tape can then be used.
        std::filesystem::permissions(drive + "/A", owner_read);
        backUp(1000);
        EXPECT_TRUE(server.says(PVR_WRITE_PROTECT_ERROR));
        EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
        std::filesystem::permissions(drive + "/A", owner_read | owner_write);
        if (files == 1) putInAgain("A"); // later it stays in the drive until a reply
        reply(" LABEL=TAPEA");
        EXPECT_TRUE(endsProcess());
        EXPECT_EQ(run("QUERY CONTENT TAPEA").rows.size(), files);
        run("DISMOUNT VOLUME TAPEA");
        putInAgain("A");
    }
    // Protection hinders writing only, so the audit must still be able to read the tape.
    std::filesystem::permissions(drive + "/A", owner_read);
    audit("TAPEA");
}

TEST_F(Tapes, CanBeEncrypted)
{
    TmTxn txn(HERE);
    EXPECT_TRUE(keepNewerVolumes(txn) == tbOk && txn.end() == tmOk); // as after a restore of the database
    putIn("A");
    run("UPDATE DEVCLASS TAPES DRIVEENCRYPTION=ON");
    run("DEFINE VOLUME COPIES TAPEA");
    backUp(1000);
    EXPECT_TRUE(endsProcess());
    run("UPDATE DEVCLASS TAPES DRIVEENCRYPTION=OFF"); // an encrypted volume stays encrypted
    backUp(1000);
    EXPECT_TRUE(endsProcess());
    audit("TAPEA");
    EXPECT_EQ(valueOf("SELECT VOL_ENCR_KEYMGR FROM VOLUMES WHERE VOLUME_NAME='TAPEA'"), "KVS");
    run("DISMOUNT VOLUME TAPEA");

    std::unique_ptr<TapeDrive> tape;
    ASSERT_EQ(TapeDrive::open(drive, tape), 0);
    ASSERT_EQ(tape->load(), compOk);
    for (const unsigned number : {4, 5}) {
        int code = 0;
        // The drive is opened here without a key, so failing to decrypt proves that the blocks are
        // encrypted. Each block is located anew, whatever position the failed read left.
        ASSERT_EQ(tape->locate(number), compOk);
        (void)nextBlock(*tape, code);
        EXPECT_EQ(code, compDecryptionFailure);
    }
    tape.reset();

    run("DELETE VOLUME TAPEA DISCARDDATA=YES WAIT=YES");
    putInAgain("A");
    copyAll();
    run("DISMOUNT VOLUME TAPEA");
    run("DELETE VOLUME TAPEA DISCARDDATA=YES WAIT=YES");
    putInAgain("A");
    VolHistRow newer; // the ids of volumes that a restored database does not know
    newer.volume = icNewerVolumes;
    // With the highest possible number, any volume id on a tape may belong to a volume the
    // database has lost. The tape that was reused a moment ago is therefore rejected as scratch,
    // until the DBDUMP history is deleted below.
    newer.number = UINT32_MAX;
    TmTxn again(HERE);
    EXPECT_TRUE(icInsertVolHist(again, newer) == tbOk && again.end() == tmOk);
    backUp(1000);
    EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
    putInAgain("A");
    reply();
    EXPECT_TRUE(server.says(SCRATCH_REJECT));
    run("CANCEL REQUEST ALL");
    EXPECT_TRUE(endsProcess());
    run("DELETE VOLHISTORY TYPE=DBDUMP TODATE=TODAY");
    putInAgain("A");
    copyAll();
}

TEST_F(Tapes, CanBeWrittenOnceOnly)
{
    run("DEFINE DEVCLASS ONCE DEVTYPE=LTO WORM=YES LIBRARY=HAND");
    run("DEFINE STGPOOL SAFE ONCE POOLTYPE=COPY MAXSCRATCH=0");
    run("DEFINE VOLUME SAFE TAPEA");
    // A request for a tape gives up at once, so the backup to COPIES ends without a reply.
    run("UPDATE DEVCLASS TAPES MOUNTWAIT=0");
    putIn("A", "worm");
    backUp(1000); // the pool COPIES does not take WORM cartridges
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(joe->run("SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME='COPIES'").rc, RC_NOTFOUND);
    putInAgain("A");
    run("BACKUP STGPOOL BACKUPPOOL SAFE WAIT=YES");
    backUp(1000);
    EXPECT_TRUE(endsProcess());
    run("BACKUP STGPOOL BACKUPPOOL SAFE WAIT=YES");
    audit("TAPEA");
    // Both files are on the tape: the second was added behind the first, as a WORM cartridge
    // cannot be rewritten.
    EXPECT_EQ(run("QUERY CONTENT TAPEA").rows.size(), 2u);
}

TEST_F(Tapes, AreLeftToPeopleWhenTheirDriveFails)
{
    for (unsigned pass = 1; pass <= 50; pass++) pointFail("mms.watch.rest", 1, pass); // the drive is tried again soon
    MmsDrive used;
    ASSERT_EQ(used.acquire("HAND", "D1"), mmsOk);
    used.giveUp();
    DriveView view;
    // The drive comes back some time after giveUp, so its state is polled. view is looked at only
    // once the lookup has succeeded.
    EXPECT_TRUE(untilTrue([&view] { return mmsFindDriveDesc("HAND", "D1", view) && !view.isAway(); }));
    // Clears the planned failures so that they do not reach later tests.
    pointsForget();
}

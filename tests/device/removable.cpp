// Volumes on removable media, in drives that are loaded by hand.
#include <algorithm>
#include <filesystem>
#include <fstream>

#include <sys/statvfs.h>

#include "bitfile/bf_private.h"
#include "db/db.h"
#include "device/pvrblock.h"
#include "messages/device.h"
#include "messages/storage.h"
#include "platform/file.h"
#include "platform/filecalls.h"
#include "process/process.h"
#include "support/storagetest.h"

namespace
{
// The drive is a directory, and so is each medium. Inserting or removing a medium means renaming
// its directory to or from the drive's path, so its files travel with it. The label is the text in
// the file korb.label. Commands that need a medium run without WAIT, because the test itself has
// to play the operator and answer the request.
struct RemovableMedia : StorageTest {
    const TestFolder place;
    const std::string drive = place / "drive";

    RemovableMedia()
    {
        std::filesystem::create_directory(drive);
        run("DEFINE VOLUME BACKUPPOOL disk FORMATSIZE=5 WAIT=YES");
        run("DEFINE LIBRARY HAND");
        defineDrive("HAND", "D1", drive);
        run("DEFINE DEVCLASS CARTS DEVTYPE=REMOVABLEFILE LIBRARY=HAND");
        run("DEFINE STGPOOL COPIES CARTS POOLTYPE=COPY MAXSCRATCH=5");
        storeFile();
        server.forget();
    }

    // After this there is no drive directory at all until putIn() brings the next medium.
    void takeOut(const std::string& label) const { std::filesystem::rename(drive, place / label); }
    void putIn(const std::string& label) const
    {
        std::filesystem::remove(drive); // fails unless the drive is empty
        // A medium that was used before comes back with its files. An unknown label makes a new
        // medium that holds nothing but its label.
        if (std::filesystem::exists(place / label)) return std::filesystem::rename(place / label, drive);
        std::filesystem::create_directory(drive);
        std::ofstream(drive + "/korb.label") << label << "\n";
    }
    bool isWritten() const // has files besides the label
    {
        // The label is one entry, so two or more mean that something was written.
        return std::distance(std::filesystem::directory_iterator(drive), {}) > 1;
    }
};
} // namespace

TEST_F(RemovableMedia, AreAskedForAndNeverMixedUp)
{
    run("BACKUP STGPOOL BACKUPPOOL COPIES");
    EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
    EXPECT_TRUE(run("QUERY REQUEST").says(OPER_MOUNT_VOLUME));
    // The label is not a usable volume name. The medium is refused without being written, and
    // request 1 stays open, so the same number is answered again below.
    putIn("no name");
    run("REPLY 1");
    EXPECT_TRUE(server.says(PVR_BAD_LABEL_ON_DRIVE));
    EXPECT_FALSE(isWritten());
    takeOut("no name");
    putIn("cart1");
    run("REPLY 1");
    EXPECT_TRUE(endsProcess());
    EXPECT_TRUE(isWritten());
    EXPECT_TRUE(run("QUERY MOUNT cart1").says(OPER_MOUNTED_DEVICE_IDLE));
    EXPECT_TRUE(joe->run("QUERY REQUEST").says(OPER_NO_MOUNT_REQS));

    // Somebody exchanges the medium.
    takeOut("cart1");
    // cart2 lies where the server still believes cart1 to be mounted. It must notice this before
    // it writes.
    putIn("cart2");
    storeFile();
    server.forget();
    run("BACKUP STGPOOL BACKUPPOOL COPIES");
    EXPECT_TRUE(server.says(VOLUME_SWITCHED));
    EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
    run("REPLY 2");
    // Request 2 is for cart1, which has room left, so another medium is refused even though it is
    // new.
    EXPECT_TRUE(server.says(OPER_WRONG_VOLUME));
    EXPECT_FALSE(isWritten());
    takeOut("cart2");
    putIn("cart1");
    run("REPLY 2");
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(run("QUERY CONTENT cart1").rows.size(), 2u);

    // The idle volume is dismounted, and its medium is refused as scratch.
    run("UPDATE VOLUME cart1 ACCESS=READONLY");
    storeFile();
    server.forget();
    run("BACKUP STGPOOL BACKUPPOOL COPIES");
    EXPECT_TRUE(server.says(MMS_VOLUME_DISMOUNTED));
    EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
    // cart1 is still in the drive and holds copies, so it must not pass for scratch.
    run("REPLY 3");
    EXPECT_TRUE(server.says(SCRATCH_REJECT));
    takeOut("cart1");
    putIn("cart2");
    run("REPLY 3");
    EXPECT_TRUE(endsProcess());

    run("DISMOUNT VOLUME cart2");
    // From now on a volume leaves the drive as soon as its use ends. That is why no idle cart1 is
    // left to dismount after the audit.
    run("UPDATE DEVCLASS CARTS MOUNTRETENTION=0");
    server.forget();
    run("AUDIT VOLUME cart1");
    EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
    takeOut("cart2");
    putIn("cart1");
    run("REPLY 4");
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(server.troubles(), "");
    EXPECT_TRUE(server.says(MMS_VOLUME_DISMOUNTED));
    EXPECT_TRUE(joe->run("DISMOUNT VOLUME cart1").says(OPER_VOLUME_NOT_FOUND));

    // After its volume was deleted the medium is scratch again.
    run("UPDATE VOLUME cart2 ACCESS=READONLY");
    run("DELETE VOLUME cart1 DISCARDDATA=YES WAIT=YES");
    // Nobody answers a request here, so cart1, which is still in the drive, has to be accepted
    // without one.
    run("BACKUP STGPOOL BACKUPPOOL COPIES WAIT=YES");
    // These are the two files that were deleted with the volume. The third is still on cart2.
    EXPECT_EQ(run("QUERY CONTENT cart1").rows.size(), 2u);
}

TEST_F(RemovableMedia, AreReadAfterDisksAndFiles)
{
    run("DEFINE DEVCLASS FILES DEVTYPE=FILE DIRECTORY=" + std::string(place / ""));
    run("DEFINE STGPOOL VAULT FILES POOLTYPE=COPY MAXSCRATCH=5");
    run("DEFINE STGPOOL ACTIVE CARTS POOLTYPE=ACTIVEDATA MAXSCRATCH=5");
    // COPY ACTIVEDATA copies only files of domains that name the pool as an active destination.
    run("UPDATE DOMAIN STANDARD ACTIVEDESTINATION=ACTIVE");
    run("BACKUP STGPOOL BACKUPPOOL VAULT WAIT=YES");
    run("COPY ACTIVEDATA BACKUPPOOL ACTIVE");
    EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
    putIn("cart1");
    run("REPLY 1");
    EXPECT_TRUE(endsProcess());
    run("DISMOUNT VOLUME cart1");
    const std::uint64_t file = std::stoull(valueOf("SELECT OBJECT_ID FROM BACKUPS"));
    std::vector<BfCandidate> found;
    TmTxn txn(HERE);
    ASSERT_EQ(bfFindCandidates(txn, {{file, file, 0, 0}}, found), bfOk);
    std::string pools;
    for (const BfCandidate& one : found) pools += ssPoolName(txn, one.copy.cluster.pool) + " ";
    // The file has a copy in each of three pools, and the one on the hand-loaded medium must come
    // last, since reading it needs a person.
    EXPECT_EQ(pools, "BACKUPPOOL VAULT ACTIVE ");
}

// A medium already has a file where the server would write. Another medium is smaller than its class says.
TEST_F(RemovableMedia, KeepWhatOthersHavePutThere)
{
    std::string block(pvrBlockHeader, ' '), found;
    // A proper block header, but with an installation number one higher than this server's, so the
    // file belongs to another server.
    pvrPutBlock(reinterpret_cast<std::byte*>(block.data()), {.volume = 1, .server = dbGetInstallId() + 1});
    const auto putInWith = [&](const std::string& text) {
        std::filesystem::create_directory(place / "CART1");
        std::ofstream(place / "CART1/CART1") << text;
        std::ofstream(place / "CART1/korb.label") << "CART1\n";
        putIn("CART1");
    };
    // The content must be unchanged to the last byte. The medium is then destroyed, so that the
    // next putInWith() can build it anew.
    const auto takeOutWith = [&](const std::string& text) {
        EXPECT_EQ(fileReadAll(drive + "/CART1", found), 0);
        EXPECT_EQ(found, text);
        takeOut("CART1");
        std::filesystem::remove_all(place / "CART1");
    };
    run("BACKUP STGPOOL BACKUPPOOL COPIES");
    // The first text is no volume of any server, the second is one of another server. Both are
    // refused, and request 1 stays open through both rounds.
    for (const std::string& text : {std::string("Dear Ann"), block}) {
        EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
        server.forget();
        putInWith(text);
        run("REPLY 1");
        EXPECT_TRUE(server.says(SCRATCH_REJECT));
        takeOutWith(text);
    }
    // Both variables are static because a lambda can be used as a plain function pointer only if
    // it captures nothing.
    static const FileCalls* const before = fileCallsInUse;
    static FileCalls calls = *before;
    calls.space = [](const char* path, struct statvfs* space) {
        const int rc = before->space(path, space);
        // Reports 20 MB as free in units of the file system: with blocks of 4096 bytes that is
        // 20971520 / 4096 = 5120 blocks.
        space->f_bavail = (20 << 20) / space->f_frsize;
        return rc;
    };
    fileCallsInUse = &calls;
    putIn("CART2");
    joe->run("REPLY 1");
    EXPECT_TRUE(endsProcess());
    // The pointer is global, so the real calls must be back before anything else asks for free
    // space.
    fileCallsInUse = before;
    EXPECT_EQ(valueOf("SELECT EST_CAPACITY_MB FROM VOLUMES WHERE VOLUME_NAME='CART2'"), "20.0");

    // Another server's file is not overwritten when a pool has a volume of the same name.
    run("UPDATE STGPOOL COPIES MAXSCRATCH=0");
    run("UPDATE VOLUME cart2 ACCESS=READONLY");
    run("DEFINE VOLUME COPIES cart1");
    storeFile();
    server.forget();
    run("BACKUP STGPOOL BACKUPPOOL COPIES");
    EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
    takeOut("CART2");
    putInWith(block);
    joe->run("REPLY 2");
    EXPECT_TRUE(server.says(PVR_OTHERS_DATA));
    EXPECT_TRUE(endsProcess());
    // Defining a volume of this name gives no right to the file: its content is still the other
    // server's.
    takeOutWith(block);
}

TEST_F(RemovableMedia, AreNotAwaitedLongerThanSomebodyWantsThem)
{
    // Starts a copy that waits for a medium. Forgetting the messages first makes sure that the
    // request seen is the new one.
    const auto ask = [this] {
        server.forget();
        run("BACKUP STGPOOL BACKUPPOOL COPIES");
        EXPECT_TRUE(server.says(OPER_MOUNT_VOLUME));
    };
    ask();
    // A number in the valid range without a request and a number outside the range give different
    // errors.
    EXPECT_TRUE(joe->run("CANCEL REQUEST 2").says(OPER_REQ_NOT_FOUND));
    EXPECT_TRUE(joe->run("CANCEL REQUEST 1000").says(OPER_INV_REQ_NUM));
    EXPECT_TRUE(run("CANCEL REQUEST ALL").says(OPER_CANCEL_NORM));
    EXPECT_TRUE(server.says(SS_SCRATCH_DENIED_CANCELLED));
    EXPECT_TRUE(endsProcess());

    ask();
    ProcInfo process;
    ASSERT_TRUE(procNextInfo(1, process));
    // Cancelling the process must withdraw its request too; otherwise an operator would still be
    // asked for a medium that nobody needs.
    run("CANCEL PROCESS " + std::to_string(process.number));
    EXPECT_TRUE(endsProcess());
    EXPECT_TRUE(joe->run("QUERY REQUEST").says(OPER_NO_MOUNT_REQS));

    // A volume that was not inserted in time becomes unavailable.
    run("DEFINE VOLUME COPIES cart7");
    // With no scratch allowed, the copy can ask only for cart7.
    run("UPDATE STGPOOL COPIES MAXSCRATCH=0");
    // A wait of 0 minutes lets the request time out without any answer.
    run("UPDATE DEVCLASS CARTS MOUNTWAIT=0");
    server.forget();
    run("BACKUP STGPOOL BACKUPPOOL COPIES");
    EXPECT_TRUE(server.says(OPER_TIMED_OUT));
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(run("SELECT ACCESS FROM VOLUMES WHERE VOLUME_NAME='CART7'").rows, (Rows{{"UNAVAILABLE"}}));
}

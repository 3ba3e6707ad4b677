// What of people's files a backup stores, and what counts as deleted.
#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include "client/clientfixture.h"
#include "platform/clock.h"
#include "platform/pointcontrol.h"

class ClientBackups : public ClientTest
{
protected:
    struct Night {                 // each has a folder of its own
        const char *files, *first; // commands that make files, and the words of their backup
        const char *change, *next;
        int code;                // of the second backup
        const char *says, *kept; // nullptr: much
    };
    // The first backup of each night must succeed, and the second returns code. Without kept, both
    // sides of the last comparison are empty strings. The rows hold bare pointers, so the strings
    // behind them must live until this returns.
    void play(std::initializer_list<Night> nights)
    {
        for (const Night& night : nights) {
            SCOPED_TRACE(night.change);
            enter();
            sh(night.files);
            EXPECT_EQ(backUp(night.first), 0) << said;
            sh(night.change);
            EXPECT_EQ(backUp(night.next), night.code) << said;
            EXPECT_TRUE(says(night.says)) << said;
            EXPECT_EQ(night.kept ? kept(".") : "", night.kept ? night.kept : "");
        }
    }
};

TEST_F(ClientBackups, StoreWhatHasChangedAndTakeOnlyWhatIsGoneForDeleted)
{
    // The counts include the folder itself: with a, b, c and c/d it makes 5, of which a, c and c/d
    // are gone. 3 of 5 pass as deleted, while 4 of 6 are held back. "ONE" is as long as "one" and
    // touch -r restores the time, yet the file must be stored again; a new hard link alone stores
    // nothing. The rows with chmod 0 need a user other than root, who could read such files all
    // the same.
    play({
        {"touch a b; mkdir c; touch c/d", ".", "rm -r a c", ".", 0, "3 of 5", "b"},
        {"touch a; mkdir b; touch b/c", ".", "rm -r a b; mkdir a; touch b a/c", ".", 0, "", "a/ a/c b"},
        {"touch '*' a ab", ".", "rm '*'", ".", 0, "", "a ab"},
        {"mkdir now; touch now/page", ".", "mv now one; ln -s one now", ".", 0, "", "now one/ one/page"},
        {"echo one >a", ".", "touch -r a ../t; echo ONE >a; touch -r ../t a", ".", 0, "Backed up 1 files", "a"},
        {"echo one >a", ".", "ln a ../b", ".", 0, "Backed up 0 files", "a"},
        {"touch a", ".", "truncate -s 600K $(seq 20)", ".", 0, "Backed up 21 files with 12", nullptr},
        // Not stored
        {"touch a b", ".", "rm b; truncate -s 19M a", ".", 2, "a: it is too large", "a"},
        {"touch a b; mkdir c; touch c/d", ".", "rm b; chmod 0 c", ".", 2, "c: Permission denied", "a c/ c/d"},
        {"touch a", ".", "mkdir -m 0 b", ".", 2, "b: Permission denied", "a b/"},
        {"touch a b; ln -s c d", ".", "rm a d; ln -s $(printf %2000s | tr ' ' a) d", ".", 2, "d: File name", "b d"},
        {"mkdir a; touch a/b c", ".", "rm -r a; touch a; chmod 0 a", ".", 2, "a: Permission denied", "c"},
        {"mkdir a; touch a/b c", "a", "chmod 0 a/b", ".", 2, "a/b: Permission denied", "a/ a/b c"},
        // As if a disk was away
        {"touch a b", ".", "rm a b", ".", 1, "empty", "a b"},
        {"touch a b c d e", ".", "rm a b c d", ".", 2, "4 of 6 files and folders are gone: perhaps", "e"},
        {"mkdir a; touch $(seq -f a/%g 110)", ".", "mv a b", ".", 2, "perhaps a disk is not mounted", nullptr},
        {"touch monday", ".", "rm monday; touch tuesday", ".", 0, "1 of 2", "tuesday"},
        // Not yet restored
        {"touch a b c", ".", "rm a b; touch .korb-0", ".", 2, "a restore worked here", "a b c"},
        {"mkdir a; touch a/b a/c d", ".", "rm a/b d; touch a/.korb-7-b a/.korb-8-b", ".", 2, "above: 1", "a/ a/b a/c"},
    });
}

TEST_F(ClientBackups, LeaveWhatIsExcludedAsItWas)
{
    const char* const files = "mkdir -p a/b d d/b; touch a/b/c a/e d/b/f g h";
    // A star covers a single folder in these two patterns: path matches a/b and d/b, so d/b/i is
    // not stored, while none would need its star to span several folders and matches nothing.
    const std::string path = "--exclude " + home / "*/here/*/b .", none = "--exclude " + home / "*/b .";
    // What is excluded keeps its backups even if files in it are gone. That ends when the excluded
    // folder itself is gone: with "--exclude b" the backups of a/b go and those of d/b stay. A
    // folder that is also named as an argument is stored in spite of --exclude.
    play({
        {files, ".", "rm a/b/c a/e h; touch a/b/i", "--exclude a .", 0, "", "a/ a/b/ a/b/c a/e d/ d/b/ d/b/f g"},
        {files, ".", "rm a/b/c a/e h; touch a/b/i", "--exclude */a/b .", 0, "", "a/ a/b/ a/b/c d/ d/b/ d/b/f g"},
        {files, ".", "rm a/b/c a/e h; touch d/b/i", path.c_str(), 0, "", "a/ a/b/ a/b/c d/ d/b/ d/b/f g"},
        {files, ".", "rm a/b/c a/e h; touch d/b/i", none.c_str(), 0, "", "a/ a/b/ d/ d/b/ d/b/f d/b/i g"},
        {files, ".", "rm -r a/b h", "--exclude b .", 0, "", "a/ a/e d/ d/b/ d/b/f g"},
        {files, ".", "touch a/i", "--exclude a a .", 0, "", "a/ a/b/ a/b/c a/e a/i d/ d/b/ d/b/f g h"},
    });
}

TEST_F(ClientBackups, KeepEachFileInOnePlace)
{
    const char* const files = "mkdir a; touch a/b a/c d";
    // The backups of a and of the whole folder overlap, in either order or within one command, and
    // still each file may be listed only once.
    play({
        {files, "a", "rm a/b; touch a/e", ".", 0, "", "a/ a/c a/e d"},
        {files, ".", "rm a/b; touch a/e", "a", 0, "", "a/ a/c a/e d"},
        {files, "a", "rm a/b; touch a/e", "a .", 0, "", "a/ a/c a/e d"},
        {files, "a .", "rm -r a", ".", 0, "", "d"},
        {files, ".", "rm a/b; mv a ..; ln -s ../a", "a .", 0, "", "a d"},
    });
    // This is still the folder of the last night, where a has become a link. Its files are kept
    // under the place it points to.
    EXPECT_EQ(kept("../a"), "c");
    play({{files, "a", "mv a e; ln -s e a", "a", 0, "", "a e/ e/b e/c"}});
    EXPECT_EQ(backUp("e"), 0);
    EXPECT_EQ(kept("."), "a e/ e/b e/c") << "the place of the link";
}

TEST_F(ClientBackups, KeepWhatHasMovedAwayBehindALinkUntilItIsStored)
{
    const char* const files = "mkdir -p a/b/c; touch a/b/c/d a/e";
    const char* const move = "mv a/b .; ln -s ../b a/b";
    const char *const old = "a/ a/b/ a/b/c/ a/b/c/d a/e", *const moved = "a/ a/b a/e b/ b/c/ b/c/d";
    // The backups below a/b may go only when their new place is stored as a whole: b/c is just a
    // part of it, and a target that does not exist gives nothing to store. With "a/b a" and "."
    // the moved folder is stored, so the link can take its place. A single file is held back at
    // 17M but not at 1M.
    play({
        {files, "a", move, "a", 2, "a/b: it is a link now", old},
        {files, "a/b", move, "a", 2, "a/b: it is a link now", old}, // a wider backup
        {files, "a", move, "b/c a", 2, "a/b: it is a link now", "a/ a/b/ a/b/c/ a/b/c/d a/e b/c/ b/c/d"},
        {files, "a", "rm -r a/b; ln -s ../f/none a/b; mkdir f", "a f", 2, "a/b: it is a link now",
         "a/ a/b/ a/b/c/ a/b/c/d a/e f/"},
        {files, "a", move, "a/b a", 0, "", moved},
        {files, "a", move, ".", 0, "", moved},
        {"mkdir a; truncate -s 17M a/b", "a", move, "a", 2, "a/b: it is a link now", "a/ a/b"},
        {"mkdir a; truncate -s 1M a/b", "a", move, "a", 0, "", "a/ a/b"},
    });
}

TEST_F(ClientBackups, TakeNothingForDeletedForAWeekAfterAnotherMachineHasCome)
{
    sh("mkdir -p docs/plan; touch docs/a docs/b docs/c docs/plan/1");
    EXPECT_EQ(backUp("docs"), 0);
    pretend("docs", Was::onAnotherMachine);
    now();
    // plan turns from a folder into a file, and during the week both are kept. A restore of docs
    // cannot put both in one place and ends with 2, while docs/plan alone gives the file.
    sh("rm -r docs/a docs/plan; echo new >docs/plan");
    EXPECT_EQ(backUp("docs"), 0);
    EXPECT_TRUE(says("another machine has backed it up")) << said;
    clockPass(6 * 86400);
    EXPECT_EQ(backUp("docs"), 0);
    EXPECT_EQ(kept("docs"), "a b c plan plan/ plan/1");
    EXPECT_EQ(restore("docs new"), 2);
    EXPECT_TRUE(says("plan: Is a directory")) << said;
    EXPECT_EQ(restore("docs/plan back"), 0);
    sh("grep -q new back/plan");
    // Together with the 6 days above this makes 8, so the week is over and what is gone counts as
    // deleted.
    clockPass(2 * 86400);
    EXPECT_EQ(backUp("docs"), 0);
    EXPECT_FALSE(says("another machine")) << said;
    EXPECT_EQ(kept("docs"), "b c plan");
}

TEST_F(ClientBackups, MissNoDiskThatOnlyAnotherMachineHad)
{
    sh("mkdir -p home/ann; touch home/a home/ann/b home/ann/c");
    EXPECT_EQ(backUp("home/ann"), 0);
    // The records say that home/ann was a disk, but of the other machine. Here it is a plain
    // folder and must not be taken for a disk that is away, so the backups below return 0.
    pretend("home/ann", Was::onADisk);
    pretend("home/ann", Was::onAnotherMachine);
    now();
    sh("rm home/ann/b; echo new >home/ann/c");
    EXPECT_EQ(backUp("home"), 0);
    EXPECT_EQ(backUp("home home/ann"), 0);
    EXPECT_EQ(restore("home new"), 0);
    sh("grep -q new new/ann/c; test -e new/ann/b");
    clockPass(8 * 86400);
    EXPECT_EQ(backUp("home"), 0);
    EXPECT_EQ(restore("home later"), 0);
    sh("grep -q new later/ann/c; test ! -e later/ann/b");
}

TEST_F(ClientBackups, KeepADiskThatANewMachineHasNotSeenYet)
{
    sh("mkdir -p home/ann; touch home/ann/b");
    EXPECT_EQ(backUp("home/ann"), 0);
    pretend("home/ann", Was::onADisk);
    pretend("home/ann", Was::onAnotherMachine);
    now();
    sh("mv home/ann/b home/ann/ours");
    EXPECT_EQ(backUp("home/ann"), 0);
    EXPECT_EQ(backUp("home"), 0);
    clockPass(8 * 86400);
    sh("rm home/ann/ours");
    EXPECT_EQ(backUp("home"), 0);
    // This machine stored ours itself, so its absence counts as a deletion. b was only on the disk
    // of the other machine and stays although the week is over.
    EXPECT_EQ(kept("home"), "ann/ ann/b");
}

TEST_F(ClientBackups, TakeNothingForDeletedAlsoInAWiderBackupOfThatWeek)
{
    sh("mkdir -p home/docs; touch home/docs/a");
    EXPECT_EQ(backUp("home/docs"), 0);
    pretend("home/docs", Was::onAnotherMachine);
    now();
    sh("rm home/docs/a; touch home/docs/b");
    EXPECT_EQ(backUp("home/docs"), 0);
    // The week that began for home/docs must hold for this wider backup too, or a would be dropped
    // here at once.
    EXPECT_EQ(backUp("home"), 0);
    EXPECT_NE(kept("home").find("docs/a"), std::string::npos) << kept("home");
    clockPass(8 * 86400);
    EXPECT_EQ(backUp("home"), 0);
    EXPECT_EQ(kept("home"), "docs/ docs/b");
}

TEST_F(ClientBackups, LeaveAPartToAnotherMachineThatStillStoresIt)
{
    sh("mkdir -p docs/in; echo old >docs/in/a; touch docs/in/b");
    EXPECT_EQ(backUp("docs/in"), 0);
    pretend("docs/in", Was::onAnotherMachine);
    now();
    sh("echo new >docs/in/a; rm docs/in/b");
    EXPECT_EQ(backUp("docs"), 0);
    // Names appear twice because the other machine's backup of docs/in and this one's of docs each
    // hold their own. The restore must pick the newer a.
    EXPECT_EQ(kept("docs"), "in/ in/ in/a in/a in/b");
    EXPECT_EQ(restore("docs back"), 0) << said;
    sh("grep -q new back/in/a");
    clockPass(8 * 86400);
    // The other machine has stored again, so the week starts anew. Its files go only after 8 more
    // days without a sign of it.
    pretend("docs/in", Was::onAnotherMachine);
    EXPECT_EQ(backUp("docs"), 0);
    EXPECT_EQ(kept("docs"), "in/ in/ in/a in/a in/b");
    clockPass(8 * 86400);
    EXPECT_EQ(backUp("docs"), 0);
    EXPECT_EQ(kept("docs"), "in/ in/a");
}

TEST_F(ClientBackups, LeaveADiskThatIsAwayAsItWas)
{
    sh("mkdir -p docs/disk; touch docs/disk/a docs/disk/b docs/c");
    EXPECT_EQ(backUp("docs/disk"), 0);
    pretend("docs/disk", Was::onADisk);
    sh("rm docs/disk/a");
    EXPECT_EQ(backUp("docs/disk"), 1);
    EXPECT_TRUE(says("is not mounted. Nothing has changed")) << said;
    // The backup of the disk alone changes nothing and gives 1; the wider one leaves out the disk
    // and gives 2. The missing a says nothing about the disk, so it stays.
    EXPECT_EQ(backUp("docs"), 2);
    EXPECT_TRUE(says("disk: its disk is not mounted, and what lies there is left out")) << said;
    sh("mv docs/disk copy; ln -s ../copy docs/disk");
    backUp("docs copy");
    EXPECT_EQ(kept("docs"), "c disk/ disk/a disk/b");
    // After the renaming no backups are left under docs/disk that could be lost, so the link can
    // be stored there.
    server.run("RENAME FILESPACE ANN " + home / "docs/disk" + " /old");
    EXPECT_EQ(backUp("docs copy"), 0);
    EXPECT_EQ(kept("docs"), "c disk");
}

TEST_F(ClientBackups, LeaveWhatCanBeOfADiskWhenNobodyKnows)
{
    sh("mkdir -p empty/disk gone/disk other/disk; for i in *; do touch $i/disk/a $i/b; done; mkdir -p log/disk; "
       "touch log/disk/log $(seq -f log/disk/%g 10)");
    for (const std::string folder : {"empty", "gone", "other", "log"}) {
        EXPECT_EQ(backUp(folder + "/disk"), 0);
        pretend(folder + "/disk", Was::seenByAnOlderClient);
    }
    // The folders are emptied, removed, filled with another file, or robbed of 10 of their 11
    // files. Each time the old backups stay, and what the wider backup finds there is listed
    // beside them, hence the double names.
    sh("rm empty/disk/a log/disk/*[0-9]; rm -r gone/disk; mv other/disk/a other/disk/c");
    EXPECT_EQ(backUp("empty gone other log"), 0) << said;
    EXPECT_EQ(kept("empty"), "b disk/ disk/ disk/a");
    EXPECT_EQ(kept("gone"), "b disk/ disk/a");
    EXPECT_EQ(kept("other"), "b disk/ disk/ disk/a disk/c");
    EXPECT_EQ(kept("log/disk"), "1 10 2 3 4 5 6 7 8 9 log log");
    EXPECT_EQ(backUp("empty/disk"), 2);
    EXPECT_TRUE(says("its disk is not mounted")) << said;
}

TEST_F(ClientBackups, GoByWhatHappensWhileTheyWork)
{
    struct Row {
        const char *first, *change;    // the words of a backup, and what changes before the next one
        const char *meanwhile, *other; // amid that one: another change, and the words of another backup
        const char* kept;
    };
    static constexpr Row rows[] = {
        {".", "rm a c/d", "true", "", "b c/ c/e"},
        {".", "rm a c/d", "true", "c", "b c/ c/e"}, // the server undoes a transaction that deletes a file once more
        {".", "rm a c/d", "touch c/d", "c", "b c/ c/d c/e"},
        {".", "rm a c/d", "touch .korb-0", "", "a b c/ c/d c/e"},
        {".", "rm a c/d", "touch c/.korb-0", "", "b c/ c/d c/e"},
        {"c", "rm -r c", "mkdir c; touch c/.korb-0", "", "a b c/ c/d c/e"},
        {".", "touch f g", "rm f g; mkdir g", "", "a b c/ c/d c/e"},
    };
    // The change in meanwhile comes after the comparison, so the backup must look again before it
    // deletes or sends. A c/d that has come back stays. A .korb-0 protects its folder and what
    // lies below: in c it saves c/d but not a. Neither f, which is gone, nor g, now a folder, is
    // stored as a file.
    for (const Row& row : rows) {
        SCOPED_TRACE(row.meanwhile);
        enter();
        sh("mkdir c; touch a b c/d c/e");
        EXPECT_EQ(backUp(row.first), 0) << said;
        sh(row.change);
        pointDo("client.compared", [&] {
            sh(row.meanwhile);
            EXPECT_EQ(*row.other ? backUp(row.other) : 0, 0);
        });
        (void)backUp(".");
        EXPECT_EQ(kept("."), row.kept) << said;
    }
}

TEST_F(ClientBackups, LeaveTheirFilesToAnEarlierOneThatStoresTheSame)
{
    sh("mkdir docs; touch docs/a docs/b.iso");
    // The inner backups run amid the outer one. The one with the same words stores nothing and
    // leaves the files to it; the one with other words stores a itself.
    pointDo("client.compared", [&] {
        EXPECT_EQ(backUp("docs"), 0);
        EXPECT_EQ(kept("docs"), "");
        EXPECT_EQ(backUp("--exclude *.iso docs"), 0);
        EXPECT_EQ(kept("docs"), "a");
    });
    EXPECT_EQ(backUp("docs"), 0);
    EXPECT_TRUE(says("An earlier backup still sends files")) << said;
    EXPECT_EQ(kept("docs"), "a b.iso");
    pointDo("client.compared", [&] {
        // 3 days exceed the two that the message names, so the unfinished backup is no longer a
        // reason to end with 0.
        clockPass(3 * 86400);
        EXPECT_EQ(backUp("docs"), 2);
    });
    EXPECT_EQ(backUp("docs"), 0);
    EXPECT_TRUE(says("none has ended for two days")) << said;
}

TEST_F(ClientBackups, LeaveWhatOthersStoreInAnotherPlace)
{
    const auto store = [this](const std::string& name, const std::string& attributes) {
        namespace V = vb::BackInsNormEnhanced;
        ClientSession session("localhost:" + std::to_string(server.port), "ann");
        session.run([&] {
            session.send(VB_BeginTxn);
            session.send(VerbBuilder(VB_BackInsNormEnhanced)
                             .set(V::version, 1)
                             .set(V::node, session.node)
                             .set(V::filespace, home / "docs/in")
                             .set(V::objType, 1)
                             .set(V::ll, name)
                             .set(V::mgmtClass, "DEFAULT")
                             .set(V::objInfo, std::as_bytes(std::span(attributes))));
            EXPECT_TRUE(session.commit());
        });
    };
    sh("mkdir -p docs/in; touch docs/a docs/in/b");
    EXPECT_EQ(backUp("docs/in"), 0);
    // Such attributes are not those of this client's files, so the object must not be taken for a
    // deleted file. /newer below has proper ones but arrives after the comparison, and must stay
    // as well.
    store("/of another program", "its words");
    EXPECT_EQ(backUp("docs/in"), 0);
    EXPECT_EQ(kept("docs/in"), "b of another program");
    pointDo("client.compared", [&] {
        now();
        store("/newer", Attributes{.mode = S_IFREG}.text());
    });
    EXPECT_EQ(backUp("docs"), 0);
    EXPECT_EQ(kept("docs/in"), "b newer of another program");
}

TEST_F(ClientBackups, NameLinksToPlacesThatNoLongerHaveBackups)
{
    sh("mkdir docs far away; touch far/a away/b docs/c; ln -s ../far ../away docs");
    EXPECT_EQ(backUp("away docs far"), 0);
    pretend("away", Was::onADisk);
    EXPECT_EQ(backUp("docs"), 0) << said;
    clockPass(8 * 86400);
    EXPECT_EQ(backUp("docs"), 0) << said;
    EXPECT_EQ(backUp("docs"), 2);
    EXPECT_TRUE(says("docs/far: it is a link now") && says("docs/away: it is a link now")) << said;
}

TEST_F(ClientBackups, TellTheServerWhatTheyHaveNotStored)
{
    sh("mkdir docs; touch docs/a docs/b; chmod 0 docs/b");
    // Two failures: docs/b cannot be read, and never does not exist. The backup of the emptied
    // docs then counts one.
    EXPECT_EQ(backUp("docs never"), 2);
    sh("rm -f docs/*");
    EXPECT_EQ(backUp("docs"), 1);
    const std::vector<std::vector<std::string>> failed{{"2"}, {"1"}}; // by session; the second one may still be ending
    EXPECT_TRUE(untilTrue([&] {
        return administrate("SELECT FAILED FROM SUMMARY WHERE ACTIVITY='BACKUP' AND ENTITY='ANN'").rows == failed;
    }));
}

TEST_F(ClientBackups, WaitForFilesOnWhichAFileServerHasALease)
{
    static int file = -1; // the leased file: static, since the signal handler gives the lease back
    sh("mkdir docs; echo 1 >docs/a");
    file = open("docs/a", O_RDONLY | O_CLOEXEC);
    // The handler must be in place before the lease is taken, since SIGIO ends a process that does
    // not handle it. A lease for writing is broken even by an open for reading, and the kernel
    // holds up that open until the lease is given back.
    signal(SIGIO, [](int) { fcntl(file, F_SETLEASE, F_UNLCK); });
    if (fcntl(file, F_SETLEASE, F_WRLCK) != 0) GTEST_SKIP() << "the file system has no leases";
    EXPECT_EQ(backUp("docs"), 0) << said;
    close(file);
}

// PREPARE and its recovery plan.
#include <sys/wait.h>

#include "bitfile/bf.h"
#include "bitfile/pools.h"
#include "kernel/paths.h"
#include "platform/socket.h"
#include "support/adminclient.h"
#include "support/objects.h"
#include "support/startmodes.h"

namespace
{
// Plays through disasters: the tests make files and backups, write a recovery plan, destroy or
// stop the server and rebuild it with the scripts that the plan carries. prepare() writes one plan
// and keeps its text in plan, takeApart() runs the unpacking command found in that text, and
// script() then runs one of the unpacked files, leaving its output in told. joe is the
// administrator's session; it is closed before each halt, and enter() must open a new one after a
// start if more commands follow. files collects the ids of all stored files, which countReadable()
// tries to read back.
struct RecoveryPlan : StartModes {
    std::optional<AdminClient> joe;
    std::vector<std::uint64_t> files{};
    // The space and the apostrophe make the plan's commands and scripts prove their quoting. The
    // space is in the folder and the apostrophe only in the file name, which lets shell() put the
    // folder in single quotes.
    const std::string prefix = server.folder / "the plans/site's";
    std::string plan;

    RecoveryPlan()
    {
        server.addSystemAdmin("JOE", "joes");
        addNode("ANN");
        enter();
    }
    void enter() { joe.emplace(server.connect(), asAdmin("JOE"), "joes"); }
    AdminReply run(const std::string& command)
    {
        const AdminReply reply = joe->run(command);
        EXPECT_EQ(reply.rc, RC_OK) << command << "\n" << reply.text;
        return reply;
    }
    std::vector<std::string> volumesOf(const std::string& pool)
    {
        std::vector<std::string> names;
        for (const auto& row : run("SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME='" + pool + "'").rows)
            names.push_back(row.at(0));
        return names;
    }
    void storeFiles(std::uint32_t home)
    {
        const std::uint32_t node = admGetNodeId("ANN").value_or(0);
        for (int i = 0; i < 20; i++) {
            // The count of files so far is the name, so a second call goes on with 20 to 39 after
            // 0 to 19 and no name repeats.
            const std::string name = std::to_string(files.size());
            files.push_back(store(BackupObject{node, home, ImState::active, ImObject::file, "/", name}, 250'000));
            storeData({files.back()}, 250'000);
        }
    }
    void prepare(const std::string& operands = "")
    {
        // Everything in the folder goes first, so the one file found afterwards must be the new
        // plan.
        for (const std::string& file : plans()) EXPECT_EQ(fileRemove(file), 0);
        run("PREPARE PLANPREFIX=\"" + prefix + "\" WAIT=YES " + operands);
        ASSERT_EQ(plans().size(), 1u);
        EXPECT_EQ(fileReadAll(plans()[0], plan), 0);
    }
    std::vector<std::string> plans() const
    {
        std::vector<std::string> names;
        (void)folderList(folderOf(prefix), names);
        // The names come without their folder. Every file in it counts as a plan here, also the
        // ones that takeApart() unpacks.
        for (std::string& name : names) name = folderOf(prefix) + "/" + name;
        return names;
    }
    std::string stanza(const std::string& name) const // empty: the plan has no such stanza
    {
        // The line break after the name keeps it from matching a longer one that begins with it,
        // so names such as "STGPOOLS.RESTORE macro" must be given in full. The result starts with
        // the begin line and stops before the end line.
        const std::size_t begin = plan.find("begin " + name + "\n"), end = plan.find("end " + name + "\n");
        return begin == plan.npos ? "" : plan.substr(begin, end - begin);
    }
    int shell(const std::string& command)
    {
        const std::string output = server.folder / "output";
        // Commands run in the plan's folder, so relative names such as ../registry start there.
        // The line break before the closing brace ends a command that has no semicolon of its own,
        // and input from /dev/null keeps a script from waiting for an answer.
        const int rc = std::system(
            ("cd '" + folderOf(prefix) + "' && { " + command + "\n} >" + output + " 2>&1 </dev/null").c_str());
        EXPECT_EQ(fileReadAll(output, told), 0);
        return WIFEXITED(rc) ? WEXITSTATUS(rc) : -1;
    }
    int script(const std::string& name) { return shell("sh \"site's.\"" + name + ".CMD"); }
    void takeApart()
    {
        // The plan holds, on one line, the command that unpacks it; the text from umask up to the
        // line break runs unchanged, as an administrator would copy it.
        const std::size_t command = plan.find("umask 077; awk");
        ASSERT_NE(command, plan.npos);
        EXPECT_EQ(shell(plan.substr(command, plan.find('\n', command) - command)), 0) << told;
    }
    std::size_t countReadable() const
    {
        BfSession session;
        return static_cast<std::size_t>(std::count_if(files.begin(), files.end(), [&](std::uint64_t id) {
            return bfRtrv(session, id, {}, {[](auto) { return 0; }}) == bfOk;
        }));
    }
};
} // namespace

TEST_F(RecoveryPlan, BringsTheServerBackOnAnEmptyMachineWithAllItsFiles)
{
    run("SET LOGMODE ROLLFORWARD");
    run("DEFINE VOLUME BACKUPPOOL \"a disk\" FORMATSIZE=9 WAIT=YES");
    run("DEFINE STGPOOL COPIES FILES POOLTYPE=COPY MAXSCRATCH=50");
    run("DEFINE STGPOOL TAPES FILES MAXSCRATCH=50");
    run("DEFINE VOLUME TAPES own FORMATSIZE=1 WAIT=YES");
    const std::uint32_t home = addHome(admGetNodeId("ANN").value_or(0));
    storeFiles(home);
    // The first 20 files move to TAPES and the next 20 stay on the disk, so that the recovery has
    // to restore two primary pools.
    run("MOVE DATA \"" + inHome("a disk") + "\" STGPOOL=TAPES WAIT=YES");
    storeFiles(home);
    for (const char* const pool : {"BACKUPPOOL", "TAPES"})
        run(std::string("BACKUP STGPOOL ") + pool + " COPIES WAIT=YES");
    run("UPDATE VOLUME " + volumesOf("COPIES")[0] + " ACCESS=OFFSITE LOCATION='the vault'");
    ASSERT_EQ(folderMake(inHome("usb")), 0); // a disk that is away at the disaster
    run("DEFINE DEVCLASS USB DEVTYPE=FILE DIRECTORY=usb");
    run("DEFINE STGPOOL WEEKLY USB POOLTYPE=COPY MAXSCRATCH=50");
    run("BACKUP STGPOOL BACKUPPOOL WEEKLY WAIT=YES");
    run("UPDATE VOLUME * ACCESS=OFFSITE WHERESTGPOOL=WEEKLY");
    run("BACKUP DB DEVCLASS=FILES TYPE=FULL WAIT=YES");
    const std::string backup = run("SELECT VOLUME_NAME FROM VOLHISTORY WHERE TYPE='BACKUPFULL'").rows.at(0).at(0);
    // BOB comes after the full backup and before the second one, CAROL after both. Finding BOB and
    // not CAROL at the end shows that the restore went up to the second backup.
    addNode("BOB");
    run("BACKUP DB DEVCLASS=FILES WAIT=YES");
    for (const char* const folder : {"disks/new", "files/new"}) ASSERT_EQ(folderMake(inHome(folder)), 0);
    run("DEFINE VOLUME BACKUPPOOL disks/new/late FORMATSIZE=9 WAIT=YES"); // not in the restored database
    run("DEFINE DEVCLASS MORE DEVTYPE=FILE DIRECTORY=\"" + inHome("files/new") + "\"");
    run("DEFINE DBBACKUPTRIGGER DEVCLASS=FILES");
    run("SETOPT EXPINTERVAL 24"); // after a line with EXPINTERVAL 0
    std::string ownOptions;
    EXPECT_EQ(fileReadAll(inHome("zoruzev.opt"), ownOptions), 0);
    ASSERT_EQ(folderMake(folderOf(prefix)), 0);
    prepare();
    addNode("CAROL");
    // The names are read while the server still runs; at least three volumes in each pool make the
    // restore go over several volumes.
    const std::vector<std::string> tapes = volumesOf("TAPES"), copies = volumesOf("COPIES");
    EXPECT_GT(std::min(tapes.size(), copies.size()), 2u);
    joe.reset();
    server.halt();

    for (const std::string& volume : tapes) EXPECT_EQ(fileRemove(volume), 0);
    ASSERT_EQ(shell("rm -r '" + inHome("") + "' ../registry"), 0) << told;
    takeApart();
    ASSERT_EQ(fileRename(backup, backup + ".away"), 0);
    for (const char* const mode : {"DISASTER.RECOVERY", "NORMAL"}) {
        EXPECT_EQ(script(std::string("RECOVERY.SCRIPT.") + mode + ".MODE"), 1);
        EXPECT_TRUE(says("The database is not restored")) << told;
    }
    ASSERT_EQ(fileRename(backup + ".away", backup), 0);
    // The disaster script needs only the database backups, so it succeeds with the copies away;
    // the normal script, which restores the pools from them, ends with 1 until they are back.
    for (const std::string& copy : copies) ASSERT_EQ(fileRename(copy, copy + ".away"), 0);
    ASSERT_EQ(script("RECOVERY.SCRIPT.DISASTER.RECOVERY.MODE"), 0) << told;
    EXPECT_FALSE(says("cancelled")) << told; // the restore must not begin a backup of the database
    ASSERT_EQ(shell("echo half >'" + inHome("a disk@.new") + "'"), 0);
    ASSERT_EQ(script("PRIMARY.VOLUMES.REPLACEMENT.CREATE"), 0) << told; // must also work after an interruption
    EXPECT_EQ(script("RECOVERY.SCRIPT.NORMAL.MODE"), 1) << told;
    for (const std::string& copy : copies) ASSERT_EQ(fileRename(copy + ".away", copy), 0);
    for (const char* const mode : {"NORMAL", "NORMAL", "DISASTER.RECOVERY", "NORMAL"}) // each of them must work again
        ASSERT_EQ(script(std::string("RECOVERY.SCRIPT.") + mode + ".MODE"), 0) << told;
    EXPECT_FALSE(fileExists(inHome("usb"))) << "the server would write there until the disk is back";
    EXPECT_TRUE(fileExists(inHome("a disk@"))) << "a later backup of the database may know its files";

    server.start();
    enter();
    EXPECT_TRUE(has("BOB"));
    EXPECT_FALSE(has("CAROL"));
    EXPECT_EQ(fileReadAll(inHome("zoruzev.opt"), told), 0);
    EXPECT_EQ(told, "\n" + ownOptions);
    // The disaster script has succeeded twice, and each time the replacement's name gained an @: a
    // disk, a disk@, a disk@@. The volume late was defined after the last database backup and is
    // back through the plan alone.
    EXPECT_EQ(volumesOf("BACKUPPOOL"), (std::vector{inHome("a disk@@"), inHome("disks/new/late@@")}));
    EXPECT_EQ(shell("stat -c %a '" + inHome("disks") + "' '" + inHome("files") + "'"), 0);
    EXPECT_EQ(told, "755\n755\n") << "the server's account must pass these";
    run("BACKUP VOLHISTORY"); // to the files that the plan's options name
    run("BACKUP DEVCONFIG");
    // With these copies gone, the count below has to find the files in the restored primary pools.
    for (const std::string& volume : volumesOf("COPIES")) run("DELETE VOLUME " + volume + " DISCARDDATA=YES WAIT=YES");
    EXPECT_EQ(countReadable(), files.size());
}

TEST_F(RecoveryPlan, AnOldOneBringsBackWhatWasMadeLater)
{
    run("DEFINE STGPOOL COPIES FILES POOLTYPE=COPY MAXSCRATCH=50");
    run("DEFINE STGPOOL ACTIVE FILES POOLTYPE=ACTIVEDATA MAXSCRATCH=50");
    run("UPDATE DOMAIN STANDARD ACTIVEDESTINATION=ACTIVE");
    run("SET DRMPRIMSTGPOOL BACKUPPOOL,L?T*");
    // Sixty names of 30 characters make 1800 characters even without separators, so the plan
    // cannot put them all into one command.
    for (int number = 10; number < 70; number++) // together their names are longer than a command may be
        run("DEFINE STGPOOL LUTE_OF_THE_LARGE_ORCHESTRA_" + std::to_string(number) + " FILES MAXSCRATCH=1");
    run("BACKUP DB DEVCLASS=FILES TYPE=FULL WAIT=YES");
    ASSERT_EQ(folderMake(folderOf(prefix)), 0);
    prepare();
    takeApart();
    EXPECT_EQ(shell("sed -i '/^ upd .*LUTE/d' *.PRIMARY.VOLUMES.DESTROYED.MAC"), 0) << told; // they still exist
    run("DEFINE STGPOOL LATER FILES MAXSCRATCH=50");
    run("DEFINE VOLUME COPIES copy FORMATSIZE=1 ACCESS=READONLY WAIT=YES");
    run("DEFINE VOLUME BACKUPPOOL disk FORMATSIZE=9 WAIT=YES");
    const std::uint32_t home = addHome(admGetNodeId("ANN").value_or(0));
    storeFiles(home);
    run("MOVE DATA " + inHome("disk") + " STGPOOL=LATER WAIT=YES");
    storeFiles(home);
    // The first 20 files, now in LATER, are copied only to ACTIVE and the next 20 only to COPIES,
    // so the restore needs both pools.
    run("BACKUP STGPOOL BACKUPPOOL COPIES WAIT=YES");
    run("COPY ACTIVEDATA LATER ACTIVE WAIT=YES");
    // This backup is newer than the plan, and so are the files stored above; the old plan's script
    // has to find and restore it for the last count to be right.
    run("BACKUP DB DEVCLASS=FILES TYPE=FULL WAIT=YES");
    std::vector<std::string> lost = volumesOf("LATER");
    lost.push_back(volumes + "/copy"); // lost copies are no failure of the scripts
    joe.reset();
    server.halt();

    for (const std::string& volume : lost) EXPECT_EQ(fileRemove(volume), 0);
    ASSERT_EQ(shell("rm -r '" + inHome("") + "' ../registry"), 0) << told;
    ASSERT_EQ(script("RECOVERY.SCRIPT.DISASTER.RECOVERY.MODE"), 0) << told;
    EXPECT_EQ(script("RECOVERY.SCRIPT.NORMAL.MODE"), 1) << "the plan has no volume for BACKUPPOOL";
    EXPECT_EQ(fileReadAll(inHome("zoruzev.opt"), told), 0);
    EXPECT_TRUE(says("DISABLESCHEDS YES"));
    server.start();
    enter();
    run("DEFINE VOLUME BACKUPPOOL new FORMATSIZE=9 WAIT=YES");
    joe.reset();
    server.halt();
    {
        // The socket holds the server's port for this block only: the normal script has to work
        // without that port, and the server needs it again at the start below.
        Socket other; // another program has the port
        ASSERT_EQ(other.listen(static_cast<std::uint16_t>(server.port)), 0);
        ASSERT_EQ(script("RECOVERY.SCRIPT.NORMAL.MODE"), 0) << told;
    }
    // grep gives 1 when it reads the files and finds no matching line, but 2 for an error such as
    // a missing file, so this also shows that the macro exists.
    EXPECT_EQ(shell("grep 'LUTE.* acc=DESTR' *.POOLS.MAC"), 1) << told;
    server.start();
    enter();
    for (const char* const pool : {"COPIES", "ACTIVE"})
        for (const std::string& volume : volumesOf(pool)) run("DELETE VOLUME " + volume + " DISCARDDATA=YES WAIT=YES");
    EXPECT_EQ(countReadable(), files.size());
}

TEST_F(RecoveryPlan, ItsScriptsLoseNothingOfAServerThatIsThere)
{
    run("BACKUP DB DEVCLASS=FILES TYPE=FULL WAIT=YES");
    ASSERT_EQ(folderMake(folderOf(prefix)), 0);
    prepare();
    takeApart();
    EXPECT_EQ(script("RECOVERY.SCRIPT.DISASTER.RECOVERY.MODE"), 1);
    EXPECT_TRUE(says("The server runs")) << told;
    addNode("BOB");
    joe.reset();
    server.halt();

    ASSERT_EQ(script("RECOVERY.SCRIPT.DISASTER.RECOVERY.MODE"), 0) << told;
    // The restored database does not know BOB, who came after its backup. Moving the four .old
    // files back over the new ones must bring him back, which shows that the script only set them
    // aside.
    for (const char* const name : {"db", "log", "zoruzev.dsk", "zoruzev.dsk.copy"})
        EXPECT_EQ(fileRename(inHome(name) + ".old", inHome(name)), 0);
    server.start();
    EXPECT_TRUE(has("BOB"));
}

TEST_F(RecoveryPlan, TellsOfTheMachineAndOfTheInstructionsThatExist)
{
    run("DEFINE RECOVERYMEDIA DISC VOLUMENAMES=cd1 LOCATION=safe");
    run("DEFINE MACHINE MAIN KORBSERVER=YES BUILDING=B7 DESCRIPTION='all of it'");
    run("DEFINE MACHNODEASSOCIATION MAIN ANN");
    run("DEFINE RECMEDMACHASSOCIATION DISC MAIN");
    run("INSERT MACHINE MAIN 1 CHARACTERISTICS='two disks'");
    ASSERT_EQ(folderMake(folderOf(prefix)), 0);
    const std::string instructions = server.folder / "instr";
    ASSERT_EQ(fileReplace(instructions + ".RECOVERY.INSTRUCTIONS.OFFSITE", "Ask the courier."), 0);
    run("BACKUP DB DEVCLASS=FILES TYPE=DBSNAPSHOT WAIT=YES");
    prepare("SOURCE=DBSNAPSHOT INSTRPREFIX=" + instructions);

    const std::pair<const char*, const char*> parts[] = {
        {"PLANFILE.DESCRIPTION", "\n\nRecovery plan for server SERVER1\n"},
        {"RECOVERY.INSTRUCTIONS.OFFSITE", "\n\nAsk the courier.\n\n"},
        {"RECOVERY.VOLUMES.REQUIRED", ".DBS\n"},
        {"RECOVERY.DEVICES.REQUIRED", "  FILES DEVTYPE=FILE "},
        {"RECOVERY.SCRIPT.DISASTER.RECOVERY.MODE script", " SOURCE=DBSNAPSHOT "},
        {"LOG.VOLUMES", "/home/log\" 13\n"},
        {"DB.VOLUMES", "/home/db\" 65\n"},
        {"STGPOOLS.RESTORE macro", "\n restore stgp BACKUPPOOL wait=yes\n"},
        {"DEVICE.CONFIGURATION.FILE", "DEFINE DEVCLASS FILES "},
        {"ZORUZEV.OPT.FILE", "VOLUMEHISTORY history\n* Added by PREPARE:\nDISABLESCHEDS YES\n"},
        {"MACHINE.GENERAL.INFORMATION", "\n     Node name: ANN\nRecovery media: DISC\n"},
        {"MACHINE.CHARACTERISTICS", "\n\ntwo disks\n"},
        {"MACHINE.RECOVERY.MEDIA.REQUIRED", "       Volume names: cd1\n"}};
    for (const auto& [name, part] : parts)
        EXPECT_NE(stanza(name).find(part), std::string::npos) << name << "\n" << stanza(name);
    // Only the OFFSITE file was written under the instructions' prefix and MAIN has no
    // instructions, so both stanzas must be left out; stanza() gives an empty text for each.
    EXPECT_EQ(stanza("RECOVERY.INSTRUCTIONS.GENERAL") + stanza("MACHINE.RECOVERY.INSTRUCTIONS"), "");
    EXPECT_EQ(stanza("PLANFILE.TABLE.OF.CONTENTS").find("MACHINE.RECOVERY.INSTRUCTIONS"), std::string::npos);
}

TEST_F(RecoveryPlan, TakesThePlaceOfItsOldOnes)
{
    const AdminReply refused = joe->run("PREPARE PLANPREFIX=\"" + prefix + "\" WAIT=YES");
    EXPECT_NE(refused.text.find(fileErrorText(ENOENT)), std::string::npos) << refused.text;
    ASSERT_EQ(folderMake(folderOf(prefix)), 0);
    prepare();
    const std::vector<std::string> others = {prefix + ".20200101.000000", prefix + ".20200101.txt",
                                             folderOf(prefix) + "/20200101.000000"};
    // Three files must stay: a plan of SERVER10, whose name begins like SERVER1, a file with no
    // time at the end of its name, and one without the prefix.
    ASSERT_EQ(fileReplace(others[0], "begin PLANFILE.DESCRIPTION\n\nRecovery plan for server SERVER10\n"), 0);
    for (const std::string& file :
         {others[1], others[2], prefix + ".20200101.000001", prefix + ".20200101.000002.12.new"})
        ASSERT_EQ(fileReplace(file, plan), 0);
    // A second plan in the same second is refused.
    EXPECT_TRUE(untilTrue([&] { return joe->run("PREPARE PLANPREFIX=\"" + prefix + "\" WAIT=YES").rc == RC_OK; }));
    // The plan of prepare(), the three others, the two to be deleted and the new plan make 7, and
    // 7 - 2 = 5.
    EXPECT_EQ(plans().size(), 5u); // the old plan and an incomplete one were deleted
    EXPECT_FALSE(fileExists(prefix + ".20200101.000001"));
    for (const std::string& file : others) EXPECT_TRUE(fileExists(file)) << file;
}

// Backups of file servers: images with tables of contents, and their restore.
#include "db/icvolhist.h"
#include "kernel/options.h"
#include "kernel/pattern.h"
#include "kernel/unicode.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/command.h"
#include "messages/device.h"
#include "messages/nas.h"
#include "messages/node.h"
#include "node/nodefixture.h"
#include "platform/filefaults.h"
#include "platform/pointcontrol.h"
#include "support/adminclient.h"
#include "support/filer.h"
#include "support/server.h"
#include "support/virtuallibrary.h"

namespace
{
using Files = std::map<std::string, std::string>;
using Rows = std::vector<std::vector<std::string>>;

// Fixture with a server, a file server and a tape library that both can use. Tests give commands
// as JOE or speak as a node through NodeClient, then compare what the file server holds with what
// the server lists. The library is declared before the file server, which takes its drive and
// changer from it.
struct NodeImages : testing::Test {
    const TestLibrary library{{.slots = 4, .ports = 1, .drives = {"LTO5"}}};
    TestServer server;
    TestFiler filer{{.tellsSizes = false, .drives = {library.drive(0)}, .changers = {library.changer()}}};
    // Optional, so that the connection can be dropped and made anew around a restart of the
    // server.
    std::optional<AdminClient> joe;

    NodeImages()
    {
        server.addSystemAdmin("JOE", "joes");
        signOn();
        // Images and their tables of contents go to this disk volume until a test changes the
        // policy.
        run("DEFINE VOLUME BACKUPPOOL disk FORMATSIZE=40 WAIT=YES");
        run("UPDATE COPYGROUP STANDARD STANDARD STANDARD TOCDESTINATION=BACKUPPOOL");
        // The changed copy group takes effect only when the policy set is activated.
        run("ACTIVATE POLICYSET STANDARD STANDARD");
        run("REGISTER NODE NAS1 secret TYPE=NAS");
        // The file server's port is known only at run time.
        run("DEFINE DATAMOVER NAS1 TYPE=NAS HLADDRESS=127.0.0.1 LLADDRESS=" + std::to_string(filer.port()) +
            " USERID=root PASSWORD=filer DATAFORMAT=NDMPDUMP");
        filer.write("/vol1", "a/b/one", "text of one");
        // 2'097'152 bytes, more than one volume of 1 MB holds, so this file makes images span
        // volumes in LieWherePolicySays.
        filer.write("/vol1", "a/two", std::string(2 << 20, 'x'));
        filer.write("/vol1", "three", "3");
        server.forget();
    }
    ~NodeImages() override { joe.reset(); }

    void signOn() { joe.emplace(server.connect(), asAdmin("JOE"), "joes"); }
    // A wrong result fails the test but the reply is still returned, and the test goes on. Where
    // the result is not known beforehand, as when polling, call joe->run() directly.
    AdminReply run(const std::string& command, AdmRc expected = RC_OK)
    {
        const AdminReply reply = joe->run(command);
        EXPECT_EQ(reply.rc, expected) << command << "\n" << reply.text;
        return reply;
    }
    static FunctionMap functions()
    {
        FunctionMap map = newClient;
        map.set(canNas);
        return map;
    }
    // Tells the server what kind of work follows in this session: 5 before an image is stored, 3
    // before a whole image is fetched, 9 before files are chosen from tables of contents. Gives
    // the result of the answer, or -1 if nothing could be sent.
    static int describe(NodeClient& client, std::uint8_t work, const std::string& pool = {})
    {
        namespace V = vb::RemoteOpInit;
        VerbBuilder begin(VB_RemoteOpInit);
        begin.set(V::moverType, 1).set(V::opType, work).set(V::node, "NAS1").set(V::pool, pool);
        return client.send(begin) ? client.receive()[vb::RemoteOpInitResp::rc] : -1;
    }
    // Ends the description of the work and asks for its progress while the status is 1. If asking
    // fails, that 1 is returned, so compare with 2 to know of success.
    static int finish(NodeClient& client) // 2: success
    {
        if (!client.send(VerbBuilder(VB_RemoteOpEndDef).set(vb::RemoteOpEndDef::node, "NAS1"))) return -1;
        const Verb begun = client.receive();
        int status = begun[vb::RemoteOpEndDefResp::status];
        const std::span<std::byte> sent = begun[vb::RemoteOpEndDefResp::token];
        // The token is copied out of the answer, as it goes into each later question.
        const std::vector<std::byte> token(sent.begin(), sent.end());
        VerbBuilder ask(VB_RemoteOpProgress);
        ask.set(vb::RemoteOpProgress::token, std::span<const std::byte>(token));
        while (status == 1 && client.send(ask)) status = client.receive()[vb::RemoteOpProgressResp::status];
        return status;
    }

    // Loses what was not yet synced, as a power failure does, and signs JOE on again. Sessions of
    // other clients don't survive this.
    void cutPower() // restarts the server
    {
        const std::string journal = server.folder / "unsynced";
        filesKeepUnsynced(journal);
        filesCutPower();
        joe.reset();
        // Work held at a point has to go on, or the server could not halt. The power is cut
        // already, so what that work still writes is lost.
        pointsForget();
        server.halt();
        // Done between halt and start, while the server doesn't use its files.
        filesLoseUnsynced(journal);
        server.start();
        signOn();
    }
    // Gives the number of the process, for CANCEL PROCESS. The point is set before the command, so
    // the backup can't run past it.
    std::string begin() // begins a backup that waits at its end for pointsForget()
    {
        static const std::string point = "nas.backup.stored";
        pointHold(point);
        const std::string text = run("BACKUP NODE nas1 /vol1 MODE=FULL TOC=YES").text;
        EXPECT_TRUE(pointAwait(point));
        return run("QUERY PROCESS").rows.at(0).at(0);
    }
    // Gives one string for each image, such as "/vol1 Full image Yes". It doesn't check the result
    // of the query, so without images the list is empty.
    std::vector<std::string> kinds(const std::string& filespaces = "*") // "Yes" at the end: with a table of contents
    {
        std::vector<std::string> all;
        for (const auto& row : joe->run("QUERY NASBACKUP nas1 " + filespaces).rows)
            all.push_back(row.at(1) + " " + row.at(2) + " " + row.at(5));
        return all;
    }
    // Call this before storeIn() names the pool "tapes". Cartridges must lie in their slots by
    // then, as the labelling at the end takes in only what it finds.
    void useTapes() // in a drive of the file server
    {
        library.add("slot1", "VOL001L5", "megabytes 40");
        run("DEFINE LIBRARY robot LIBTYPE=SCSI");
        run("DEFINE PATH nas1 robot SRCTYPE=DATAMOVER DESTTYPE=LIBRARY DEVICE=mc0");
        run("DEFINE DRIVE robot left ELEMENT=256");
        run("DEFINE PATH nas1 left SRCTYPE=DATAMOVER DESTTYPE=DRIVE LIBRARY=robot DEVICE=rst0");
        // Without mount retention the cartridge leaves the drive as soon as it is idle.
        run("DEFINE DEVCLASS filers DEVTYPE=NAS LIBRARY=robot MOUNTRETENTION=0 ESTCAPACITY=40M");
        run("DEFINE STGPOOL tapes filers MAXSCRATCH=5 DATAFORMAT=NDMPDUMP");
        run("LABEL LIBVOLUME robot SEARCH=YES LABELSOURCE=BARCODE CHECKIN=SCRATCH DEVTYPE=LTO"); // as for others
        // The labelling runs as a process of its own, so this message has to come before a scratch
        // volume can be counted on.
        EXPECT_TRUE(server.says(MMS_AUTO_LABEL_COMPLETED));
    }
    // Backups from now on go to this pool; images made before stay where they are.
    void storeIn(const std::string& pool)
    {
        run("UPDATE COPYGROUP STANDARD STANDARD STANDARD DESTINATION=" + pool);
        run("ACTIVATE POLICYSET STANDARD STANDARD");
    }
    // Rows of path, kind and size. They are sorted, so that two lists can be compared whatever
    // order the answer has.
    Rows contents(const std::string& more = {})
    {
        Rows all;
        for (const auto& row : run("QUERY TOC nas1 /vol1" + more).rows)
            all.push_back({row.at(0), row.at(1), row.at(2)});
        std::sort(all.begin(), all.end());
        return all;
    }
};
using Strings = std::vector<std::string>;
} // namespace

// The server imports the images that it has exported, and gives the filespace another name.
TEST_F(NodeImages, GoToOtherServers)
{
    run("DEFINE DEVCLASS carry DEVTYPE=FILE DIRECTORY=. MAXCAPACITY=10M");
    run("BACKUP NODE nas1 /vol1 MODE=FULL TOC=YES WAIT=YES");
    filer.write("/vol1", "a/b/one", "another one");
    run("BACKUP NODE nas1 /vol1 MODE=DIFFERENTIAL TOC=YES WAIT=YES");
    const Files before = filer.content("/vol1");
    const Rows files = contents();
    // Runs a command that works in the background and waits until no process is left. Inside this
    // test it hides finish() of the fixture.
    const auto finish = [this](const std::string& command) {
        run(command);
        EXPECT_TRUE(untilTrue([this] { return joe->run("QUERY PROCESS").rc == RC_NOTFOUND; }));
    };
    // The export writes the list of its volumes to the file "used", from which the import takes
    // them.
    finish("EXPORT NODE nas1 FILEDATA=BACKUPACTIVE DEVCLASS=carry USEDVOLUMELIST=used");
    finish("IMPORT NODE nas1 FILEDATA=ALL DEVCLASS=carry VOLUMENAMES=FILE:used");
    // /vol1 still exists, so the imported images get a filespace of their own.
    EXPECT_EQ(kinds("/vol2"), (Strings{"/vol2 Full image Yes", "/vol2 Diff image Yes"}));
    // With the originals gone and the name taken over, what follows can only come from the
    // imported images.
    run("DELETE FILESPACE nas1 /vol1 WAIT=YES");
    run("RENAME FILESPACE nas1 /vol2 /vol1");
    EXPECT_EQ(contents(), files);

    filer.clear("/vol1");
    run("RESTORE NODE nas1 /vol1 WAIT=YES");
    EXPECT_EQ(filer.content("/vol1"), before);
    filer.write("/vol1", "a/b/one", "a third one");
    run("BACKUP NODE nas1 /vol1 MODE=DIFFERENTIAL WAIT=YES TOC=YES"); // based on the imported image
    EXPECT_EQ(kinds(), (Strings{"/vol1 Diff image Yes", "/vol1 Diff image Yes"}));
}

TEST_F(NodeImages, ComeBackWholeAndInPart)
{
    const Files before = filer.content("/vol1");
    const AdminReply backup = run("BACKUP NODE nas1 /vol1 MODE=FULL TOC=YES WAIT=YES");
    EXPECT_TRUE(backup.says(BF_BACKUP_NAS_FULL_STARTED) && backup.says(BF_PROCESS_ENDED)) << backup.text;
    EXPECT_EQ(kinds(), (Strings{"/vol1 Full image Yes"}));
    // Sizes of directories are taken from the answer itself, so only those of files are checked:
    // "text of one" has 11 bytes.
    EXPECT_EQ(contents(), (Rows{{"/a", "Directory", contents()[0][2]},
                                {"/a/b", "Directory", contents()[1][2]},
                                {"/a/b/one", "File", "11"},
                                {"/a/two", "File", "2.00,M"},
                                {"/three", "File", "1"}}));

    filer.write("/vol1", "a/b/one", "another one");
    filer.write("/vol1", "new", "just made");
    const Files after = filer.content("/vol1");
    // The full image has "three" and "a/two"; this one adds the changed "a/b/one" and "new". Both
    // are needed for the state in `after`.
    run("BACKUP NODE nas1 /vol1 MODE=DIFFERENTIAL TOC=YES WAIT=YES");
    EXPECT_EQ(kinds(), (Strings{"/vol1 Full image Yes", "/vol1 Diff image Yes"}));

    // Images and tables that were reported as finished must outlast a power failure.
    cutPower();
    filer.clear("/vol1");
    run("RESTORE NODE nas1 /vol1 WAIT=YES");
    EXPECT_EQ(filer.content("/vol1"), after);

    filer.clear("/vol1");
    // "/Three" differs in case and "/a/b/no" does not exist, so both are reported as missing.
    // "/new/" finds the file "new" in spite of the slash at its end.
    const AdminReply part = run("RESTORE NODE nas1 /vol1 FILELIST=/three,/a/b/one,/Three,/new/,/a/b/no WAIT=YES");
    EXPECT_EQ(filer.content("/vol1"), // from two images
              (Files{{"a/", ""}, {"a/b/", ""}, {"a/b/one", "another one"}, {"new", "just made"}, {"three", "3"}}));
    std::string missing;
    // The message number and its blank take 9 characters. The length keeps the blank after the
    // name: for "/Three" it lies at at + 15, and 15 - 8 = 7 characters are taken. at++ then moves
    // on past this message.
    for (std::size_t at = 0; (at = part.text.find("KVQ5505W ", at)) != std::string::npos; at++)
        missing += part.text.substr(at + 9, part.text.find(' ', at + 9) - at - 8);
    EXPECT_EQ(missing, "/Three /a/b/no ") << part.text;
    // Makes sure that the two states differ, or the restore above would prove little.
    EXPECT_NE(before, after);
}

TEST_F(NodeImages, OfFileServersThatTellPathsComeBackInPart)
{
    const TestFiler other({.version = 3, .tellsPaths = true});
    other.write("/vol1", "a/b/one", "text of one");
    other.write("/vol1", "a/two", "2");
    other.write("/vol1", "three", "3");
    // The node keeps its data mover, which now leads to the other file server.
    run("UPDATE DATAMOVER nas1 LLADDRESS=" + std::to_string(other.port()));
    run("BACKUP NODE nas1 /vol1 MODE=FULL TOC=YES WAIT=YES");
    other.clear("/vol1");
    run("RESTORE NODE nas1 /vol1 FILELIST=/three,/a/b/one WAIT=YES");
    // "a/two" was not asked for and stays away, while the folders above the chosen file are made
    // again.
    EXPECT_EQ(other.content("/vol1"), (Files{{"a/", ""}, {"a/b/", ""}, {"a/b/one", "text of one"}, {"three", "3"}}));
}

TEST_F(NodeImages, WaitForAFreePort)
{
    Socket other;
    ASSERT_EQ(other.listen(0), 0);
    // A range of a single port, which the socket above already holds, so the backup finds none.
    options.ndmpPortRangeLow = options.ndmpPortRangeHigh = other.port();
    pointHold("ndmp.noPort");
    run("BACKUP NODE nas1 /vol1 MODE=FULL TOC=NO");
    // Reaching this point shows that the backup has met the lack of a port. Only then is the port
    // given free.
    EXPECT_TRUE(pointAwait("ndmp.noPort"));
    other = {};
    pointsForget();
    EXPECT_TRUE(server.says(BF_PROCESS_ENDED));
    // The options belong to the whole process, so later tests would be bound to this port if it
    // stayed set.
    options.ndmpPortRangeLow = options.ndmpPortRangeHigh = 0;
    EXPECT_EQ(kinds(), (Strings{"/vol1 Full image No"}));
}

TEST_F(NodeImages, AreRefusedWithTheReason)
{
    run("REGISTER NODE ann secret");
    // "ann" is an ordinary node, not a file server, and can't be backed up this way.
    run("BACKUP NODE ann", RC_SYNTAX);
    run("BACKUP NODE nobody", RC_SYNTAX);
    EXPECT_TRUE(run("BACKUP NODE nas1 /other", RC_SYNTAX).says(ADM_INV_ARG));
    EXPECT_TRUE(run("BACKUP NODE nas1 TYPE=SNAPMIRROR", RC_INVALIDUSE).says(ADM_NASSMT_NOSUPPORT));
    // There is no image yet, so there is nothing to restore.
    EXPECT_TRUE(run("RESTORE NODE nas1 /vol1", RC_SYNTAX).text.size());
    run("QUERY NASBACKUP nas1 *", RC_NOTFOUND);
    run("UPDATE DATAMOVER nas1 ONLINE=NO");
    EXPECT_TRUE(run("BACKUP NODE nas1 /vol1", RC_INVALIDUSE).says(SPI_NAS_MOVER_OFFLINE));
    run("UPDATE DATAMOVER nas1 ONLINE=YES");
    filer.write("/vol1", "four", "4");
    run("BACKUP NODE nas1 /vol1 TOC=NO WAIT=YES");
    EXPECT_EQ(kinds(), (Strings{"/vol1 Full image No"})); // full, as there was no image yet
    run("QUERY TOC nas1 /vol1", RC_NOTFOUND);
    EXPECT_TRUE(run("RESTORE NODE nas1 /vol1 /other", RC_SYNTAX).says(ADM_INV_ARG));
    run("BACKUP NODE nas1 /vol1 TOC=YES WAIT=YES"); // full, as the first image has no table
    EXPECT_EQ(kinds(), (Strings{"/vol1 Full image No", "/vol1 Full image Yes"}));
}

TEST_F(NodeImages, OfAFolderHaveAFilespaceOfTheirOwn)
{
    // The folder can't be mapped while the filespace above it is unknown to the server.
    EXPECT_TRUE(run("DEFINE VIRTUALFSMAPPING nas1 /part /vol2 /a", RC_NOTFOUND).says(ADM_VFS_BACKUP_FSNOTDEFINED));
    run("DEFINE VIRTUALFSMAPPING nas1 /part /vol1 /a/");
    run("BACKUP NODE nas1 /part MODE=FULL TOC=YES WAIT=YES");
    EXPECT_EQ(kinds(), (Strings{"/part Full image Yes"}));
    const Files before = filer.content("/vol1");
    // The lost file lies in the mapped folder /a, so the image of /part has to bring it back.
    filer.remove("/vol1", "a/two");
    run("RESTORE NODE nas1 /part WAIT=YES");
    // Comparing the whole of /vol1 also shows that files outside the folder were left alone.
    EXPECT_EQ(filer.content("/vol1"), before);

    filer.write("/part", "x", "y"); // now a file system has the name of the mapping
    const AdminReply conflict = run("BACKUP NODE nas1 /part MODE=FULL WAIT=YES");
    EXPECT_TRUE(conflict.says(ADM_VFS_NAME_CONFLICT_WARN) && conflict.says(NAS_VFS_RENAME_FS)) << conflict.text;
    // The conflict is only reported; the mapping stays.
    EXPECT_EQ(run("QUERY VIRTUALFSMAPPING nas1").rows.size(), 1u);
}

TEST_F(NodeImages, AreNotKeptWhenTheFileServerFails)
{
    // Makes the file server fail during the backup, after which no image may be listed.
    filer.breaks = "backup";
    EXPECT_TRUE(run("BACKUP NODE nas1 /vol1 WAIT=YES", RC_ERROR).says(BF_PROCESS_NDMP_ERROR));
    run("QUERY NASBACKUP nas1 *", RC_NOTFOUND);
}

TEST_F(NodeImages, AreNotKeptWhenTheyDoNotComeToTheirEnd)
{
    const std::string process = begin();
    EXPECT_NE(run("QUERY PROCESS").rows[0][2].find("/vol1"), std::string::npos);
    // The image is stored but its backup has not ended, so a restore must not find it.
    EXPECT_TRUE(run("RESTORE NODE nas1 /vol1", RC_NOTFOUND).says(ADM_NO_MATCH));
    EXPECT_TRUE(run("BACKUP NODE nas1 /vol1", RC_INUSE).says(BF_CLUSTER_IN_USE));
    run("CANCEL PROCESS " + process);
    // The process is held and can notice its cancellation only once it goes on.
    pointsForget();
    EXPECT_TRUE(server.says(BF_PROCESS_CANCELLED));
    run("QUERY NASBACKUP nas1 *", RC_NOTFOUND);

    begin();
    // This time the server goes down before the backup has ended, and must not show half an image
    // after the restart.
    cutPower();
    run("QUERY NASBACKUP nas1 *", RC_NOTFOUND);
    // Without a filespace name the command takes the file systems of the node, here only /vol1.
    run("BACKUP NODE nas1 WAIT=YES");
    EXPECT_EQ(kinds(), (Strings{"/vol1 Full image Yes"}));
}

TEST_F(NodeImages, OfOtherFileSystemsAreMadeWhileOneIsBusy)
{
    filer.write("/vol2", "one", "1");
    begin();
    // The command covers both file systems: /vol1 is held by the first backup and refused, /vol2
    // gets its process. The reply tells of both, and its result is that of the refusal.
    const AdminReply reply = run("BACKUP NODE nas1", RC_INUSE);
    EXPECT_TRUE(reply.says(BF_CLUSTER_IN_USE) && reply.says(ADM_PROCESS_STARTED)) << reply.text;
    pointsForget();
}

TEST_F(NodeImages, ShowTheirFilesToClients)
{
    run("DEFINE VIRTUALFSMAPPING nas1 /part /vol1 /a");
    run("BACKUP NODE nas1 /vol1 MODE=FULL TOC=YES WAIT=YES");
    filer.write("/vol1", "three", "changed");
    // Now there are two images that both know "a" and "three", so each name has an active and an
    // older state.
    run("BACKUP NODE nas1 /vol1 TOC=YES WAIT=YES");
    std::vector<std::byte> images;
    for (const auto& row : run("SELECT OBJECT_ID FROM BACKUPS WHERE NODE_NAME='NAS1' AND HL_NAME='/NAS/'").rows) {
        EXPECT_NE(run("SHOW INVOBJECT " + row.at(0)).text.find("server-initiated"), std::string::npos);
        // The request wants the ids one after the other, 8 bytes each with the highest first, so
        // two images make 16 bytes.
        images.resize(images.size() + 8);
        putBe64(&images[images.size() - 8], std::stoull(row.at(0)));
    }
    ASSERT_EQ(images.size(), 16u);
    NodeClient client(server.connect(), {.name = "NAS1", .functions = functions()}, "secret");

    ASSERT_EQ(client.ask(VerbBuilder(VB_QryRemoteFS).set(vb::QryRemoteFS::node, "NAS1")), nodeOk);
    Strings systems;
    for (const Verb& answer : client.answers)
        systems.push_back(std::string(answer[vb::QryRemoteFSResp::filespace]) + " " +
                          std::string(answer[vb::QryRemoteFSResp::fsType]));
    // A mapped folder is told to clients like a file system, but marked as virtual.
    EXPECT_EQ(systems, (Strings{"/vol1 UFS", "/part UFS (VFS)"}));

    namespace V = vb::LoadToc;
    VerbBuilder request(VB_LoadToc);
    request.set(V::action, 1).set(V::objIds, std::span<const std::byte>(images));
    std::uint32_t contents = 0;
    // The first request, action 1, names the images; the later ones, action 2, ask with the token
    // of the last answer whether loading is done. 1 means still loading, and more than 2 fails the
    // test.
    for (int status = 1; status == 1;) {
        ASSERT_TRUE(client.send(request));
        const Verb answer = client.receive();
        status = answer[vb::LoadTocResp::status];
        ASSERT_LE(status, 2) << answer[vb::LoadTocResp::rc];
        contents = answer[vb::LoadTocResp::tocSetToken];
        request.set(V::action, 2).set(V::tocSetToken, contents);
    }
    namespace Q = vb::BackQryEnhanced3;
    VerbBuilder question(VB_BackQryEnhanced3);
    // The question goes to the loaded tables, not to the ordinary files of the node, because the
    // handle is set in it below.
    question.set(Q::fsId, 1).set(Q::objType, 255).set(Q::hl, encodePattern("/") + std::string(unicodeTag));
    question.set(Q::ll, encodePattern("*") + std::string(unicodeTag)).set(Q::owner, encodePattern("*"));
    ASSERT_EQ(client.ask(question.set(Q::tocHandle, contents)), nodeOk);
    Strings names;
    for (const Verb& answer : client.answers) {
        const std::string name(withoutUnicodeTag(answer[vb::BackQryRespEnhanced3::ll]));
        names.push_back(name + (answer[vb::BackQryRespEnhanced3::state] == 1 ? " active" : " older"));
    }
    std::sort(names.begin(), names.end());
    EXPECT_EQ(names, (Strings{"a active", "a older", "three active", "three older"}));

    // The client restores the newer "a" and the older "three".
    ASSERT_EQ(describe(client, 9), nodeOk);
    std::vector<VerbBuilder> chosen;
    for (const Verb& answer : client.answers) {
        namespace A = vb::BackQryRespEnhanced3;
        // State 1 is the active one. This picks "a" from the newer image and "three" from the
        // older, so the restore has to read both images.
        const bool isWanted = withoutUnicodeTag(answer[A::ll]) == "a" ? answer[A::state] == 1 : answer[A::state] == 2;
        if (!isWanted) continue;
        namespace W = vb::ImageObjRtrv;
        VerbBuilder wanted(VB_ImageObjRtrv);
        wanted.set(W::fsId, 1).set(W::objType, answer[A::objType]).set(W::hl, answer[A::hl]).set(W::ll, answer[A::ll]);
        wanted.set(W::objId, answer[A::objId]).set(W::state, answer[A::state]).set(W::tocSetToken, contents);
        chosen.push_back(std::move(wanted));
    }
    ASSERT_EQ(chosen.size(), 2u);
    // Goes with the chosen files in the same transaction and says where they are to be put.
    chosen.push_back(VerbBuilder(VB_RemoteRefNDMPRst).set(vb::RemoteRefNDMPRst::dstFilespace, "/vol1"));
    ASSERT_EQ(client.change(std::move(chosen)), nodeOk);
    // Cleared before finish(), which starts the restore and waits for it.
    filer.clear("/vol1");
    EXPECT_EQ(finish(client), 2);
    const Files back = filer.content("/vol1");
    // "3" is the older content; the newer image has "changed".
    EXPECT_EQ(back.at("three"), "3");
    EXPECT_EQ(back.at("a/b/one"), "text of one");
}

TEST_F(NodeImages, CanBeMadeAndRestoredByClients)
{
    run("BACKUP NODE nas1 /vol1 TOC=NO WAIT=YES"); // defines the filespace
    const Files before = filer.content("/vol1");
    NodeClient client(server.connect(), {.name = "NAS1", .functions = functions()}, "secret");
    namespace V = vb::BackInsNormEnhanced;
    VerbBuilder image(VB_BackInsNormEnhanced);
    image.set(V::version, 1).set(V::filespace, "/vol1").set(V::objType, 13).set(V::size, 1000);
    EXPECT_EQ(describe(client, 5, "ARCHIVEPOOL"), nodeOk);
    // The pool named in the description must be the one that policy gives for the image, so the
    // same verb is refused here.
    EXPECT_EQ(client.change(image), 49); // policy names another pool
    EXPECT_EQ(describe(client, 5, "BACKUPPOOL"), nodeOk);
    VerbBuilder other(VB_BackInsEnhanced); // the same image with another verb
    other.set(vb::BackInsEnhanced::fsId, 1).set(vb::BackInsEnhanced::objType, 13).set(vb::BackInsEnhanced::size, 1000);
    other.set(vb::BackInsEnhanced::mgmtClassId, 1);
    // The image and the order for its backup go in one transaction; the data moves only with
    // finish().
    EXPECT_EQ(client.change({other, VerbBuilder(VB_RemoteRefNDMPBck)}), nodeOk);
    EXPECT_EQ(finish(client), 2);
    // The second image has a table of contents although the client asked for none by itself.
    EXPECT_EQ(kinds(), (Strings{"/vol1 Full image No", "/vol1 Full image Yes"}));

    filer.clear("/vol1");
    // Describes a restore and asks for the image with this id. The result tells only whether the
    // request was accepted; call finish() to do the work.
    const auto restore = [&](std::uint64_t id) {
        std::byte ids[8];
        putBe64(ids, id);
        EXPECT_EQ(describe(client, 3), nodeOk);
        VerbBuilder wanted(VB_ObjRtrv);
        wanted.set(vb::ObjRtrv::objIds, std::span<const std::byte>(ids));
        return client.change(
            {wanted, VerbBuilder(VB_RemoteRefNDMPRst).set(vb::RemoteRefNDMPRst::dstFilespace, "/vol1")});
    };
    // No image has this id, so the transaction fails before the file server is asked.
    EXPECT_EQ(restore(4711), nodeNoBase);
    // The second backup has made the first image inactive, so exactly one id comes back.
    const Rows ids = run("SELECT OBJECT_ID FROM BACKUPS WHERE HL_NAME='/NAS/' AND STATE='ACTIVE_VERSION'").rows;
    ASSERT_EQ(ids.size(), 1u);
    EXPECT_EQ(restore(std::stoull(ids[0][0])), nodeOk);
    EXPECT_EQ(finish(client), 2);
    EXPECT_EQ(filer.content("/vol1"), before);
    run("UPDATE DATAMOVER nas1 ONLINE=NO");
    // The request is still accepted while the data mover is offline; the failure shows only in
    // finish().
    EXPECT_EQ(restore(std::stoull(ids[0][0])), nodeOk);
    EXPECT_NE(finish(client), 2);
    EXPECT_TRUE(server.says(SPI_NAS_MOVER_OFFLINE));

    // Outside backups and restores of the file server, these requests end the session.
    for (const VerbCode code : {VB_BackInsNormEnhanced, VB_ObjRtrv, VB_PNQry}) {
        // A new session for each verb, as the one before has been ended by the server.
        NodeClient wrong(server.connect(), {.name = "NAS1", .functions = functions()}, "secret");
        EXPECT_EQ(wrong.ask(code), -1) << smGetVerbName(code);
    }
}

TEST_F(NodeImages, AreTheBusinessOfTheirOwners)
{
    // No administrator is made along with this node, so "bob" has only the rights that are granted
    // here.
    run("REGISTER NODE ann secret USERID=NONE");
    run("REGISTER ADMIN bob bobs");
    FunctionMap map = newClient;
    map.set(canUserId);
    run("GRANT AUTHORITY bob CLASSES=NODE AUTHORITY=OWNER NODE=ann");
    // Keeps a backup of NAS1 under way, so that the question about running work has something to
    // show.
    begin();
    // Without the right comes first, as the right is not taken back once it is granted.
    for (const bool isOwner : {false, true}) {
        if (isOwner) run("GRANT AUTHORITY bob CLASSES=NODE AUTHORITY=OWNER NODE=nas1");
        NodeClient ann(server.connect());
        ASSERT_EQ(ann.signOn({.name = "ANN", .functions = map, .userId = "BOB"}), signOnAccepted);
        // Signs on with the password of the node and that of the administrator, whose rights then
        // decide what "ann" sees of NAS1.
        EXPECT_NE(ann.proveBoth("secret", "bobs"), 202);
        EXPECT_EQ(ann.ask(VerbBuilder(VB_QryAuthNodes).set(vb::QryAuthNodes::nodeKind, 1)),
                  isOwner ? nodeOk : nodeNotFound);
        EXPECT_EQ(ann.texts(vb::QryAuthNodesResp::node), isOwner ? "NAS1 " : "");
        EXPECT_EQ(ann.ask(VerbBuilder(VB_RemoteOpQry).set(vb::RemoteOpQry::opType, 6)), nodeOk);
        EXPECT_EQ(ann.texts(vb::RemoteOpQryResp::node), isOwner ? "NAS1 " : "");
        EXPECT_EQ(describe(ann, 3), isOwner ? nodeOk : nodeMayNotDelete);
    }
    pointsForget();
}

TEST_F(NodeImages, HaveOneClassForEachName)
{
    run("DEFINE MGMTCLASS STANDARD STANDARD YEARLY");
    run("DEFINE COPYGROUP STANDARD STANDARD YEARLY DESTINATION=BACKUPPOOL");
    run("ACTIVATE POLICYSET STANDARD STANDARD");
    run("DEFINE VIRTUALFSMAPPING nas1 /yearly /vol1 /");
    // The rows build on one another. The second changes the class of /vol1 to YEARLY and warns;
    // the third names no class, which changes it back to STANDARD and warns again; after that
    // nothing changes. /yearly is a filespace of its own, so its first image changes nothing.
    static constexpr struct {
        const char* what;
        bool warns;
    } backups[] = {{"/vol1 MODE=FULL", false},
                   {"/vol1 MODE=FULL MGMTCLASS=YEARLY", true},
                   {"/vol1", true},
                   {"/yearly MODE=FULL MGMTCLASS=YEARLY", false},
                   {"/vol1", false},
                   {"/vol1 MODE=FULL", false}};
    for (const auto& [what, warns] : backups)
        EXPECT_EQ(run("BACKUP NODE nas1 " + std::string(what) + " WAIT=YES").says(SPI_NAS_CLASS_CHANGES), warns)
            << what;
    const Rows classes = run("SELECT DISTINCT FILESPACE_NAME,CLASS_NAME FROM BACKUPS ORDER BY 1").rows;
    // The second backup of /vol1 was made with YEARLY, yet one class is left for it: a change of
    // class also applies to the images that are there already.
    EXPECT_EQ(classes, (Rows{{"/vol1", "STANDARD"}, {"/yearly", "YEARLY"}}));
}

TEST_F(NodeImages, LieWherePolicySays)
{
    // Goes the whole way for one pool: backup, table of contents, restore of one file, restore of
    // everything.
    const auto backUp = [this](const std::string& pool) {
        storeIn(pool);
        run("BACKUP NODE nas1 /vol1 MODE=FULL TOC=YES WAIT=YES");
        const Rows images = run("QUERY NASBACKUP nas1 *").rows;
        // The newest image is listed last, and the query tells its pool in capitals, so call this
        // with the name in capitals.
        EXPECT_EQ(images.back().at(7), pool);
        EXPECT_EQ(contents().size(), 5u);
        const Files before = filer.content("/vol1");
        filer.clear("/vol1");
        run("RESTORE NODE nas1 /vol1 FILELIST=/a/two WAIT=YES");
        // The file and its folder "a/".
        EXPECT_EQ(filer.content("/vol1").size(), 2u);
        run("RESTORE NODE nas1 /vol1 WAIT=YES");
        EXPECT_EQ(filer.content("/vol1"), before);
    };
    const TestFolder volumes;
    // Volumes of 1 MB are smaller than the image, so it goes over several of them.
    run("DEFINE DEVCLASS files DEVTYPE=FILE MAXCAPACITY=1M DIRECTORY=" + (volumes / ""));
    run("DEFINE STGPOOL images files MAXSCRATCH=20");
    backUp("IMAGES");

    useTapes();
    backUp("TAPES");
    // The pool has the same tapes but another data format than the data mover.
    run("DEFINE STGPOOL others filers MAXSCRATCH=5 DATAFORMAT=NETAPPDUMP");
    storeIn("OTHERS");
    const AdminReply refused = run("BACKUP NODE nas1 /vol1 TOC=NO WAIT=YES", RC_NOSTORAGE);
    // The refusal must name the format; a lack of space would send the administrator the wrong
    // way.
    EXPECT_TRUE(refused.says(SPI_NAS_OTHER_FORMAT) && !refused.says(BF_PROCESS_NO_SPACE)) << refused.text;
}

// Work that waits for a file server can still be cancelled.
TEST_F(NodeImages, NeedNoFileServerThatStandsStill)
{
    // Cancels the process listed first and waits until none is left, so run it with a single
    // process under way.
    const auto cancel = [this] {
        run("CANCEL PROCESS " + run("QUERY PROCESS").rows.at(0).at(0));
        EXPECT_TRUE(untilTrue([this] { return joe->run("QUERY PROCESS").rc == RC_NOTFOUND; }));
    };
    useTapes();
    storeIn("TAPES");
    AdminClient jim(server.connect(), asAdmin("JOE"), "joes");
    // The session opened last has the highest number, so this is the one of `jim`.
    const std::string session = run("SELECT MAX(SESSION_ID) FROM SESSIONS").rows.at(0).at(0);
    pointHold("filer.changer");
    // Sends the command without waiting for its reply. The session then stands in the held
    // changer, and the commands that follow need that changer too.
    ASSERT_TRUE(jim.give("SHOW SLOTS robot"));
    ASSERT_TRUE(pointAwait("filer.changer"));
    run("CHECKIN LIBVOLUME robot SEARCH=YES CHECKLABEL=BARCODE STATUS=SCRATCH");
    cancel();
    run("BACKUP NODE nas1 /vol1 MODE=FULL TOC=NO");
    const std::string isMounting =
        "SELECT PROCESS_NUM FROM PROCESSES WHERE STATUS LIKE '%scratch volume to be mounted%'";
    // The backup must really be waiting for its mount before it is cancelled.
    EXPECT_TRUE(untilTrue([&] { return joe->run(isMounting).rows.size() == 1; }));
    cancel();
    run("CANCEL SESSION " + session);
    // Only the session of `joe` is left.
    EXPECT_TRUE(untilTrue([&] { return run("SELECT SESSION_ID FROM SESSIONS").rows.size() == 1; }));
    pointsForget();

    pointHold("filer.tape");
    run("BACKUP NODE nas1 /vol1 MODE=FULL TOC=NO");
    ASSERT_TRUE(pointAwait("filer.tape"));
    const std::int64_t usual = options.commTimeoutSeconds;
    // A held tape gives no answer, so the short timeout keeps the cancellation from taking the
    // usual time. The old value is put back before the tape goes on.
    options.commTimeoutSeconds = 2;
    cancel();
    options.commTimeoutSeconds = usual;
    pointsForget();
    EXPECT_TRUE(server.says(MMS_VOLUME_DISMOUNTED));
    // Shows that drive and cartridge can be used again after all that was cancelled.
    run("BACKUP NODE nas1 /vol1 MODE=FULL TOC=NO WAIT=YES");
}

TEST_F(NodeImages, LeaveNoCartridgeInADriveWhenTheirLibraryIsSlow)
{
    useTapes();
    AdminClient jim(server.connect(), asAdmin("JOE"), "joes");
    const std::string session = run("SELECT MAX(SESSION_ID) FROM SESSIONS").rows.at(0).at(0);
    pointHold("filer.label");
    run("AUDIT LIBRARY robot CHECKLABEL=YES");
    ASSERT_TRUE(pointAwait("filer.label"));
    // The changer is held before the label is released; otherwise the cartridge could be moved
    // back before the hold takes effect.
    pointHold("filer.changer");
    pointRelease("filer.label");
    ASSERT_TRUE(pointAwait("filer.changer")); // when the cartridge is moved back
    ASSERT_TRUE(jim.give("SHOW SLOTS robot"));
    // Both the audit and the waiting session are cancelled while the cartridge is still on its
    // way.
    run("CANCEL PROCESS " + run("QUERY PROCESS").rows.at(0).at(0));
    run("CANCEL SESSION " + session);
    EXPECT_TRUE(untilTrue([&] { return run("SELECT SESSION_ID FROM SESSIONS").rows.size() == 1; }));
    pointsForget();
    EXPECT_TRUE(untilTrue([this] { return joe->run("QUERY PROCESS").rc == RC_NOTFOUND; }));
    // The cancelled audit must still have brought the cartridge back to its slot.
    EXPECT_EQ(library.barcodeIn("slot1"), "VOL001L5");
}

TEST_F(NodeImages, GoOverNoTapeThatIsNewerThanTheDatabase)
{
    useTapes();
    // The server gets its own path to the drive that the file server uses, so that both can write
    // to the same cartridge.
    run("DEFINE PATH SERVER1 left SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=robot DEVICE=" + library.drive(0));
    run("DEFINE DEVCLASS own DEVTYPE=LTO LIBRARY=robot MOUNTRETENTION=0");
    // Without a reuse delay the cartridge is scratch again as soon as its last image is deleted.
    run("DEFINE STGPOOL own own MAXSCRATCH=5 REUSEDELAY=0");
    storeIn("own");
    run("BACKUP NODE nas1 /vol1 MODE=FULL TOC=YES WAIT=YES");
    run("DELETE FILESPACE nas1 /vol1 WAIT=YES");
    EXPECT_TRUE(untilTrue([this] { return run("SELECT STATUS FROM LIBVOLUMES").rows.at(0).at(0) == "Scratch"; }));
    // Puts a row about newer volumes into the volume history, against which the used cartridge is
    // then judged.
    VolHistRow newer;
    newer.volume = icNewerVolumes;
    newer.number = 100;
    TmTxn txn(HERE);
    EXPECT_TRUE(icInsertVolHist(txn, newer) == tbOk && txn.end() == tmOk);
    storeIn("tapes");
    // The only scratch cartridge is rejected, so the backup ends without storage instead of
    // writing over it.
    run("BACKUP NODE nas1 /vol1 MODE=FULL TOC=YES WAIT=YES", RC_NOSTORAGE);
    EXPECT_TRUE(server.says(SCRATCH_REJECT_LIBRARY));
}

TEST_F(NodeImages, NeedNotWaitForIdleTapesOfOthers)
{
    // Added before useTapes(), which labels and checks in what is in the slots. The two pools then
    // have a cartridge each.
    library.add("slot2", "VOL002L5", "megabytes 40");
    useTapes();
    run("DEFINE PATH SERVER1 left SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=robot DEVICE=" + library.drive(0));
    // An idle cartridge of this class stays in the drive for a while, and the library has only one
    // drive.
    run("DEFINE DEVCLASS own DEVTYPE=LTO LIBRARY=robot MOUNTRETENTION=60");
    run("DEFINE STGPOOL own own MAXSCRATCH=5");
    // The second backup needs the drive in which the idle cartridge of "own" still lies. The third
    // goes back to "own", so the drive changes hands both ways.
    for (const char* const pool : {"own", "tapes", "own"}) {
        storeIn(pool);
        run("BACKUP NODE nas1 /vol1 MODE=FULL TOC=NO WAIT=YES");
    }
}

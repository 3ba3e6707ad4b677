// NDMP: what file servers tell about themselves, and images that are stored in a pool and restored.
#include "nas/ndmp/ndmp.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/nas.h"
#include "nas/rpc.h"
#include "platform/socket.h"
#include "support/adminclient.h"
#include "support/filer.h"
#include "support/server.h"
#include "support/virtuallibrary.h"

namespace
{
using Files = std::map<std::string, std::string>;

// Holds what the tests share: a server, an administrator's connection, a disk volume in BACKUPPOOL
// and the NAS node NAS1. No data mover is defined here, because its address needs the port of a
// TestFiler, and that is known once the test has created one.
struct Filers : testing::Test {
    TestServer server;
    // Optional because the connection can be opened only after the administrator has been
    // registered, which happens in the constructor's body.
    std::optional<AdminClient> joe;

    Filers()
    {
        server.addSystemAdmin("JOE", "joes");
        joe.emplace(server.connect(), asAdmin("JOE"), "joes");
        run("DEFINE VOLUME BACKUPPOOL disk FORMATSIZE=20 WAIT=YES");
        run("REGISTER NODE NAS1 secret TYPE=NAS");
        server.forget();
    }
    ~Filers() override { joe.reset(); }

    // Checks the return code with EXPECT, so a wrong one marks the test as failed but lets it go
    // on. A command that ought to fail needs its code passed in. The reply is handed back for
    // checks of its messages and rows.
    AdminReply run(const std::string& command, AdmRc expected = RC_OK)
    {
        const AdminReply reply = joe->run(command);
        EXPECT_EQ(reply.rc, expected) << command << "\n" << reply.text;
        return reply;
    }
    // Whatever is passed as more replaces the default, so it has to name a DATAFORMAT itself if
    // one is wanted.
    AdminReply define(const TestFiler& filer, const std::string& more = "DATAFORMAT=NDMPDUMP", AdmRc expected = RC_OK)
    {
        return run("DEFINE DATAMOVER NAS1 TYPE=NAS HLADDRESS=127.0.0.1 LLADDRESS=" + std::to_string(filer.port()) +
                       " USERID=root PASSWORD=filer " + more,
                   expected);
    }
};

// Keeps what a file server tells about its files.
struct History : NdmpHistory {
    struct File {
        std::uint64_t parent = 0;
        std::string name{};
        Node node{};
    };
    // Keyed by the file's number. Both entry() and node() reach a record through operator[], so
    // either may come first and the other completes it. A second name for the same number replaces
    // the first.
    std::map<std::uint64_t, File> files;

    bool entry(std::uint64_t number, std::uint64_t parent, std::string_view name) override
    {
        files[number].parent = parent;
        files[number].name = name;
        return true;
    }
    bool node(std::uint64_t number, const Node& node) override
    {
        files[number].node = node;
        return true;
    }
    // Climbs from parent to parent until it meets the record that is its own parent, the root,
    // whose path is empty. With "one" below "b" below "a" below the root this gives "a/b/one". A
    // parent that was never told makes at() throw, so this works only on a complete history.
    std::string pathOf(std::uint64_t node) const
    {
        const File& file = files.at(node);
        if (file.parent == node) return "";
        const std::string above = pathOf(file.parent);
        return (above.empty() ? "" : above + "/") + file.name;
    }
    // Folders get a slash at the end, which also turns the root's empty path into "/". Tests can
    // so compare the whole tree with one map.
    std::map<std::string, std::uint64_t> sizes() const
    {
        std::map<std::string, std::uint64_t> all;
        for (const auto& [node, file] : files) all[pathOf(node) + (file.node.isFolder ? "/" : "")] = file.node.size;
        return all;
    }
    // Builds the path of one record after another until one matches. If none does, the result is
    // an empty name with node 0, and the test of differential images relies on that to see that a
    // file was not told.
    NdmpName find(const std::string& path) const
    {
        for (const auto& [number, file] : files)
            if (pathOf(number) == path) return {path, file.node.node, file.node.position, file.node.hasPosition};
        return {};
    }
};

// Runs its tests once for each kind of file server listed at INSTANTIATE_TEST_SUITE_P. The
// constructor can define the data mover because members are initialized before its body runs, so
// the port exists by then.
struct FilerImages : Filers, testing::WithParamInterface<TestFiler::Kind> {
    TestFiler filer{GetParam()};
    std::uint64_t lastId = 100;

    FilerImages() { define(filer); }

    // Stores one image in a transaction of its own. The id is raised and handed out before the
    // attempt, so a caller knows it even after a failure and no id is used twice. An error of the
    // store is returned as it is, without reaching txn.end(); after a good store the outcome of
    // the commit decides between bfOk and bfAborted.
    BfRc store(const NdmpBackup& backup, std::uint64_t& id, NdmpStored& stored)
    {
        BfSession storage;
        TmTxn txn(HERE);
        id = ++lastId;
        const BfRc rc = ndmpStoreImage(storage, txn, "NAS1", {.id = id, .node = 1, .group = 1, .pool = "BACKUPPOOL"},
                                       backup, stored);
        return rc ? rc : txn.end() == tmOk ? bfOk : bfAborted;
    }
    // Uses a new session, so nothing a store kept in its own session can help the restore.
    static BfRc restore(std::uint64_t id, const NdmpRestore& restore)
    {
        BfSession storage;
        return ndmpRestoreImage(storage, "NAS1", id, restore);
    }
};
} // namespace

TEST_F(Filers, SayWhatTheyAre)
{
    // The data mover is deleted at the end of each round, so that NAS1 can be defined again with
    // the port of the next file server.
    for (const TestFiler::Kind& kind : {TestFiler::Kind{}, TestFiler::Kind{.version = 3, .takesDigest = false}}) {
        const TestFiler filer(kind);
        filer.write("/vol1", "file", "text");
        EXPECT_TRUE(define(filer).says(ADM_MOVER_DEFINED));
        const std::string info = run("SHOW NASINFO nas1").text, systems = run("SHOW NASFS nas1").text;
        EXPECT_NE(info.find("(os_type)...: TestOS"), info.npos) << info;
        EXPECT_NE(info.find("using NDMP Version " + std::to_string(kind.version)), info.npos) << info;
        // The npos of another string serves as well, since it is a static constant of the class.
        EXPECT_NE(systems.find("/vol1                UFS            0.00100000        0.40000000     Online"),
                  info.npos)
            << systems;
        // The wrong password is accepted with a message that no connection was made. SHOW NASDEV
        // then reports the failure in its text and still returns RC_OK, which run() checks.
        EXPECT_TRUE(run("UPDATE DATAMOVER nas1 PASSWORD=wrong").says(ADM_MOVER_UPDATED_NO_CONNECT));
        EXPECT_TRUE(run("SHOW NASDEV nas1").says(SPI_NAS_CONNECTION_FAILED));
        run("DELETE DATAMOVER nas1");
    }
    // The vendor decides which data format is allowed. The refused definition must leave nothing
    // behind, or the second one would find NAS1 taken.
    const TestFiler other({.vendor = "NetApp"});
    EXPECT_TRUE(define(other, "DATAFORMAT=NDMPDUMP", RC_INVALIDUSE).says(ADM_NAS_INVALID_DATAFMT));
    EXPECT_TRUE(define(other, "DATAFORMAT=NETAPPDUMP").says(ADM_MOVER_DEFINED));
}

TEST_F(Filers, ThatTalkNonsenseAreLeft)
{
    Socket listening;
    // Port 0 lets the system choose a free port. It is read back with port() when the data mover
    // is pointed here.
    ASSERT_EQ(listening.listen(0), 0);
    // Builds the NDMP header of six 4-byte numbers, 24 bytes in all: sequence, time, kind (0 for a
    // request, 1 for a reply), code, the sequence number being answered, and error. The body
    // follows without a length of its own.
    const auto message = [](std::uint32_t kind, std::uint32_t code, std::uint32_t answers, std::string_view body) {
        return XdrWriter().number(1).number(0).number(kind).number(code).number(answers).number(0).fixed(body).bytes;
    };
    // The length 12 is given because the text starts with a zero byte, at which a plain literal
    // would end.
    const std::string version{"\0\0\0\0\0\0\0\4\0\0\0\0", 12};
    std::string answer; // what follows the code "no error"
    // One thread serves the connections one after the other: it greets a peer, answers its
    // requests until the peer leaves, then accepts the next. The loop ends when accept() fails,
    // which the shutdown at the end of the test brings about.
    std::thread other([&] {
        for (Socket peer; listening.accept(peer) == 0;) {
            (void)rpcSendRecord(peer, message(0, 0x502, 0, version));
            // Requests shorter than the 24-byte header end the connection, so the reads at offsets
            // 0 and 12 stay within the data. The reply repeats the request's code and sequence
            // number and starts with error 0, so it looks like the right answer and the nonsense
            // is left to the decoding of the body. For "length" four raw bytes go out instead of a
            // record: with the top bit clear they announce a fragment of 2147483647 bytes, and
            // nothing follows.
            for (std::vector<std::byte> request; rpcReceiveRecord(peer, 4096, request) && request.size() >= 24;)
                if (answer == "length") // a length beyond that of any message
                    (void)peer.send(std::as_bytes(std::span(answer = "\x7F\xFF\xFF\xFF")));
                else
                    (void)rpcSendRecord(
                        peer, message(1, be32(&request[12]), be32(&request[0]), std::string(4, '\0') + answer));
        }
    });
    // Defined with port 1 at first and moved to the listening port by the update. The definition
    // therefore does not depend on what the thread answers.
    run("DEFINE DATAMOVER NAS1 TYPE=NAS HLADDRESS=127.0.0.1 LLADDRESS=1 USERID=root PASSWORD=filer "
        "DATAFORMAT=NDMPDUMP");
    run("UPDATE DATAMOVER NAS1 LLADDRESS=" + std::to_string(listening.port()));
    // Each text aims at another mistake in decoding. Bytes of FF read as lengths of 4294967295,
    // three bytes are too few for one number, bytes of 1 give the plausible but wrong 16843009,
    // and a lone 3 promises something that does not follow. That one has an explicit length
    // because it begins with zero bytes.
    for (const std::string& nonsense : {std::string(400, '\xFF'), std::string(3, 'x'), std::string(64, '\1'),
                                        std::string("\0\0\0\x3", 4), std::string("length")})
        for (const char* const command : {"SHOW NASFS NAS1", "SHOW NASINFO NAS1", "SHOW NASDEV NAS1"}) {
            answer = nonsense;
            run(command); // must end soon
        }
    // Has to come before join(), which would otherwise wait forever for a thread that sits in
    // accept().
    listening.shutdown();
    other.join();
}

TEST_P(FilerImages, ComeBackWholeAndInPart)
{
    const std::string large(3 << 20, 'x');
    filer.write("/vol1", "a/b/one", "text of one");
    filer.write("/vol1", "a/two", large);
    filer.write("/vol1", "three", "3");
    const Files before = filer.content("/vol1");
    History history;
    std::uint64_t id = 0, told = 0;
    NdmpStored stored;
    // The progress function notes the bytes and, through the comma operator, returns true, which
    // lets the backup go on. Returning false would cancel it.
    const NdmpBackup backup{.path = "/vol1",
                            .header = "the object's header",
                            .history = &history,
                            .progress = [&told](std::uint64_t bytes) { return told = bytes, true; }};
    ASSERT_EQ(store(backup, id, stored), bfOk);
    EXPECT_GT(stored.bytes, large.size());
    // Folders count as 0 bytes, and "text of one" has 11.
    EXPECT_EQ(history.sizes(),
              (std::map<std::string, std::uint64_t>{
                  {"/", 0}, {"a/", 0}, {"a/b/", 0}, {"a/b/one", 11}, {"a/two", large.size()}, {"three", 1}}));
    filer.clear("/vol1");
    // The header stands in front of the image in storage, so the restore must be told its length:
    // "the object's header" has 19 characters. A change to that text needs a change here.
    NdmpRestore whole{.sourcePath = "/vol1", .targetPath = "/vol1", .token = stored.token, .headerSize = 19};
    ASSERT_EQ(restore(id, whole), bfOk);
    EXPECT_EQ(filer.content("/vol1"), before);

    whole.targetPath = "/vol2/sub";
    // A restore in part takes its names from the history of the backup, which knows their nodes
    // and positions. The path within the image is kept below the target, so "a/b" arrives as
    // "sub/a/b", while "a/two" and "three" stay away.
    whole.names = {history.find("a/b")};
    filer.clear("/vol2");
    ASSERT_EQ(restore(id, whole), bfOk);
    EXPECT_EQ(filer.content("/vol2"),
              (Files{{"sub/", ""}, {"sub/a/", ""}, {"sub/a/b/", ""}, {"sub/a/b/one", "text of one"}}));
    // A file lost on the way must not pass for success: the restore returns bfFilesLost and the
    // server reports it.
    filer.breaks = "file";
    EXPECT_EQ(restore(id, whole), bfFilesLost);
    EXPECT_TRUE(server.says(SPI_NAS_FILE_LOST));
}

TEST_P(FilerImages, OfChangesComeBackOnTopOfWholeOnes)
{
    filer.write("/vol1", "old", "old");
    filer.write("/vol1", "gone", "gone");
    filer.write("/vol1", "changed", "before");
    std::uint64_t full = 0, changes = 0;
    NdmpStored first, second;
    ASSERT_EQ(store({.path = "/vol1"}, full, first), bfOk);
    ASSERT_EQ(first.token.empty(), GetParam().tellsPaths); // a file server that tells paths has no differential images
    if (first.token.empty()) return;
    // The three files cover the cases of a differential image: "gone" is deleted, "changed" has
    // new content and "old" stays as it was.
    filer.remove("/vol1", "gone");
    filer.write("/vol1", "changed", "after");
    const Files now = filer.content("/vol1");
    History history;
    // The token of the full image is what makes this one hold changes alone. "old" is therefore
    // missing from the history, as the next check shows.
    ASSERT_EQ(store({.path = "/vol1", .baseToken = first.token, .history = &history}, changes, second), bfOk);
    EXPECT_EQ(history.find("old").node, 0u);
    filer.clear("/vol1");
    NdmpRestore each{.sourcePath = "/vol1", .targetPath = "/vol1", .token = first.token};
    // The full image has to come first. It brings back "gone" and the former text of "changed",
    // and the differential one on top must then delete the one and replace the other.
    ASSERT_EQ(restore(full, each), bfOk);
    each.isDifferential = true;
    ASSERT_EQ(restore(changes, each), bfOk);
    EXPECT_EQ(filer.content("/vol1"), now);
}

TEST_P(FilerImages, ThatAreNotWholeAreNotStored)
{
    filer.write("/vol1", "file", std::string(1 << 20, 'x'));
    std::uint64_t id = 0;
    NdmpStored stored;
    filer.breaks = "backup";
    EXPECT_EQ(store({.path = "/vol1"}, id, stored), bfSourceFailed);
    EXPECT_TRUE(server.says(SPI_NAS_SAYS));
    // The failed store has handed out its id, yet nothing may be found under it: a broken backup
    // leaves no partial image.
    EXPECT_EQ(restore(id, {.sourcePath = "/vol1", .targetPath = "/vol1"}), bfNotFound);
    // Without this the following errors could come from the broken backup and not from their own
    // causes, a progress function that says stop and a path that does not exist.
    filer.breaks.clear();
    EXPECT_EQ(store({.path = "/vol1", .progress = [](std::uint64_t) { return false; }}, id, stored), bfCancelled);
    EXPECT_EQ(store({.path = "/none"}, id, stored), bfSourceFailed);
    // Shows that the three failures before it spoil nothing for a later backup.
    EXPECT_EQ(store({.path = "/vol1"}, id, stored), bfOk);
}

INSTANTIATE_TEST_SUITE_P(Each, FilerImages,
                         testing::Values(TestFiler::Kind{}, TestFiler::Kind{.version = 3, .tellsPaths = true}),
                         [](const auto& one) { return one.param.tellsPaths ? "Paths" : "Dumps"; });

// ---- Tapes of the file server --------------------------------------------------------------------------------------

namespace
{
// Drives that only the file server can use.
struct FilerTapes : Filers, testing::WithParamInterface<bool> {
    // Must be declared before filer, whose initializer asks it for the drives and the changer. The
    // third drive is not defined to the server here; the test of copying does that.
    const TestLibrary library{{.slots = 9, .ports = 1, .drives = {"LTO5", "LTO5", "LTO5"}}};
    TestFiler filer{
        {.drives = {library.drive(0), library.drive(1), library.drive(2)}, .changers = {library.changer()}}};

    // The parameter decides who moves the tapes: with true the file server has the path to the
    // library, with false this server has. The drives get paths from NAS1 alone in both cases.
    FilerTapes()
    {
        define(filer);
        // Fills slots 1 to 8 of 9 with tapes of 8 megabytes. The digit in a tape's name is that of
        // its slot, and a later test uses this to find the slot again.
        for (const char number : std::string("12345678"))
            library.add(std::string("slot") + number, std::string("VOL00") + number + "L5", "megabytes 8");
        run("DEFINE LIBRARY ROBOT LIBTYPE=SCSI");
        if (GetParam())
            run("DEFINE PATH NAS1 ROBOT SRCTYPE=DATAMOVER DESTTYPE=LIBRARY DEVICE=mc0");
        else
            run("DEFINE PATH SERVER1 ROBOT SRCTYPE=SERVER DESTTYPE=LIBRARY DEVICE=" + library.changer());
        // Drive 0 is D0 at element 256 and the file server's rst0, drive 1 is D1 at 257 and rst1.
        // The three numbers must fit together, or a tape would be mounted in one drive and used in
        // another.
        for (const int drive : {0, 1}) {
            const std::string number = std::to_string(drive), element = std::to_string(256 + drive);
            run("DEFINE DRIVE ROBOT D" + number + " ELEMENT=" + element);
            run("DEFINE PATH NAS1 D" + number + " SRCTYPE=DATAMOVER DESTTYPE=DRIVE LIBRARY=ROBOT DEVICE=rst" + number);
        }
        // MOUNTRETENTION=0 lets go of a tape as soon as it is idle, so it does not keep a drive
        // from the next mount. The estimated capacity agrees with the size of the tapes.
        run("DEFINE DEVCLASS FILERS DEVTYPE=NAS LIBRARY=ROBOT MOUNTRETENTION=0 ESTCAPACITY=8M");
        run("DEFINE STGPOOL IMAGES FILERS MAXSCRATCH=5 DATAFORMAT=NDMPDUMP");
        server.forget();
        // Tapes have to be labeled and checked in as scratch before the pool can take them, since
        // it has no volumes of its own.
        run("LABEL LIBVOLUME ROBOT SEARCH=YES LABELSOURCE=BARCODE CHECKIN=SCRATCH");
        EXPECT_TRUE(server.says(MMS_AUTO_LABEL_COMPLETED));
    }
};
} // namespace

TEST_P(FilerTapes, TakeImagesAndGiveThemBack)
{
    std::string large;
    // Strings the numbers 0 to 1048575 together, about 6.2 million bytes that do not repeat in a
    // short pattern, so a lost or misplaced block shows. One such image fits on a tape of 8
    // megabytes, but two do not.
    for (int i = 0; i < 1 << 20; i++) large += std::to_string(i);
    filer.write("/vol1", "a/large", large);
    filer.write("/vol1", "small", "text");
    const Files before = filer.content("/vol1");
    History history;
    const auto store = [&history](std::uint64_t id, NdmpStored& stored, std::uint32_t node = 1) {
        BfSession storage;
        TmTxn txn(HERE);
        const BfRc rc = ndmpStoreImage(storage, txn, "NAS1", {.id = id, .node = node, .group = node, .pool = "IMAGES"},
                                       {.path = "/vol1", .history = &history}, stored);
        return rc ? rc : txn.end() == tmOk ? bfOk : bfAborted;
    };
    NdmpStored first, second;
    ASSERT_EQ(store(101, first), bfOk);
    EXPECT_GT(first.bytes, large.size());
    filer.write("/vol1", "small", "other text");
    ASSERT_EQ(store(102, second), bfOk); // begins behind the first one
    // Two tapes show that the second image filled up the first tape before it went on to another.
    // A new tape for each image would also give two, were it not for the restores below, which
    // read the second image across its parts.
    EXPECT_EQ(run("SELECT COUNT(*) FROM VOLUMES WHERE STGPOOL_NAME='IMAGES'").rows[0][0], "2");
    BfSession storage;
    filer.clear("/vol1");
    ASSERT_EQ(ndmpRestoreImage(storage, "NAS1", 101, {.sourcePath = "/vol1", .targetPath = "/vol1"}), bfOk);
    EXPECT_EQ(filer.content("/vol1"), before);
    ASSERT_EQ(ndmpRestoreImage(storage, "NAS1", 102, {.sourcePath = "/vol1", .targetPath = "/vol1"}), bfOk);
    EXPECT_EQ(filer.content("/vol1").at("small"), "other text");

    // The second image begins on one tape and ends on another.
    filer.clear("/vol2");
    ASSERT_EQ(ndmpRestoreImage(storage, "NAS1", 102,
                               {.sourcePath = "/vol1", .targetPath = "/vol2", .names = {history.find("small")}}),
              bfOk);
    EXPECT_EQ(filer.content("/vol2"), (Files{{"small", "other text"}}));

    // Without scratch tapes in the library, COLLOCATE=NODE puts a second file server on the first one's tape.
    run("UPDATE STGPOOL IMAGES COLLOCATE=NODE");
    // Takes the remaining scratch tapes out of reach. The store for node 2 that follows must then
    // use a tape that already holds images of node 1.
    for (const auto& row : run("SELECT VOLUME_NAME FROM LIBVOLUMES WHERE STATUS='Scratch'").rows)
        run("UPDATE LIBVOLUME ROBOT " + row.at(0) + " STATUS=PRIVATE");
    filer.clear("/vol1");
    filer.write("/vol1", "small", "third text");
    ASSERT_EQ(store(103, second, 2), bfOk);
    filer.clear("/vol1");
    ASSERT_EQ(ndmpRestoreImage(storage, "NAS1", 103, {.sourcePath = "/vol1", .targetPath = "/vol1"}), bfOk);
    EXPECT_EQ(filer.content("/vol1"), (Files{{"small", "third text"}}));
}

TEST_P(FilerTapes, AreCopiedByTheFileServer)
{
    // A file server with a single drive that is online cannot copy.
    run("REGISTER NODE ABLE secret TYPE=NAS");
    run("DEFINE DATAMOVER ABLE TYPE=NAS HLADDRESS=127.0.0.1 LLADDRESS=" + std::to_string(filer.port()) +
        " USERID=root PASSWORD=filer DATAFORMAT=NDMPDUMP");
    // With D2 offline ABLE is left with D1, and a copy needs one drive to read and one to write.
    run("DEFINE DRIVE ROBOT D2 ELEMENT=258 ONLINE=NO");
    for (const std::string number : {"1", "2"})
        run("DEFINE PATH ABLE D" + number + " SRCTYPE=DATAMOVER DESTTYPE=DRIVE LIBRARY=ROBOT DEVICE=rst" + number);

    // One that could is down.
    {
        // Lives to the end of this block. Afterwards the server still knows DOWN with two drives,
        // but nothing answers at its port, so the copying has to fall to NAS1.
        const TestFiler down({.drives = {library.drive(0), library.drive(1)}});
        run("REGISTER NODE DOWN secret TYPE=NAS");
        run("DEFINE DATAMOVER DOWN TYPE=NAS HLADDRESS=127.0.0.1 LLADDRESS=" + std::to_string(down.port()) +
            " USERID=root PASSWORD=filer DATAFORMAT=NDMPDUMP");
        for (const std::string number : {"0", "1"})
            run("DEFINE PATH DOWN D" + number + " SRCTYPE=DATAMOVER DESTTYPE=DRIVE LIBRARY=ROBOT DEVICE=rst" + number);
    }

    // The second image begins on one tape, and ends on the one with the third.
    const std::map<std::string, std::size_t> sizes{{"/vol1", 1 << 20}, {"/vol2", 9 << 20}, {"/vol3", 1 << 20}};
    std::map<std::string, Files> before;
    NdmpStored stored;
    BfSession storage;
    const auto store = [&](const NdmpBackup& backup) {
        TmTxn txn(HERE);
        // The last digit of the path gives the id, so "/vol2" is stored as 102. The restore below
        // derives it in the same way.
        const std::uint64_t id = 100u + (backup.path.back() - '0');
        const BfRc rc =
            ndmpStoreImage(storage, txn, "NAS1", {.id = id, .node = 1, .group = 1, .pool = "IMAGES"}, backup, stored);
        return rc ? rc : txn.end() == tmOk ? bfOk : bfAborted;
    };
    // The map goes through the paths in order, which the layout on tape depends on. The 1 MiB of
    // "/vol1" leaves about 7 on the first tape, the 9 of "/vol2" run over to the second, and
    // "/vol3" follows there.
    for (const auto& [path, size] : sizes) {
        filer.write(path, "file", std::string(size, path.back()));
        before[path] = filer.content(path);
        // A cancelled attempt comes first and must leave nothing behind, since the good one uses
        // the same id.
        EXPECT_EQ(store({.path = path, .progress = [](std::uint64_t) { return false; }}), bfCancelled);
        ASSERT_EQ(store({.path = path}), bfOk);
    }
    // Clears and restores every file system, so what is compared comes from storage. The contents
    // are compared inside the macro's argument, as a failed check would otherwise print megabytes.
    const auto expectAll = [&](const std::string& after) {
        for (const auto& [path, files] : before) {
            const std::uint64_t id = 100u + (path.back() - '0');
            filer.clear(path);
            EXPECT_EQ(ndmpRestoreImage(storage, "NAS1", id, {.sourcePath = path, .targetPath = path}), bfOk) << after;
            EXPECT_EQ(filer.content(path) == files, true) << path << " after " << after;
        }
    };
    const auto volumeOf = [this](const std::string& which) {
        return run("SELECT VOLUME_NAME FROM VOLUMES WHERE " + which).rows.at(0).at(0);
    };
    run("DEFINE STGPOOL COPIES FILERS POOLTYPE=COPY MAXSCRATCH=5 DATAFORMAT=NDMPDUMP");
    run("BACKUP STGPOOL IMAGES COPIES MAXPROCESS=2 WAIT=YES");
    // The full volume is the first tape, which holds "/vol1" and the beginning of "/vol2". Moving
    // it therefore splits an image at its change of tapes, the harder case.
    run("MOVE DATA " + volumeOf("STGPOOL_NAME='IMAGES' AND STATUS='FULL'") + " WAIT=YES");
    expectAll("MOVE DATA");

    // Now the copies are read.
    run("UPDATE VOLUME * ACCESS=DESTROYED WHERESTGPOOL=IMAGES");
    expectAll("the loss");
    run("RESTORE STGPOOL IMAGES MAXPROCESS=2 WAIT=YES");
    // With the copies out of reach, the next restores can succeed only from the volumes that
    // RESTORE STGPOOL has rebuilt.
    run("UPDATE VOLUME * ACCESS=UNAVAILABLE WHERESTGPOOL=COPIES");
    expectAll("RESTORE STGPOOL");

    // An audit cannot read images, and must not take them for damaged.
    for (const std::string& which : {volumeOf("STGPOOL_NAME='IMAGES'"), std::string("STGPOOL=IMAGES")})
        EXPECT_TRUE(run("AUDIT VOLUME " + which + " FIX=YES", RC_SYNTAX).says(ADM_STGPOOL_NOT_NATIVE)) << which;
    // The copies are still unavailable, so this would fail if the refused audit with FIX=YES had
    // marked or deleted anything in the primary pool.
    expectAll("AUDIT VOLUME");
}

TEST_P(FilerTapes, ThatAreAwayKeepNoOtherImageFromBeingCopied)
{
    BfSession storage;
    std::map<std::uint64_t, std::string> tapes;
    // Image 101 has the lowest id but is stored second. Whether the copying goes by id or by age,
    // at least one image comes after the missing tape and must still be copied.
    for (const std::uint64_t id : {103, 101, 102}) {
        NdmpStored stored;
        TmTxn txn(HERE);
        filer.write("/vol1", "file", std::to_string(id));
        ASSERT_EQ(ndmpStoreImage(storage, txn, "NAS1", {.id = id, .node = 1, .group = 1, .pool = "IMAGES"},
                                 {.path = "/vol1"}, stored),
                  bfOk);
        ASSERT_EQ(txn.end(), tmOk);
        // Runs after the commit. Tapes used before are already READONLY, so the single one with
        // READWRITE is that of this image; making it READONLY too sends the next image to another
        // tape.
        tapes[id] =
            run("SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME='IMAGES' AND ACCESS='READWRITE'").rows[0][0];
        run("UPDATE VOLUME " + tapes[id] + " ACCESS=READONLY");
    }
    // The character at index 5 is the tape's digit: "VOL003L5" gives "slot3", where the
    // constructor put it.
    library.carry(tapes[101], "slot" + tapes[101].substr(5, 1), "");
    run("DEFINE STGPOOL COPIES FILERS POOLTYPE=COPY MAXSCRATCH=5 DATAFORMAT=NDMPDUMP");
    // One image could not be copied, so the command ends with RC_ERROR, yet the others must have
    // been copied.
    run("BACKUP STGPOOL IMAGES COPIES WAIT=YES", RC_ERROR);
    // Forces the restores to read the copies. Image 101 is left out, as it has none.
    run("UPDATE VOLUME * ACCESS=DESTROYED WHERESTGPOOL=IMAGES");
    for (const std::uint64_t id : {102, 103}) {
        filer.clear("/vol1");
        EXPECT_EQ(ndmpRestoreImage(storage, "NAS1", id, {.sourcePath = "/vol1", .targetPath = "/vol1"}), bfOk);
        EXPECT_EQ(filer.content("/vol1"), (Files{{"file", std::to_string(id)}}));
    }
}

// After a write error the next image goes to another tape. After a read error the copy is read.
TEST_P(FilerTapes, ThatAreBadEndNothing)
{
    filer.write("/vol1", "file", std::string(1 << 20, 'x'));
    const Files before = filer.content("/vol1");
    BfSession storage;
    const auto store = [&](std::uint64_t id) {
        NdmpStored stored;
        TmTxn txn(HERE);
        const BfRc rc = ndmpStoreImage(storage, txn, "NAS1", {.id = id, .node = 1, .group = 1, .pool = "IMAGES"},
                                       {.path = "/vol1"}, stored);
        return rc ? rc : txn.end() == tmOk ? bfOk : bfAborted;
    };
    ASSERT_EQ(store(101), bfOk);
    run("DEFINE STGPOOL COPIES FILERS POOLTYPE=COPY MAXSCRATCH=5 DATAFORMAT=NDMPDUMP");
    // The copy of image 101 must exist before the faults begin, because the read error at the end
    // is made good from it.
    run("BACKUP STGPOOL IMAGES COPIES WAIT=YES");
    filer.breaks = "tape";
    EXPECT_EQ(store(102), bfWriteFailed);
    EXPECT_TRUE(server.says(PVR_MEDIA_FAULT));
    EXPECT_EQ(store(103), bfOk);
    // The write error has turned the tape READONLY, which is why image 103 went elsewhere. Reading
    // from it is still allowed, and the restore below depends on that.
    EXPECT_EQ(run("SELECT ACCESS FROM VOLUMES WHERE STGPOOL_NAME='IMAGES' AND WRITE_ERRORS=1").rows.at(0).at(0),
              "READONLY");
    filer.clear("/vol1");
    filer.breaks = "tape";
    EXPECT_EQ(ndmpRestoreImage(storage, "NAS1", 101, {.sourcePath = "/vol1", .targetPath = "/vol1"}), bfOk);
    EXPECT_EQ(filer.content("/vol1"), before);
    // The read error is counted in the primary pool, which proves that the restore tried the tape
    // there before it turned to the copy.
    EXPECT_EQ(run("SELECT COUNT(*) FROM VOLUMES WHERE STGPOOL_NAME='IMAGES' AND READ_ERRORS=1").rows.at(0).at(0), "1");
}

INSTANTIATE_TEST_SUITE_P(Moved, FilerTapes, testing::Bool(),
                         [](const auto& one) { return one.param ? "ByTheFiler" : "ByThisServer"; });

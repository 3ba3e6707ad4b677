// Exports of nodes.
#include "accounts/accounts.h"
#include "export/xisessions.h"
#include "kernel/bytes.h"
#include "kernel/convert.h"
#include "kernel/pkthread.h"
#include "kernel/secretoptions.h"
#include "messages/export.h"
#include "platform/file.h"
#include "platform/pointcontrol.h"
#include "process/process.h"
#include "support/adminclient.h"
#include "support/server.h"

namespace
{
// Exports nodes and administrators to file volumes, removes or changes them on the server and
// imports them again to see what comes back; the last test instead fills the export tables itself
// and restarts the server. The device class f keeps its volumes in the server's folder, so read()
// and write() reach them as plain files. finish() is for commands that leave a process behind: it
// returns once the server has no process left, and the tests look at the results after that.
class Exports : public testing::Test
{
protected:
    Exports()
    {
        server.addSystemAdmin("ADMIN", "admin");
        server.add(NodeRegistration{.name = "ANN", .password = "annsword"});
        server.add(NodeRegistration{.name = "BOB", .password = "bobsword"});
        connect();
        run("define devclass f devtype=file maxcapacity=2m directory=" + server.folder.path());
    }
    void connect() { admin = std::make_unique<AdminClient>(server.connect(), asAdmin("ADMIN"), "admin"); }
    void run(const std::string& command) { EXPECT_EQ(admin->run(command).rc, RC_OK) << command; }
    void finish(const std::string& command)
    {
        run(command);
        // RC_NOTFOUND means that no process is left at all, so a test must not keep another one
        // running meanwhile. The command's own RC_OK says nothing of how the process ended.
        EXPECT_TRUE(untilTrue([this] { return admin->run("query process").rc == RC_NOTFOUND; }));
    }
    std::string read(const std::string& volume)
    {
        std::string content;
        EXPECT_EQ(fileReadAll(server.folder / volume, content), 0);
        return content;
    }
    void write(const std::string& volume, std::string_view content)
    {
        EXPECT_EQ(fileReplace(server.folder / volume, content), 0);
    }

    TestServer server;
    std::unique_ptr<AdminClient> admin;
};
} // namespace

// An import takes nothing from a damaged volume, not even the nodes before the damage.
TEST_F(Exports, ADamagedVolumeChangesNothing)
{
    finish("export node devclass=f volumenames=good scratch=no");
    finish("backup db devclass=f volumenames=backup scratch=no type=full");
    run("remove node ann");
    run("remove node bob");
    const std::string good = read("good");
    constexpr std::size_t firstBlock = 262144, pieceHeader = 8;
    std::size_t last = 0; // where the trailer begins
    // Each piece has an 8-byte header that begins with its length, so a length of 100 at 262192
    // leads to 262300. The loop ends when no whole header fits any more, and last stays at the
    // last piece.
    for (std::size_t at = firstBlock + 48; at + pieceHeader <= good.size(); at += pieceHeader + le32(&good[at]))
        last = at;
    // A length other than 13 means that the walk above missed the trailer, and the damage below
    // would hit the wrong bytes.
    ASSERT_EQ(le32(&good[last]), 13U);

    const auto changed = [&good](std::size_t at) {
        std::string bad = good;
        // Flipping the lowest bit always changes the byte. In the low byte of the trailer's
        // length, which is the one at last, 13 becomes 12.
        bad[at] = static_cast<char>(bad[at] ^ 1);
        return bad;
    };
    const struct {
        const char* what;
        std::string content;
    } cases[] = {{"a byte of the last record", changed(good.size() - 1)},
                 {"a byte of a length", changed(last)},
                 {"the end is missing", good.substr(0, last)},
                 {"something else", std::string(600'000, 'x')},
                 {"a database backup", read("backup")},
                 {"nothing", ""}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        write("bad", one.content);
        // Messages of the case before would otherwise satisfy the check for the failure.
        server.forget();
        finish("import node devclass=f volumenames=bad");
        EXPECT_TRUE(server.says(XI_OP_BITFILE_FAILURE));
        EXPECT_EQ(nodeDirectory.find("ANN"), nullptr);
    }
    // The undamaged volume comes last: it shows that the refusals were due to the contents, and
    // ANN and BOB, removed above, can only come from it.
    finish("import node devclass=f volumenames=good");
    EXPECT_NE(nodeDirectory.find("ANN"), nullptr);
    EXPECT_NE(nodeDirectory.find("BOB"), nullptr);
}

TEST_F(Exports, OnlyNodesThatHadAnAdministratorGetOne)
{
    run("register admin fay faysword");
    // FAY is an administrator before the node exists, CAT gets one along with its node, and EVE
    // asks for none. After all of them are removed, the import may make an administrator for CAT
    // only.
    for (const char* const node : {"fay faysword", "cat catsword", "eve evesword userid=none"})
        run(std::string("register node ") + node);
    finish("export node devclass=f volumenames=nodes scratch=no");
    for (const char* const node : {"fay", "cat", "eve"}) run(std::string("remove node ") + node);
    for (const char* const admin : {"fay", "cat"}) run(std::string("remove admin ") + admin);
    finish("import node devclass=f volumenames=nodes");
    for (const char* const node : {"FAY", "CAT", "EVE"}) {
        EXPECT_NE(nodeDirectory.find(node), nullptr) << node;
        EXPECT_EQ(adminDirectory.find(node) != nullptr, std::string_view(node) == "CAT") << node;
    }
}

TEST_F(Exports, MountPointsOfNodesComeAlong)
{
    run("update node ann maxnummp=0 keepmp=yes");
    finish("export node ann devclass=f volumenames=nodes scratch=no");
    // The definitions now differ from the exported ones, so the values checked below can only come
    // from the import.
    run("update node ann maxnummp=1 keepmp=no");
    finish("import node devclass=f volumenames=nodes replacedefs=yes");
    const auto ann = nodeDirectory.find("ANN");
    EXPECT_EQ(ann->maxMountPoints, 0);
    EXPECT_TRUE(ann->keepsMountPoint);
}

TEST_F(Exports, PasswordsAreEnciphered)
{
    for (const char* const cipher : {"aes", "des"}) {
        SCOPED_TRACE(cipher);
        const std::string volume = cipher;
        finish("export node ann devclass=f scratch=no encryptionstrength=" + volume + " volumenames=" + volume);
        const std::string content = read(volume);
        std::string ebcdic = "ANNSWORD";
        cvtAsciiToEbcdicAll(ebcdic);
        for (const std::string& clear : {std::string("ANNSWORD"), std::string("annsword"), ebcdic})
            EXPECT_EQ(content.find(clear), std::string::npos);
        // The login below with the first password works only if the import has put it back.
        run("update node ann otherword");
        finish("import node devclass=f replacedefs=yes volumenames=" + volume);
        EXPECT_TRUE(TestClient(server.connect()).enter({.name = "ANN"}, "annsword"));

        const std::string before = secretOptions.exportKey.get();
        secretOptions.exportKey.set("another one");
        server.forget();
        finish("import node devclass=f replacedefs=yes volumenames=" + volume);
        // The key belongs to the whole process, so it is put back at once for the next cipher and
        // for other tests.
        secretOptions.exportKey.set(before);
        EXPECT_TRUE(server.says(XI_SECRET_UNREADABLE));
    }
}

TEST_F(Exports, ACancelledImportLeavesAdministratorsTheirRights)
{
    for (const char* const name : {"zoe", "amy", "mia"}) {
        run(std::string("register admin ") + name + " secretword");
        run(std::string("grant authority ") + name + " classes=node authority=access node=ann");
        run(std::string("grant authority ") + name + " classes=operator");
    }
    finish("export admin zoe,amy,mia devclass=f volumenames=rights scratch=no");
    // The import's own thread runs this when it reaches the point, so its thread context names the
    // process to cancel.
    pointDo("xi.revokes", [] { EXPECT_EQ(procCancelProcess(pkGetThreadContext().process), procOk); });
    finish("import admin devclass=f volumenames=rights replacedefs=yes");
    // The revoke is the proof that the right survived the cancelled import: run() expects it to
    // succeed.
    for (const char* const name : {"zoe", "amy", "mia"})
        run(std::string("revoke authority ") + name + " classes=operator");
}

// The next start marks running exports as suspended, and deletes the rest of an export that was being deleted.
TEST_F(Exports, AHaltSuspendsExportsToServers)
{
    const auto add = [](const char* name, XiState state, XiPhase phase) {
        ExportSession session;
        session.identifier = name;
        session.state = state;
        session.phase = phase;
        session.process = 4;
        TmTxn txn(HERE);
        EXPECT_EQ(exportSessions.insert(txn, session), tbOk);
        EXPECT_EQ(exportFilespaces.insert(txn, {name, "ANN", "/home"}), tbOk);
        // The object stands in both tables, found once by 1 and 2 and once by 77; a deletion has
        // to clear both.
        EXPECT_EQ(exportObjects.insert(txn, {name, 1, 2, 77}), tbOk);
        EXPECT_EQ(exportObjectIds.insert(txn, {name, 77, 1, 2}), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
    };
    const auto countOf = [](const auto& table) {
        TbRc rc;
        int count = 0;
        TmTxn txn(HERE);
        for ([[maybe_unused]] const auto& row : table.scan(txn, rc)) count++;
        return count;
    };
    add("EARLY", XiState::running, XiPhase::definitions);
    add("HALF", XiState::running, XiPhase::files);
    add("OLD", XiState::suspended, XiPhase::files);
    add("OVER", XiState::deleted, XiPhase::files);
    EXPECT_EQ(admin->run("cancel export half").rc, RC_INVALIDUSE);
    admin = nullptr;
    server.halt();
    server.start();
    connect();
    // OVER is deleted some time after the start, hence the wait; its object goes with it, and
    // EARLY, HALF and OLD remain.
    EXPECT_TRUE(untilTrue([&] { return countOf(exportSessions) == 3; }));
    EXPECT_EQ(countOf(exportObjects), 3);
    const AdminReply reply = admin->run("query export state=suspended");
    ASSERT_EQ(reply.rows.size(), 3U);
    EXPECT_EQ(reply.rows[1][0], "HALF");
    EXPECT_EQ(reply.rows[1][3], "");
    EXPECT_TRUE(admin->run("suspend export half").says(XI_EXPORT_NOT_RUNNING));
    run("cancel export *");
    EXPECT_EQ(countOf(exportSessions) + countOf(exportFilespaces) + countOf(exportObjects) + countOf(exportObjectIds),
              0);
}

/*
 * Keeps a server, an administrator's session and a node with a filespace ready for tests of
 * storage. Commands go through the session joe, which has to be closed before the server halts and
 * opened again after it starts. Files are stored for the node directly, under names that count up.
 * Commands that begin a process are followed by a wait for its end before their messages are
 * judged.
 */
#include "support/storagetest.h"

#include "accounts/accounts.h"
#include "process/process.h"
#include "support/objects.h"

StorageTest::StorageTest(const std::string& optionLines) : server("DEVCONFIG devconfig.txt\n" + optionLines)
{
    server.addSystemAdmin("JOE", "joes");
    server.add(NodeRegistration{.name = "ANN", .password = "secret"});
    node = admGetNodeId("ANN").value_or(0);
    filespace = addHome(node);
    joe.emplace(server.connect(), asAdmin("JOE"), "joes");
}

void StorageTest::halt()
{
    joe.reset();
    server.halt();
}

void StorageTest::start()
{
    server.start();
    joe.emplace(server.connect(), asAdmin("JOE"), "joes");
}

void StorageTest::restart()
{
    halt();
    start();
}

AdminReply StorageTest::run(const std::string& command, AdmRc rc)
{
    const AdminReply reply = joe->run(command);
    EXPECT_EQ(reply.rc, rc) << command << "\n" << reply.text;
    return reply;
}

bool StorageTest::endsProcess()
{
    return untilTrue(
        [] {
            ProcInfo process;
            return !procNextInfo(1, process);
        },
        60'000);
}

void StorageTest::reply(const std::string& words)
{
    AdminReply open;
    EXPECT_TRUE(untilTrue([&] { return (open = joe->run("QUERY REQUEST")).rc == RC_OK; }));
    // The number of the newest request lies between the ninth character after the start of the
    // last KVQ and the next colon. Words are appended to it directly, so they must begin with a
    // blank.
    const std::size_t at = open.text.rfind("KVQ") + 9;
    run("REPLY " + open.text.substr(at, open.text.find(':', at) - at) + words);
}

std::string StorageTest::valueOf(const std::string& select)
{
    // The first column of the first row. As run expects RC_OK, a select with another return code
    // fails the test, though an empty string is returned.
    const AdminReply reply = run(select);
    return reply.rows.empty() ? "" : reply.rows.front().front();
}

Rows StorageTest::volumes()
{
    return joe->run("SELECT VOLUME_NAME, STATUS, LAST_USE FROM LIBVOLUMES ORDER BY VOLUME_NAME").rows;
}

void StorageTest::defineDrive(const std::string& ofLibrary, const std::string& name, const std::string& device,
                              const std::string& operands)
{
    run("DEFINE DRIVE " + ofLibrary + " " + name + " " + operands);
    run("DEFINE PATH SERVER1 " + name + " SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=" + ofLibrary + " DEVICE=" + device);
}

void StorageTest::storeFile(std::uint64_t bytes)
{
    // Counts from 1, so files stored in one test get different names.
    const std::string name = std::to_string(++stored);
    storeData({store(BackupObject{node, filespace, ImState::active, ImObject::file, "/", name}, bytes)}, bytes);
}

void StorageTest::addNode(const std::string& name)
{
    server.add(NodeRegistration{.name = name, .password = "secret"});
    const std::uint32_t other = admGetNodeId(name).value_or(0);
    storeData({store(BackupObject{other, addHome(other), ImState::active, ImObject::file, "/", "1"}, 1000)}, 1000);
}

void StorageTest::audit(const std::string& volume)
{
    // Forgets earlier messages, so that the troubles below are those since the audit began.
    server.forget();
    run("AUDIT VOLUME " + volume);
    EXPECT_TRUE(endsProcess());
    EXPECT_EQ(server.troubles(), "");
}

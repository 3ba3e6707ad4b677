/*
 * Runs korb-backup as a function call against a test server and captures what it prints. The
 * constructor gives the server a node, an administrator and a file pool, then moves into a
 * temporary folder and, under root, changes to an ordinary user; the destructor goes back to the
 * first user and folder. `run` makes an argument vector out of words and leaves the output in
 * `said`. `kept` and `pretend` open sessions of their own, so a test can look at or alter what the
 * server holds without the command it is testing.
 */
#include "client/clientfixture.h"

#include <getopt.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <iterator>
#include <set>
#include <sstream>
#include <utility>

#include "platform/clock.h"
#include "platform/file.h"
#include "platform/pointcontrol.h"

ClientTest::ClientTest()
    : user(geteuid()), server("TXNGROUPMAX 16\n"), before(folderCurrent()),
      place("localhost:" + std::to_string(server.port))
{
    // This must equal the password registered for ANN below, as neither `run` nor the sessions
    // opened here are given one.
    setenv("KORB_PASSWORD", "secret", 1);
    server.add(NodeRegistration{.name = "ANN", .password = "secret"});
    server.addSystemAdmin("JOE", "joes");
    // Each command needs what an earlier one made: the pool names the device class, the copy group
    // names the pool, and the activation puts the changed copy group into force.
    for (const char* const command :
         {"DEFINE DEVCLASS FILES DEVTYPE=FILE DIRECTORY=. MAXCAPACITY=100M",
          "DEFINE STGPOOL FILES FILES MAXSCRATCH=99 MAXSIZE=18M",
          "UPDATE COPYGROUP STANDARD STANDARD STANDARD DESTINATION=FILES VEREXISTS=NOLIMIT VERDELETED=NOLIMIT",
          "ACTIVATE POLICYSET STANDARD STANDARD"})
        server.run(command);
    EXPECT_EQ(chdir(home.path().c_str()), 0);
    // The chown has to come first: without it the new user could create nothing in the folder, and
    // afterwards it would lack the right to do it.
    if (user == 0 && chown(".", nobody, nobody) == 0) become(nobody);
}

ClientTest::~ClientTest()
{
    pointsForget();
    // Before the chdir, since the first folder may be closed to the other user. Members are
    // destroyed after this body, so `home` is also removed under the first user.
    become(user);
    EXPECT_EQ(chdir(before.c_str()), 0);
}

void ClientTest::become(unsigned account) const
{
    // The -1 leaves the saved user id as it is. For root it stays 0, which is what lets a later
    // call change back.
    EXPECT_EQ(syscall(SYS_setresuid, account, account, -1), 0); // the C library would change all threads
}

AdminReply ClientTest::administrate(const std::string& command) const
{
    AdminReply reply = AdminClient(server.connect(), asAdmin("JOE"), "joes").run(command);
    EXPECT_EQ(reply.rc, RC_OK) << command << "\n" << reply.text;
    return reply;
}

void ClientTest::sh(const std::string& commands) const
{
    // With -e a list such as "a; b" stops at the first failure; otherwise the exit code of the
    // last command alone would count. The fixed umask gives new folders 755 and new files 644,
    // modes that tests compare with.
    EXPECT_EQ(std::system(("set -e; umask 022; " + commands).c_str()), 0) << commands;
}

void ClientTest::enter()
{
    // The extra level gives each folder a parent of its own: the first is 1/here, so "../new"
    // means 1/new and cannot meet the "../new" of 2/here.
    const std::string folder = home / std::to_string(++folders) + "/here";
    sh("mkdir -p " + folder);
    EXPECT_EQ(chdir(folder.c_str()), 0);
}

int ClientTest::run(const std::string& given, const std::string& date)
{
    std::istringstream all("korb-backup " + place + " ann " + given);
    std::vector<std::string> words{std::istream_iterator<std::string>(all), {}};
    // Added after the splitting, so a date stays one argument even with a space in it.
    if (!date.empty()) words.push_back(date);
    std::vector<char*> pointers;
    // The pointers lead into the strings themselves, so `words` must not grow or change from here
    // on.
    for (std::string& word : words) pointers.push_back(word.data());
    // Google Test can capture a stream only once at a time. A nested run leaves its output to the
    // outer capture, so `said` has the text of both when the outer one ends.
    const bool isFirst = !std::exchange(isHeard, true); // else it runs at a point of another one
    if (isFirst) testing::internal::CaptureStdout(), testing::internal::CaptureStderr();
    // Zero has getopt start afresh, including its inner state; otherwise a second run in this
    // process would go on where the first one stopped.
    optind = 0;
    umask(022); // a restore changes it
    int code = -1;
    // A run ended by `Killed` keeps the code -1, by which tests recognize it.
    try {
        code = runCommand(static_cast<int>(pointers.size()), pointers.data());
    } catch (const Killed&) {
    }
    if (isFirst) {
        isHeard = false;
        said = testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr();
        if (HasFailure()) std::fputs(said.c_str(), stderr);
    }
    return code;
}

std::string ClientTest::kept(const std::string& path) const
{
    // The "/." leaves exactly one slash at the end: "docs" becomes "/home/docs/" if the current
    // folder is /home. The query below takes it without that slash, and the length test then drops
    // the folder itself, so that "/home/docs/new" is listed as "new/".
    const std::string whole = std::filesystem::absolute(path + "/.").lexically_normal();
    std::multiset<std::string> names;
    ClientSession session(place, "ann");
    session.run([&] {
        for (const Folder& folder : keptFolders(session))
            keptVersions(session, folder, whole.substr(0, whole.size() - 1), {}, [&](const Version& version) {
                if (version.path.size() >= whole.size())
                    names.insert(version.path.substr(whole.size()) + (version.isFolder ? "/" : ""));
            });
    });
    std::string all;
    for (const std::string& name : names) all += (all.empty() ? "" : " ") + name;
    return all;
}

std::string ClientTest::now() const
{
    // One second on each side keeps the date apart from its neighbours: after a backup at 10:00:00
    // it is 10:00:01 at the earliest, and what follows has 10:00:02 or later.
    clockPass(1);
    const std::string date = textOf(localDate());
    clockPass(1);
    return date;
}

void ClientTest::pretend(const std::string& folder, Was was) const
{
    ClientSession session(place, "ann");
    session.run([&] {
        for (Folder kept : keptFolders(session)) {
            if (kept.name != home / folder) continue;
            if (was == Was::onADisk) kept.disk = kept.name;
            // Made from the changed copy, so a new `disk` gets into it. The other two cases spoil
            // the finished text instead.
            std::string info = infoOf(kept);
            if (was == Was::onAnotherMachine) info.insert(0, "another");
            if (was == Was::seenByAnOlderClient) info.clear();
            session.ask(VerbBuilder(VB_FSUpd)
                            .set(vb::FSUpd::fsId, kept.number)
                            .set(vb::FSUpd::updateFlags, 4 + 16)
                            .set(vb::FSUpd::fsInfo, std::as_bytes(std::span(info))));
            EXPECT_TRUE(session.commit());
        }
    });
}

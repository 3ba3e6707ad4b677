// The device configuration file follows every change of what it describes.
#include "admin/deviceconfig/devconfig.h"

#include <sys/stat.h>

#include "accounts/accounts.h"
#include "accounts/admin.h"
#include "accounts/settings.h"
#include "command/command.h"
#include "device/pvrclass.h"
#include "kernel/secretoptions.h"
#include "messages/storage.h"
#include "platform/file.h"
#include "support/server.h"

#include <gtest/gtest.h>

namespace
{
// Tests change definitions by command and then read the file that the server writes in its home
// folder. run() expects success and names the command that failed. The last test goes the other
// way: it halts the server and builds the definitions again from nothing but the file.
class DeviceConfig : public testing::Test
{
protected:
    static void run(const std::string& command)
    {
        AdmCmdDesc cmd;
        cmd.administrator = serverConsole;
        cmd.text = command;
        EXPECT_EQ(admCommand(cmd), RC_OK) << command;
    }
    std::string content(const std::string& file = "config") const
    {
        std::string text;
        EXPECT_EQ(fileReadAll(server.folder / ("home/" + file), text), 0);
        return text;
    }
    bool holds(const std::string& part) const { return content().find(part) != std::string::npos; }

    TestServer server{"DEVCONFIG /nowhere/config\nDEVCONFIG config\n"}; // the first one can never be written
};
} // namespace

TEST_F(DeviceConfig, FollowsEveryChange)
{
    run("DEFINE DEVCLASS FILES DEVTYPE=FILE DIRECTORY=/tmp,/usr MAXCAPACITY=3M");
    // The file that cannot be written causes a message, but the command succeeds and the second
    // file is still written.
    EXPECT_TRUE(server.says(SS_DEVCONFIG_FLUSH_ERROR));
    // The file holds the full definition, with values that were not given, and 3M as 3 * 1024 =
    // 3072K.
    EXPECT_TRUE(holds("DEFINE DEVCLASS FILES DEVT=FILE FORMAT=DRIVE MAXCAP=3072K MOUNTL=20 DIR=\"/tmp,/usr\"\n"));
    struct stat status {
    };
    ASSERT_EQ(stat((server.folder / "home/config").c_str(), &status), 0);
    // Only the owner may read it, as it also holds passwords, though not in plain form.
    EXPECT_EQ(status.st_mode & 0777, 0600u);

    run("DEFINE SERVER NORTH SERVERPASSWORD=NORTHS HLADDRESS=north.example LLADDRESS=1500");
    run("SET SERVERPASSWORD OURSECRET");
    EXPECT_TRUE(holds("DEFINE SERVER NORTH ") && holds("HLADDRESS=north.example") && holds("SET SERVERPASSWORD "));
    EXPECT_FALSE(holds("NORTHS") || holds("OURSECRET"));
    run("DELETE SERVER NORTH");
    run("DELETE DEVCLASS FILES");
    EXPECT_FALSE(holds("NORTH") || holds("FILES"));

    run("DEFINE DEVCLASS SAFE DEVTYPE=FILE DIRECTORY=" + server.folder.path());
    ASSERT_EQ(fileReplace(server.folder / "home/config", "SET SERVERNAME OLD\n"),
              0); // as if the file could not be written for a while
    // Changes no definition, but must write the file anew all the same. The backup goes on in the
    // background, so the test waits.
    run("BACKUP DB DEVCLASS=SAFE TYPE=FULL");
    EXPECT_TRUE(untilTrue([this] { return holds("DEFINE DEVCLASS SAFE "); })) << "whoever restores the backup needs it";
}

// Twelve classes are defined by four threads. If one wrote an older state over a newer one, a
// class would be missing at the end.
TEST_F(DeviceConfig, HoldsWhatSeveralChangeAtOnce)
{
    std::vector<std::thread> threads;
    for (const std::string name : {"A", "B", "C", "D"})
        threads.emplace_back([name] {
            for (const char* const number : {"1", "2", "3"}) run("DEFINE DEVCLASS " + name + number + " DEVTYPE=FILE");
        });
    for (std::thread& thread : threads) thread.join();
    for (const std::string name : {"A", "B", "C", "D"})
        for (const char* const number : {"1", "2", "3"}) EXPECT_TRUE(holds("DEVCLASS " + name + number + " ")) << name;
}

TEST_F(DeviceConfig, IsEnoughWithoutTheDatabase)
{
    secretOptions.passwordKeys.set({"one /* key", "other key-"});
    run("SET SERVERNAME OURS-"); // a dash at the end of a line would join the next one to it
    run("SET SERVERPASSWORD OURSECRET");
    run("DEFINE SERVER NORTH SERVERPASSWORD=NORTHS HLADDRESS=north.example LLADDRESS=1500");
    run("DEFINE DEVCLASS GONE DEVTYPE=FILE DIRECTORY=" + server.folder.path());
    const std::string wanted = "A23456789012345678901234567890";
    // Grows by 5 from 4 until it has at least 1370 characters, which is 1374.
    std::string directories = "/tmp"; // as many as fit into a command
    while (directories.size() < 1370) directories += ",/usr";
    run("DEFINE DEVCLASS " + wanted + " DEVT=FILE MOUNTL=4096 MAXCAP=17179869183G DIR=" + directories);
    // A copy, since the definition itself does not outlive the halt below.
    const DevClass before = *pvrFindDevClass(wanted);
    std::string text = content();
    // Makes the definition of GONE one that cannot be carried out.
    text.replace(text.find(server.folder.path()), server.folder.path().size(), "/directory/that/is/gone");
    text.insert(text.find(wanted), "\\\n"); // lines may be divided by hand
    text += "DEFINE PATH NORTH GONE1 SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=GONE DEVICE=\"FILE\" DIRECTORY=\"" +
            directories + directories + "\" ONLINE=YES\n"; // longer than a command can be
    // The quote is never closed. Neither this line nor the overlong one may keep the others from
    // being read.
    text += "DEFINE DEVCLASS OTHER DEVTYPE=FILE DIRECTORY=\"/gone\n";
    ASSERT_EQ(fileReplace(server.folder / "home/config", text), 0);
    server.halt();
    // From here on the file is the only source of definitions.
    admInitAgent();

    // Succeeds in spite of the bad lines, because the class that was asked for is found. Asking
    // for GONE below gives 1.
    EXPECT_EQ(ssReadDevConfig(wanted), 0);
    const DevClassPointer after = pvrFindDevClass(wanted);
    ASSERT_TRUE(after);
    EXPECT_EQ(after->type, before.type);
    EXPECT_EQ(after->capacity, before.capacity);
    EXPECT_EQ(after->mountLimit, before.mountLimit);
    EXPECT_EQ(after->directories, before.directories);
    EXPECT_FALSE(pvrFindDevClass("GONE"));
    EXPECT_EQ(admGetIdentity().serverName, "OURS-");
    ServerDefinition north;
    ASSERT_EQ(admLookupServer("NORTH", north), admOk);
    // The plain password comes back although the file holds it in another form.
    EXPECT_EQ(north.password, "NORTHS");
    admReleaseServer("NORTH");
    EXPECT_EQ(ssReadDevConfig("GONE"), 1);
    // The server is already halted, so what was read from the file is taken down here, before
    // another test starts.
    pvrDropAllDevClasses();
    admHaltSettings();
}

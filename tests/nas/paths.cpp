// Requests of the device layers for paths, with and without a database.
#include "nas/nacatalogue.h"

#include "accounts/settings.h"
#include "admin/deviceconfig/devconfig.h"
#include "command/command.h"
#include "device/mms/mms.h"
#include "support/server.h"

namespace
{
// The server is a member and thus runs before the constructor sends its commands. Each test starts
// with one path, from SOUTH to drive ONE, and asks through `device` what the device layers know of
// it.
class DevicePaths : public testing::Test
{
protected:
    DevicePaths()
    {
        // The order matters: the path names the server as its source and the drive as its target,
        // and the drive needs its library.
        EXPECT_EQ(run("SET SERVERNAME SOUTH"), RC_OK);
        EXPECT_EQ(run("DEFINE LIBRARY SHELF LIBTYPE=MANUAL"), RC_OK);
        EXPECT_EQ(run("DEFINE DRIVE SHELF ONE"), RC_OK);
        EXPECT_EQ(run("DEFINE PATH SOUTH ONE" + key + " DEVICE=/tmp"), RC_OK);
    }
    static AdmRc run(const std::string& command)
    {
        AdmCmdDesc cmd;
        cmd.administrator = "SERVER_CONSOLE";
        cmd.text = command;
        return admCommand(cmd);
    }
    // If the work fails, its code is returned without `end`, so the transaction is rolled back.
    template <typename Work> static int inTxn(Work work)
    {
        TmTxn txn(HERE);
        const int rc = work(static_cast<TmTxnDesc*>(txn));
        return rc ? rc : txn.end();
    }
    // Gives either the device or the number of the error as text, so one comparison covers both.
    // Device names here start with a slash and cannot be mistaken for a number.
    static std::string device()
    {
        std::string name;
        const NaRc rc = naGetPathDeviceName(drive, name);
        return rc ? std::to_string(rc) : name;
    }

    // Starts with a blank because it is appended directly to the name of the drive.
    inline static const std::string key = " SRCTYPE=SERVER DESTTYPE=DRIVE LIBRARY=SHELF";
    inline static const PathTo drive{"SHELF", "ONE"};
    // The option names the file from which the last test gets its definitions when the database is
    // down.
    TestServer server{"DEVCONFIG config\n"};
};
} // namespace

TEST_F(DevicePaths, AreKnownAtOnceWhenTheyChange)
{
    EXPECT_EQ(device(), "/tmp");
    // An update without a device puts the path offline; the next one, with a device, brings it
    // back.
    EXPECT_EQ(naUpdateDevicePath(drive, {}, {}), naOk);
    EXPECT_EQ(device(), std::to_string(naPathOffline));
    EXPECT_EQ(naUpdateDevicePath(drive, {"SOUTH"}, "/usr"), naOk);
    EXPECT_EQ(device(), "/usr");
    EXPECT_EQ(run("DEFINE DRIVE SHELF TWO"), RC_OK);
    EXPECT_EQ(run("DEFINE PATH SOUTH TWO" + key + " DEVICE=/var"), RC_OK);
    EXPECT_EQ(naUpdateDevicePath({"SHELF", "TWO"}, {}, "/usr"), naOk); // the drives have exchanged their devices
    EXPECT_EQ(device(), "/var");
    {
        TmTxn txn(HERE); // rolled back
        EXPECT_TRUE(naPaths.removeAll(txn) == tbOk);
    }
    EXPECT_EQ(device(), "/var");
    // A library without a drive matches no path.
    EXPECT_EQ(naUpdateDevicePath({"SHELF"}, {}, "/var"), naNoPath);
    EXPECT_EQ(run("DELETE PATH SOUTH ONE" + key), RC_OK);
    EXPECT_EQ(device(), std::to_string(naNoPath));
}

TEST_F(DevicePaths, StayAsTheyAreWhileSomebodyUsesThem)
{
    PathPointer path;
    PathUse use, other;
    // The pointer alone does not block anything; `take` does. It is exclusive, so the second use
    // is refused, and so are changes by command until the first is released.
    ASSERT_EQ(naObtainPathAttr(drive, {}, path), naOk);
    EXPECT_EQ(use.take(*path), naOk);
    EXPECT_EQ(other.take(*path), naPathInUse);
    EXPECT_EQ(run("UPDATE PATH SOUTH ONE" + key + " ONLINE=NO"), RC_INUSE);
    EXPECT_EQ(run("DELETE PATH SOUTH ONE" + key), RC_INUSE);
    use.release();
    EXPECT_EQ(other.take(*path), naOk);
    other.release();
    EXPECT_EQ(run("DELETE PATH SOUTH ONE" + key), RC_OK);
}

TEST_F(DevicePaths, OfADataMoverGoWithItsNode)
{
    EXPECT_EQ(run("REGISTER NODE FILER TYPE=NAS"), RC_OK);
    EXPECT_EQ(run("DEFINE DATAMOVER FILER TYPE=NAS HLADDRESS=127.0.0.1 LLADDRESS=1 USERID=root PASSWORD=Secret "
                  "DATAFORMAT=NDMPDUMP"),
              RC_OK);
    NaPath path;
    path.device = "nst0";
    EXPECT_EQ(inTxn([&](TmTxnDesc* txn) {
                  return naDefinePath(txn, "JOE", drive, {"FILER", PathSource::dataMover}, path);
              }),
              naOk);
    // Mover, password and path must all be found under the new name of the node, and the mover no
    // longer under the old one.
    EXPECT_EQ(run("RENAME NODE FILER STORE"), RC_OK);
    MoverPointer mover;
    std::string password, name;
    EXPECT_EQ(naObtainDmAttr("FILER", mover), naNoMover);
    ASSERT_EQ(naObtainDmAttr("STORE", mover), naOk);
    EXPECT_EQ(naReadDmPassword(*mover, password), naOk);
    EXPECT_EQ(password, "Secret");
    EXPECT_EQ(naGetPathDeviceName(drive, name, {"STORE", PathSource::dataMover}), naOk);
    // The mover cannot be deleted on its own here, but removing the node takes the path along.
    EXPECT_EQ(run("DELETE DATAMOVER STORE"), RC_INUSE);
    EXPECT_EQ(run("REMOVE NODE STORE"), RC_OK);
    EXPECT_EQ(naGetPathDeviceName(drive, name, {"STORE", PathSource::dataMover}), naNoPath);
}

TEST_F(DevicePaths, AreKnownWithoutTheDatabase)
{
    server.halt();
    EXPECT_EQ(device(), std::to_string(naNoPath));
    admInitAgent();
    EXPECT_EQ(ssReadDevConfig(), 0);
    EXPECT_EQ(device(), "/tmp");
    // The server was halted before these definitions were loaded, so the test drops them itself
    // and leaves nothing behind for later tests.
    pvrDropAllDevClasses();
    mmsDropAll();
    admHaltSettings();
}

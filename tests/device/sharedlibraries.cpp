// A library that another server has: this one, in the test's process, uses its drives and cartridges, and neither loses
// nor mixes up anything when one of both is away.
#include <csignal>
#include <fstream>

#include "bitfile/bf.h"
#include "device/mms/mmsmounted.h"
#include "device/pvr.h"
#include "kernel/process.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/storage.h"
#include "server/smadmin.h"
#include "support/adminclient.h"
#include "support/program.h"
#include "support/server.h"
#include "support/virtuallibrary.h"

namespace
{
class SharedLibrary : public testing::Test
{
protected:
    SharedLibrary()
    {
        smStartAdminSessions();
        const std::string own = std::to_string(client.port), its = std::to_string(manager.port);
        for (int i = 0; i < 4; i++)
            library.add("slot" + std::to_string(i), "VOL00" + std::to_string(i) + "L5", "megabytes 10");
        manager.prepare("FORMAT 1 log=33 1 db=33");
        manager.start();
        for (const std::string& command : std::vector<std::string>{
                 "register admin joe joes", "grant authority joe classes=system", "set servername manager",
                 "set serverpassword managers",
                 "define server branch serverpassword=branches hladdress=127.0.0.1 lladdress=" + own,
                 "define library robot libtype=scsi shared=yes",
                 "define path manager robot srctype=server desttype=library device=" + library.changer()})
            manager.type(command);
        for (const int number : {0, 1}) {
            const std::string drive = "d" + std::to_string(number), device = library.drive(number);
            manager.type("define drive robot " + drive);
            for (const char* const server : {"manager ", "branch "})
                manager.type("define path " + (server + drive) +
                             " srctype=server desttype=drive library=robot device=" + device);
        }
        manager.type("define devclass tapes devtype=lto library=robot mountwait=1");
        manager.type("label libvolume robot search=yes labelsource=barcode checkin=scratch");
        EXPECT_TRUE(manager.says(MMS_AUTO_LABEL_COMPLETED));
        joe = std::make_unique<AdminClient>(manager.connect(), asAdmin("JOE"), "joes");

        client.addSystemAdmin("ADMIN", "admin");
        admin = std::make_unique<AdminClient>(client.connect(), asAdmin("ADMIN"), "admin");
        run("set servername branch");
        run("set serverpassword branches");
        run("define server manager serverpassword=managers hladdress=127.0.0.1 lladdress=" + its);
    }

    AdminReply run(const std::string& command, int rc = RC_OK)
    {
        AdminReply reply = admin->run(command);
        EXPECT_EQ(reply.rc, rc) << command << "\n" << reply.text;
        return reply;
    }
    void definePool(int volumes = 3)
    {
        run("define library robot libtype=shared primarylibmanager=manager");
        run("define devclass tapes devtype=lto library=robot mountwait=1");
        run("define stgpool tapepool tapes maxscratch=" + std::to_string(volumes));
    }
    static BfRc store(std::uint64_t id, std::uint64_t size)
    {
        BfSession session(BfWork::client);
        tmTxn txn(HERE);
        std::uint64_t left = size;
        const BfSource source = [&](std::span<std::byte> buffer, std::size_t& received) {
            received = std::min<std::uint64_t>(buffer.size(), left);
            std::fill_n(buffer.begin(), received, static_cast<std::byte>(id));
            left -= received;
            return 0;
        };
        std::uint64_t expected = 0;
        BfRc rc = bfCreate(session, txn, {id, size, 0, 1, 1, "TAPEPOOL", false}, source);
        if (!rc) rc = BfEndObject(session, txn, expected);
        return rc || txn.end() == tmOk ? rc : bfInternal;
    }
    static std::uint64_t countSound(std::uint64_t id)
    {
        BfSession session(BfWork::client);
        std::uint64_t sound = 0;
        const BfRc rc = bfRtrv(session, id, {}, {[&](std::span<const std::byte> data) {
                                   for (const std::byte one : data) sound += one == static_cast<std::byte>(id);
                                   return 0;
                               }});
        return rc ? 0 : sound;
    }
    std::string ownersThere()
    {
        std::string all;
        for (const auto& row : joe->run("select volume_name, owner from libvolumes where status='Private'").rows)
            all += row.at(0) + "=" + row.at(1) + " ";
        return all;
    }

    const TestLibrary library{{.slots = 5, .ports = 1, .drives = {"LTO5", "LTO5"}}};
    TestServer client;
    TestProgram manager{"korbserver", client.port + 2};
    std::unique_ptr<AdminClient> joe, admin;
};
} // namespace

TEST_F(SharedLibrary, IsUsedLikeAnOwnOne)
{
    EXPECT_TRUE(run("define library robot libtype=shared", RC_NOTFOUND).says(MMS_LIB_SHARE_PRIMGR_NOT_DEFINED));
    EXPECT_TRUE(
        run("define library other libtype=shared primarylibmanager=manager", RC_NOTFOUND).says(MMS_LIB_NOT_DEFINED));
    definePool();
    EXPECT_EQ(store(1, 3 << 20), bfOk);
    EXPECT_EQ(store(2, 12 << 20), bfOk); // on two volumes
    EXPECT_EQ(countSound(1), 3U << 20);
    EXPECT_EQ(countSound(2), 12U << 20);
    EXPECT_EQ(ownersThere(), "VOL000L5=BRANCH VOL001L5=BRANCH ");

    // What the manager needs a drive for, it fetches from here.
    EXPECT_EQ(joe->run("backup db devclass=tapes type=full wait=yes").rc, RC_OK);
    EXPECT_EQ(countSound(2), 12U << 20);

    // A volume that is not needed any more is scratch again, and others can have it, whatever is on it.
    run("export server filedata=none devclass=tapes");
    EXPECT_TRUE(untilTrue([this] { return ownersThere().find("VOL003L5=BRANCH") != std::string::npos; }));
    EXPECT_TRUE(untilTrue([] {
        procInfo process;
        return !procNextInfo(1, process);
    }));
    run("delete volhistory type=export todate=today totime=now");
    EXPECT_TRUE(untilTrue([this] { return ownersThere().find("VOL003L5") == std::string::npos; }));
    EXPECT_EQ(joe->run("backup db devclass=tapes type=dbsnapshot wait=yes").rc, RC_OK);
    EXPECT_NE(ownersThere().find("VOL003L5=MANAGER"), std::string::npos);
    run("audit library robot");
    EXPECT_TRUE(client.says(MMS_AUDIT_COMPLETED));
    EXPECT_NE(ownersThere().find("VOL000L5=BRANCH"), std::string::npos);
}

TEST_F(SharedLibrary, OutlivesItsManager)
{
    definePool();
    EXPECT_EQ(store(1, 1 << 20), bfOk);
    joe.reset();
    manager.stop();
    EXPECT_NE(store(2, 1 << 20), bfOk);
    EXPECT_TRUE(client.says(SHARE_OPEN_SESS_FAILED));
    manager.start();
    joe = std::make_unique<AdminClient>(manager.connect(), asAdmin("JOE"), "joes");
    EXPECT_EQ(store(3, 1 << 20), bfOk);
    EXPECT_EQ(countSound(1), 1U << 20);
    EXPECT_EQ(countSound(3), 1U << 20);
    EXPECT_EQ(ownersThere(), "VOL000L5=BRANCH ");
}

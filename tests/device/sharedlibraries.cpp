// A library that another server has: this one, in the test's process, uses its drives and cartridges, and neither loses
// nor mixes up anything when one of both is away.
#include "bitfile/bf.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/storage.h"
#include "support/librarymanager.h"
#include "support/storagetest.h"

namespace
{
struct SharedLibrary : StorageTest {
    TestLibraryManager manager{server.port, {"BRANCH"}, 4};

    SharedLibrary()
    {
        run("set servername branch");
        run("set serverpassword branch");
        run("define server manager serverpassword=manager hladdress=127.0.0.1 lladdress=" +
            std::to_string(manager.program.port));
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
        BfRc rc = bfCreate(session, txn, {id, size, 1, 1, "TAPEPOOL", false}, source);
        if (!rc) rc = BfEndObject(session, txn);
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
    EXPECT_EQ(manager.owners(), "VOL000=BRANCH VOL001=BRANCH ");

    // What the manager needs a drive for, it fetches from here.
    EXPECT_EQ(manager.run("backup db devclass=tapes type=full wait=yes").rc, RC_OK);
    EXPECT_EQ(countSound(2), 12U << 20);

    // A volume that is not needed any more is scratch again, and others can have it, whatever is on it.
    run("export server filedata=none devclass=tapes");
    EXPECT_TRUE(untilTrue([this] { return manager.owners().find("VOL003=BRANCH") != std::string::npos; }));
    EXPECT_TRUE(endsProcess());
    run("delete volhistory type=export todate=today totime=now");
    EXPECT_TRUE(untilTrue([this] { return manager.owners().find("VOL003") == std::string::npos; }));
    EXPECT_EQ(manager.run("backup db devclass=tapes type=dbsnapshot wait=yes").rc, RC_OK);
    EXPECT_NE(manager.owners().find("VOL003=MANAGER"), std::string::npos);
    run("audit library robot");
    EXPECT_TRUE(server.says(MMS_AUDIT_COMPLETED));
    EXPECT_NE(manager.owners().find("VOL000=BRANCH"), std::string::npos);
}

TEST_F(SharedLibrary, OutlivesItsManager)
{
    definePool();
    EXPECT_EQ(store(1, 1 << 20), bfOk);
    manager.stop();
    EXPECT_NE(store(2, 1 << 20), bfOk);
    EXPECT_TRUE(server.says(SHARE_OPEN_SESS_FAILED));
    manager.start();
    EXPECT_EQ(store(3, 1 << 20), bfOk);
    EXPECT_EQ(countSound(1), 1U << 20);
    EXPECT_EQ(countSound(3), 1U << 20);
    EXPECT_EQ(manager.owners(), "VOL000=BRANCH ");
}

// Content-addressed storage. The module of the tests stores the data in a folder.
#include <filesystem>
#include <fstream>

#include "buildfolder.h"
#include "device/centera/spicentera.h"
#include "messages/device.h"
#include "messages/nas.h"
#include "messages/session.h"
#include "node/nodesession.h"
#include "policy/policy.h"
#include "support/client.h"
#include "support/storagetest.h"

namespace fs = std::filesystem;

namespace
{
// The module keeps its data in `vault`, one file for each finished clip, so the tests can count,
// damage and miss clips by looking at the folder.
struct Centera : StorageTest {
    const TestFolder vault;

    // Installs the module and starts the server with it. The messages are dropped between halt and
    // start, so a count of SPI_MODULE_LOADED covers this start alone.
    void restart(bool othersMayWrite = false)
    {
        using enum fs::perms;
        const std::string module = server.folder / "home/centera.so";
        halt();
        fs::remove(module); // the old module is still loaded
        fs::copy_file(KORB_BUILD_FOLDER "/centera.so", module);
        fs::permissions(module, othersMayWrite ? all : owner_all | group_read);
        server.forget();
        start();
    }
    std::size_t clips() const
    {
        return static_cast<std::size_t>(std::distance(fs::directory_iterator(vault.path()), fs::directory_iterator()));
    }
    // The new pool takes over the name BACKUPPOOL, so files that went to the old pool now go to
    // the vault without a change of the policy.
    void defineVault()
    {
        run("DEFINE DEVCLASS VAULT DEVTYPE=CENTERA MOUNTLIMIT=4 HLADDRESS=" + vault.path());
        run("RENAME STGPOOL BACKUPPOOL OLDPOOL");
        run("DEFINE STGPOOL BACKUPPOOL VAULT");
    }
};
} // namespace

TEST_F(Centera, KeepsPartsUntilNobodyNeedsThem)
{
    EXPECT_EQ(joe->run("DEFINE DEVCLASS VAULT DEVTYPE=CENTERA").rc, RC_SYNTAX);
    restart(true);
    EXPECT_EQ(server.count(SPI_MODULE_LOADED), 0u); // a module that others may write is not loaded
    restart();
    EXPECT_EQ(server.count(SPI_MODULE_LOADED), 1u);
    defineVault();
    // Pools of this type cannot be part of a migration chain in either direction, be reclaimed, or
    // serve as copy pools.
    for (const char* const one :
         {"UPDATE STGPOOL BACKUPPOOL NEXTSTGPOOL=OLDPOOL", "UPDATE STGPOOL OLDPOOL NEXT=BACKUPPOOL",
          "RECLAIM STGPOOL BACKUPPOOL THRESHOLD=50", "DEFINE STGPOOL COPIES VAULT POOLTYPE=COPY MAXSCRATCH=5"})
        EXPECT_EQ(joe->run(one).rc, RC_SYNTAX) << one;

    storeFile(1000);
    // The two sizes lie on either side of the 10'000 bytes that the loop below uses to choose
    // which clip it damages.
    storeFile(3'000'000);
    EXPECT_EQ(clips(), 2u);
    const std::string volume = run("SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME='BACKUPPOOL'").rows[0][0];
    EXPECT_TRUE(volume.ends_with(".CNT"));
    audit(volume);
    restart();
    // A file of this name makes the module drop the connection. The audit has to connect again,
    // and the volume must stay READWRITE. Since clips() counts every file, the later counts also
    // need this one to be gone.
    std::ofstream(vault / "stale") << "";
    audit(volume); // although the connection is lost
    EXPECT_TRUE(run("SHOW SPIVARS").text.find("devClassId=") != std::string::npos);
    for (const std::string one : {"MOVE DATA ", "RESTORE VOLUME "}) EXPECT_EQ(joe->run(one + volume).rc, RC_SYNTAX);
    EXPECT_EQ(run("SELECT ACCESS FROM VOLUMES WHERE STGPOOL_NAME='BACKUPPOOL'").rows[0][0], "READWRITE");

    for (const auto& entry : fs::directory_iterator(vault.path()))
        if (entry.file_size() < 10'000) std::ofstream(entry.path()) << "something else";
    server.forget();
    // The damaged clip is deleted and the large one survives, hence one clip. Clips disappear some
    // time after the command, so the count is awaited.
    run("AUDIT VOLUME " + volume + " FIX=YES");
    EXPECT_TRUE(endsProcess());
    EXPECT_NE(server.troubles(), "");
    EXPECT_TRUE(untilTrue([this] { return clips() == 1; }));
    run("DELETE VOLUME " + volume + " DISCARDDATA=YES WAIT=YES");
    EXPECT_TRUE(untilTrue([this] { return clips() == 0; }));
}

TEST_F(Centera, TakesNoFilesThatMigrate)
{
    restart();
    defineVault();
    run("UPDATE MGMTCLASS STANDARD STANDARD STANDARD SPACEMGTECHNIQUE=AUTOMATIC MIGREQUIRESBKUP=NO "
        "MIGDESTINATION=BACKUPPOOL");
    run("ACTIVATE POLICYSET STANDARD STANDARD");
    run("REGISTER NODE EVE SECRETWORD");
    const std::vector<std::byte> data(1000);
    TestClient eve(server.connect());
    ASSERT_EQ(eve.signOn({.name = "EVE"}), signOnAccepted);
    ASSERT_EQ(eve.prove("SECRETWORD"), AuthVerdict::accepted);
    // Sending succeeds; the refusal comes with the end of the transaction. A pool of this type is
    // no destination for migrated files, although the management class names it.
    EXPECT_TRUE(eve.send(VB_BeginTxn) &&
                eve.send(VerbBuilder(VB_MigrIns)
                             .set(vb::MigrIns::mgmtClassId, pmDefaultClass)
                             .set(vb::MigrIns::size, data.size())) &&
                eve.sendObject(data));
    EXPECT_EQ(eve.endTxn(), nodeNoDestination);
    EXPECT_TRUE(server.says(SESS_TXN_FAILED_CENTERA));
}

TEST_F(Centera, DeletesNothingBeforeItsTime)
{
    restart();
    const DevClass devClass{.id = 7, .type = DeviceType::centera, .addresses = vault.path()};
    std::vector<std::byte> data(100'000, std::byte{7}), back(40'000);
    std::string name;
    {
        CenteraClip clip;
        ASSERT_EQ(clip.create(devClass, 5), spiOk);
        ASSERT_EQ(clip.write(data), spiOk);
        ASSERT_EQ(clip.write(data), spiOk);
        ASSERT_EQ(clip.finish(name), spiOk);
    }
    // The clip was finished a moment ago and may not be deleted yet. It must survive the attempt,
    // as the reads and the count below show.
    EXPECT_EQ(spiCenteraDeleteClip(devClass, name), spiFailed);
    EXPECT_TRUE(server.says(CENTERA_ERROR));
    CenteraClip clip;
    // The two writes made 200'000 bytes, so 50'000 remain after the offset. The first read takes
    // 40'000; the second finds 10'000 and is too short.
    ASSERT_EQ(clip.open(devClass, name, 150'000), spiOk);
    EXPECT_EQ(clip.read(back), spiOk);
    EXPECT_EQ(back.back(), std::byte{7});
    EXPECT_EQ(clip.read(back), spiTooShort);
    {
        // Destroyed without finish(), so it must not add a file: the count stays at one.
        CenteraClip unfinished; // leaves nothing behind
        ASSERT_EQ(unfinished.create(devClass, 0), spiOk);
        ASSERT_EQ(unfinished.write(data), spiOk);
    }
    EXPECT_EQ(clips(), 1u);

    // This file makes the module pass for an outdated one. The query uses a device class with
    // another id but the same address, and must fail with a message that says why.
    std::ofstream(vault / "old") << "";
    const DevClass other{.id = 8, .type = DeviceType::centera, .addresses = vault.path()};
    std::uint64_t capacity = 0, left = 0;
    EXPECT_EQ(spiCenteraGetUsage(other, capacity, left), spiFailed);
    EXPECT_TRUE(server.says(CENTERA_DOWNLEVEL));
}

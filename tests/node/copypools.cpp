// What clients store goes into copy pools at once, and active versions go into active-data pools.
#include "bitfile/bftables.h"
#include "inventory/imgroups.h"
#include "inventory/imtables.h"
#include "messages/admin.h"
#include "node/nodefixture.h"
#include "storage/sequential/as_private.h"

namespace
{
// Backs up files through client sessions and compares what the primary, copy and active-data pools
// then hold. The constructor links the three pools and makes BACKUPS the destination, so a test
// only changes the setting it is about. Each backUp is one transaction whose outcome arrives with
// endTxn; files() then counts the stored files per pool, and wantedOnActive() adds up the bytes
// still in use in active-data pools. The two differ once a version is replaced but its file is
// still counted.
struct NodeCopyPools : NodeRequests {
    NodeCopyPools()
    {
        command("define devclass files devtype=file maxcapacity=4m");
        command("define stgpool backups files maxscratch=9");
        command("define stgpool copies files pooltype=copy maxscratch=9");
        command("define stgpool active files pooltype=activedata maxscratch=9");
        // With copycontinue=no a backup fails when its copy can't be written, which the tests with
        // a read-only copy pool rely on.
        command("update stgpool backups copystgpools=copies activedatapools=active copycontinue=no");
        for (const char* const type : {"backup", "archive"})
            command("update copygroup standard standard standard type=" + std::string(type) + " destination=backups");
        // The new destination counts for clients only once the policy set is activated.
        command("activate policyset standard standard");
        EXPECT_EQ(enter({.name = "ANN"}).change(newFs("/home")), nodeOk);
    }
    int backUp(const std::vector<std::string>& names, std::size_t bytes = 100'000, std::uint8_t type = 1)
    {
        // A new session for each call works under the policy in force at that moment; pass a
        // session of your own to keep an earlier policy.
        NodeClient ann = enter({.name = "ANN"});
        return backUp(ann, names, bytes, type);
    }
    static int backUp(NodeClient& ann, const std::vector<std::string>& names, std::size_t bytes = 100'000,
                      std::uint8_t type = 1)
    {
        using namespace vb::BackInsNormEnhanced;
        const std::vector<std::byte> data(bytes, std::byte{7});
        EXPECT_TRUE(ann.send(VB_BeginTxn));
        for (const std::string& name : names) {
            VerbBuilder insert(VB_BackInsNormEnhanced);
            insert.set(vb::BackInsNormEnhanced::node, "ANN")
                .set(filespace, "/home")
                .set(objType, type)
                .set(token, std::as_bytes(std::span("token")));
            insert.set(hl, "/dir").set(ll, name).set(mgmtClass, "DEFAULT").set(size, bytes);
            EXPECT_TRUE(ann.send(std::move(insert)) && ann.sendObject(data, VB_Data));
        }
        return ann.endTxn();
    }
    // Gives name and count for each cluster in scan order, which the expected strings rely on. A
    // pool without clusters is not named, so an empty string means that no sequential pool holds
    // anything.
    static std::string files()
    {
        TbRc rc;
        std::string all;
        TmTxn txn(HERE);
        for (const SequentialCluster& row : sequentialClusters.scan(txn, rc))
            all += ssPoolName(txn, row.pool) + " " + std::to_string(row.files) + " ";
        return all;
    }
    static std::uint64_t wantedOnActive()
    {
        TbRc rc;
        std::uint64_t sum = 0;
        TmTxn txn(HERE);
        for (const SequentialVolume& volume : sequentialVolumes.scan(txn, rc))
            if (poolTypeOf(volume.pool) == PoolType::activeData) sum += volume.logicalOccupancy;
        return sum;
    }
};
} // namespace

TEST_F(NodeCopyPools, AreNoDestination)
{
    // No pool has this name yet. The backup is refused now and again after LATER exists, because a
    // copy pool can't be a destination.
    command("update copygroup standard standard standard destination=later");
    command("activate policyset standard standard");
    EXPECT_EQ(backUp({"/a"}), nodeNotWritable);
    command("define stgpool later files pooltype=copy maxscratch=9");
    EXPECT_EQ(backUp({"/a"}), nodeNotWritable);
    EXPECT_EQ(files(), "");
}

TEST_F(NodeCopyPools, HaveWhatPolicyWants)
{
    EXPECT_EQ(backUp({"/old"}), nodeOk);
    EXPECT_EQ(files(), "COPIES 1 BACKUPS 1 ");
    command("update domain standard activedestination=active");
    EXPECT_EQ(backUp({"/a", "/b", "/c"}), nodeOk);
    // /old went in before the domain had an active destination and is not added later, so ACTIVE
    // has 3 files where the others have 4.
    EXPECT_EQ(files(), "ACTIVE 3 COPIES 4 BACKUPS 4 ");
    EXPECT_NEAR(static_cast<double>(wantedOnActive()), 300'000, 3000);
    EXPECT_EQ(backUp({"/a"}), nodeOk);
    EXPECT_NEAR(static_cast<double>(wantedOnActive()), 300'000, 3000);
    EXPECT_EQ(backUp({"/a"}), nodeOk);
    // Two more versions of /a add 2 files to BACKUPS and COPIES but only 1 to ACTIVE. One of its 4
    // files is no longer wanted, as the wanted bytes stay near 3 * 100,000.
    EXPECT_EQ(files(), "ACTIVE 4 COPIES 6 BACKUPS 6 ");
    EXPECT_NEAR(static_cast<double>(wantedOnActive()), 300'000, 3000);

    command("update stgpool copies access=readonly");
    EXPECT_EQ(backUp({"/d"}), nodeNoCopy);
    EXPECT_TRUE(server.says(SESS_TXN_FAILED_COPY_CONT_NO));
    command("update stgpool backups copycontinue=yes");
    EXPECT_EQ(backUp({"/d"}), nodeOk);
    // The refused /d left nothing behind: BACKUPS grows by one, from 6 to 7, and COPIES stays at
    // 6.
    EXPECT_EQ(files(), "ACTIVE 5 COPIES 6 BACKUPS 7 ");

    command("delete filespace ann /home");
    // The deletion runs on in the background, so the result has to be awaited.
    EXPECT_TRUE(untilTrue([] { return files().empty() && wantedOnActive() == 0; }));
}

// What finds no room beside copied files goes to the next pool, though only one volume can be open.
TEST_F(NodeCopyPools, MakeWayForTheNextPool)
{
    command("update devclass files mountlimit=1");
    command("update stgpool backups copystgpools='' activedatapools=''");
    command("define stgpool little disk nextstgpool=backups copystgpools=copies copycontinue=no");
    // One megabyte takes two files of 400,000 bytes, but a third would need 1,200,000. Those two
    // are copied; the other two go on to BACKUPS, which has no copy pool here.
    command("define volume little " + server.folder / "little" + " formatsize=1");
    EXPECT_TRUE(server.says(ADM_VOL_STORAGE_DEFINED));
    command("update copygroup standard standard standard destination=little");
    command("activate policyset standard standard");
    EXPECT_EQ(backUp({"/a", "/b", "/c", "/d"}, 400'000), nodeOk);
    EXPECT_EQ(files(), "COPIES 2 BACKUPS 2 ");
}

TEST_F(NodeCopyPools, KeepTheirClientsWhenTheyAreRenamed)
{
    NodeClient ann = enter({.name = "ANN"}); // keeps the policy of its first transaction
    EXPECT_EQ(backUp(ann, {"/a"}), nodeOk);
    command("rename stgpool backups saves");
    // This session still has the policy from before the rename, yet its file must reach the
    // renamed pool.
    EXPECT_EQ(backUp(ann, {"/b"}), nodeOk);
    EXPECT_EQ(backUp({"/c"}), nodeOk);
    EXPECT_EQ(files(), "COPIES 3 SAVES 3 ");
}

TEST_F(NodeCopyPools, KeepTheBaseOfAnActiveDifference)
{
    enum : std::uint8_t { file = 1, difference = 9, base = 10 };
    command("update domain standard activedestination=active");
    EXPECT_EQ(backUp({"/a"}, 1000, base), nodeOk);
    EXPECT_EQ(backUp({"/a"}, 1000, difference), nodeOk);
    // The base is no longer the newest version, but the active difference can't be restored
    // without it, so both stay.
    EXPECT_EQ(files(), "ACTIVE 2 COPIES 2 BACKUPS 2 ");
    EXPECT_EQ(backUp({"/a"}, 1000, difference), nodeOk);
    // The new difference takes the place of the old one beside the same base: 2 + 1 - 1.
    EXPECT_EQ(files(), "ACTIVE 2 COPIES 3 BACKUPS 3 ");
    EXPECT_EQ(backUp({"/a"}, 1000, file), nodeOk);
    // A whole file needs no base, so base and difference both leave ACTIVE.
    EXPECT_EQ(files(), "ACTIVE 1 COPIES 4 BACKUPS 4 ");
}

TEST_F(NodeCopyPools, KeepWhatAnActiveGroupNeeds)
{
    command("update domain standard activedestination=active");
    for (const char* const name : {"/group", "/a"}) EXPECT_EQ(backUp({name}), nodeOk);
    {
        TbRc rc;
        TmTxn txn(HERE);
        std::map<std::string, BackupObject> stored;
        for (const BackupObject& row : backupObjects.scan(txn, rc)) stored[row.low] = row;
        BackupObject &leader = stored["/group"], &member = stored["/a"];
        leader.groupMap = imPeerLeader;
        member.groupMap = imPeerMember;
        // Only the group column is written; the membership itself follows below, and both must be
        // committed before the next backup looks at them.
        for (const BackupObject* const row : {&leader, &member})
            EXPECT_EQ(backupObjects.update(txn, *row, &BackupObject::groupMap), tbOk);
        EXPECT_EQ(imSetGroupMembers(txn, {member.node, member.fs, member.id}, member.type, leader.id, ImGroup::peer),
                  imOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    EXPECT_EQ(backUp({"/a"}), nodeOk);
    // The old /a is inactive, but the active leader still has it as a member, so ACTIVE goes from
    // 2 to 3.
    EXPECT_EQ(files(), "ACTIVE 3 COPIES 3 BACKUPS 3 ");
    EXPECT_EQ(backUp({"/group"}), nodeOk); // without members
    // The new leader replaces the old one, and with that the old /a is needed by nobody: 3 + 1 -
    // 2.
    EXPECT_EQ(files(), "ACTIVE 2 COPIES 4 BACKUPS 4 ");
}

// Which pools can be destinations, lists of active-data pools, and what archive retention protection forbids.
#include <set>

#include "accounts/accounts.h"
#include "accounts/settings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/device.h"
#include "messages/policy.h"
#include "policy/policy.h"
#include "support/adminclient.h"
#include "support/commit.h"
#include "support/server.h"

// Inserts the two rows of a pool straight into the tables, one led by its name and one by its
// number, without going through an administrative command. The tests choose a kind of pool by its
// number alone: -4 and -20 are refused as destinations of files and -4 as active-data pool too,
// while -1000001 and -1000002 are accepted as active-data pools.
static void define(const std::string& name, std::int32_t id)
{
    TmTxn txn(HERE);
    TbHandle *pools, *names;
    ASSERT_EQ(tbShare(txn, "SS.Pools", pools), 0);
    ASSERT_EQ(tbShare(txn, "SS.Pool.Ids", names), 0);
    // The tables hold the number unsigned, so -4 is stored as 4294967292.
    const auto number = static_cast<std::uint32_t>(id);
    // Name and number are given; the other 31 columns stay value-initialized.
    std::array<TbColValue, 33> row{name, number};
    const std::array<TbColValue, 2> byId{number, name};
    // A failed ASSERT leaves this function but not the test that called it, which then runs on
    // without the pool.
    ASSERT_EQ(tbInsert(*pools, row), 0);
    ASSERT_EQ(tbInsert(*names, byId), 0);
    ASSERT_EQ(txn.end(), 0);
}

class PolicyPools : public testing::Test
{
protected:
    // The administrator has to be registered before the client can sign on as JOE, and the pools
    // are there before a test runs its first command.
    PolicyPools()
    {
        server.addSystemAdmin("JOE", "joes");
        admin.emplace(server.connect(), asAdmin("JOE"), "joes");
        define("COPYPOOL", -4);
        define("NEARBY", -1000001);
        define("FASTER", -1000002);
    }
    AdminReply run(const std::string& command) { return admin->run(command); }

    TestServer server;
    // Optional because the client can be made only after JOE exists. It is declared after the
    // server, so it is destroyed first, while the server is still there.
    std::optional<AdminClient> admin;
};

// A destination is compared with the pools that exist when it is named. A name without a pool is
// accepted, so it can turn out to be a wrong pool later, and activation has to check it again.
TEST_F(PolicyPools, FilesGoToPrimaryPoolsOnly)
{
    EXPECT_EQ(run("validate policyset standard standard").rc, RC_OK);
    EXPECT_TRUE(run("update copygroup standard standard standard dest=copypool").says(PM_DEST_IS_COPYPOOL));
    EXPECT_TRUE(run("update mgmtclass standard standard standard migdest=copypool").says(PM_MIGDEST_IS_COPYPOOL));
    EXPECT_TRUE(run("update mgmtclass standard standard standard migdest=nearby").says(PM_MIGDEST_IS_COPYPOOL));
    // There is no pool SOON yet, so the name is accepted. The next line makes it an active-data
    // pool.
    EXPECT_EQ(run("update mgmtclass standard standard standard migdest=soon").rc, RC_OK);
    define("SOON", -1000003);
    // This command does not check MIGDEST.
    EXPECT_EQ(run("update mgmtclass standard standard standard description=new").rc, RC_OK);
    EXPECT_EQ(run("update copygroup standard standard standard dest=later").rc, RC_OK);
    define("LATER", -20); // makes the copy group invalid
    const AdminReply reply = run("activate policyset standard standard");
    EXPECT_EQ(reply.rc, RC_INVDEST);
    EXPECT_TRUE(reply.says(PM_DEST_COPYPOOL));
    // The refused activation has left the rules in force as they were, so files still go to
    // BACKUPPOOL.
    EXPECT_EQ(pmOpenDomain("STANDARD")->group(pmDefaultClass, CopyType::backup)->pool, "BACKUPPOOL");
    // With the copy group put right, activation still has the migration destination SOON to
    // complain of.
    EXPECT_EQ(run("update copygroup standard standard standard dest=backuppool").rc, RC_OK);
    EXPECT_EQ(run("update mgmtclass standard standard standard spacemgtechnique=selective").rc, RC_OK);
    EXPECT_TRUE(run("activate policyset standard standard").says(PM_MIGDEST_COPYPOOL));
}

// The row is inserted directly because a command would fill in the columns that this test wants
// absent.
TEST_F(PolicyPools, OlderClassesDoNotMigrateFiles)
{
    TmTxn txn(HERE);
    TbHandle* classes;
    ASSERT_EQ(tbShare(txn, managementClasses.name, classes), 0);
    std::array<TbColValue, 15> row{"STANDARD", "STANDARD", "OLD", 16u, "from before"}; // without newer columns
    ASSERT_EQ(tbInsert(*classes, row), 0);
    ASSERT_EQ(txn.end(), 0);
    const AdminReply reply = run("select spacemgtechnique, automignonuse, migrequiresbkup, migdestination from "
                                 "mgmtclasses where class_name='OLD'");
    // These four values are not in the row: they are what reading gives for columns without a
    // value.
    EXPECT_EQ(reply.rows.at(0), (std::vector<std::string>{"NONE", "0", "YES", "SPACEMGPOOL"}));
}

TEST_F(PolicyPools, ADomainListsActiveDataPoolsUntilTheyAreDeleted)
{
    EXPECT_TRUE(run("define domain moon activedest=copypool").says(ADM_DOM_NOT_ADP));
    EXPECT_TRUE(run("define domain moon activedest=nearby,nearby").says(ADM_DOM_ADP_DUPLICATE));
    EXPECT_EQ(run("update domain standard activedest=nearby,faster").rc, RC_OK);
    server.add(NodeRegistration{.name = "ANN"});
    // The list of active-data pools is the last column of the detailed output, hence back().
    const auto shown = [this] { return run("query domain standard f=d").rows.at(0).back(); };
    // The command named NEARBY first, so the order shown is not the order typed.
    EXPECT_EQ(shown(), "FASTER,NEARBY");
    EXPECT_EQ(run("select activestgpools from domains where domain_name='STANDARD'").rows.at(0).at(0), "FASTER,NEARBY");
    EXPECT_TRUE(pmTestActiveDataPool(-1000002));
    const std::vector<std::uint32_t> nodes = pmGetActiveDataNodeList(-1000002);
    // Compared as sets, so the order of the nodes does not matter. MAIL and LAPTOP are not
    // registered by this test; ANN is, after the domain got its list.
    EXPECT_EQ(std::set(nodes.begin(), nodes.end()),
              (std::set{*admGetNodeId("MAIL"), *admGetNodeId("LAPTOP"), *admGetNodeId("ANN")}));

    // Deleting one pool takes it out of the list of the domain and leaves the other one there.
    EXPECT_EQ(commit([](TmTxnDesc* txn) { return pmDeleteActiveDataPool(txn, -1000002); }), admOk);
    EXPECT_EQ(shown(), "NEARBY");
    EXPECT_FALSE(pmTestActiveDataPool(-1000002));
    EXPECT_TRUE(pmTestActiveDataPool(-1000001));
    EXPECT_EQ(run("update domain standard activedest=''").rc, RC_OK);
    EXPECT_EQ(shown(), "");
}

// Protection compares a draft with the rules in force. So an archive copy group with RETINIT=EVENT
// is activated first, and protection is switched on only after that.
TEST_F(PolicyPools, ProtectedArchivesKeepTheirTime)
{
    const auto activate = [this] { return run("activate policyset standard standard"); };
    EXPECT_EQ(run("delete copygroup standard standard standard type=archive").rc, RC_OK);
    EXPECT_EQ(run("define copygroup standard standard standard type=archive dest=archivepool retinit=event").rc, RC_OK);
    EXPECT_EQ(activate().rc, RC_OK);
    set(&ServerSettings::archiveRetentionProtection, true);
    // The message does not keep the draft from changing: the activation that follows finds the 30
    // days in it and refuses them.
    EXPECT_TRUE(run("update copygroup standard standard standard type=archive retver=30").says(PM_RETVER_LOWERED));
    EXPECT_TRUE(activate().says(PM_ACTIVATE_RETVER_LOWERED));
    // 400 days are not fewer than those in force, so this draft can be activated.
    EXPECT_EQ(run("update copygroup standard standard standard type=archive retver=400").rc, RC_OK);
    EXPECT_EQ(activate().rc, RC_OK);

    // The draft may lose its archive copy group; it is the activation that refuses to drop it from
    // the rules in force.
    EXPECT_EQ(run("delete copygroup standard standard standard type=archive").rc, RC_OK);
    EXPECT_TRUE(activate().says(PM_ACTIVATE_ARCH_CG_MISSING_PROT));
    // Without RETINIT=EVENT there is no RETMIN, so it counts as lowered.
    EXPECT_EQ(run("define copygroup standard standard standard type=archive dest=archivepool retver=400").rc, RC_OK);
    EXPECT_TRUE(activate().says(PM_ACTIVATE_RETMIN_LOWERED));
    // The refused activations changed nothing, so the minimum of 365 days from the event-based
    // copy group still holds.
    EXPECT_EQ(pmOpenDomain("STANDARD")->archiveDays(pmDefaultClass)->least, 365);
}

// Under protection a node with archives may not move to another domain, where other retention
// rules could apply. ANN gets an archived object and BOB has none, so the same command is refused
// for one and works for the other.
TEST_F(PolicyPools, ProtectedArchivesKeepTheirDomain)
{
    server.add(NodeRegistration{.name = "ANN"});
    server.add(NodeRegistration{.name = "BOB"});
    EXPECT_EQ(run("copy domain standard short").rc, RC_OK);
    set(&ServerSettings::archiveRetentionProtection, true);
    {
        TmTxn txn(HERE);
        TbHandle* archives;
        (void)tbCreate(txn, "Archive.Objects", {22, 7, 3}); // unless the inventory has created it
        ASSERT_EQ(tbShare(txn, "Archive.Objects", archives), 0);
        const std::uint8_t file = 1;
        // The first column ties the object to ANN. Seven of the 22 columns are given and the rest
        // stay value-initialized.
        std::array<TbColValue, 22> row{*admGetNodeId("ANN"), 1u, file, "/", "a", 1u, std::uint64_t{5}};
        ASSERT_EQ(tbInsert(*archives, row), 0);
        ASSERT_EQ(txn.end(), 0);
    }
    EXPECT_TRUE(run("update node ann domain=short").says(ADM_ARCHRETPROT_CMD_NOT_ALLOWED));
    // Other changes to ANN are still allowed; it is the change of domain that is refused.
    EXPECT_EQ(run("update node ann contact=me").rc, RC_OK);
    EXPECT_EQ(run("update node bob domain=short").rc, RC_OK);
}

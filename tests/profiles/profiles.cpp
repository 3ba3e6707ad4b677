/*
 * Runs two servers, a configuration manager and a server that subscribes to its profiles, and
 * drives both through administrative clients. Objects are defined at the manager and put into a
 * profile; a notification makes the subscriber refresh, and the tests then read its tables and
 * messages. They cover what arrives, what is refused or kept because of local definitions, and
 * what happens when objects, subscriptions or the manager's own database go away. One test needs
 * no subscriber and looks only at a manager.
 */
#include "accounts/admin.h"
#include "command/command.h"
#include "messages/admin.h"
#include "messages/schedule.h"
#include "profiles/cctables.h"
#include "support/adminclient.h"
#include "support/commit.h"
#include "support/program.h"
#include "support/server.h"

namespace
{
class ManagedServer : public testing::Test // in this process; `boss` is its configuration manager
{
protected:
    // The first administrator of the manager is typed at its console, since there is nobody yet to
    // sign on as. After that both servers are introduced to each other, and the profile ALL is
    // filled with one object of most kinds the tests look at.
    ManagedServer()
    {
        boss.prepare("FORMAT 1 log=33 1 db=33");
        boss.start();
        for (const char* command : {"register admin joe joes", "grant authority joe classes=system"})
            boss.type(command);
        EXPECT_TRUE(boss.says(ADM_AUTH_GRANTED));
        joe = std::make_unique<AdminClient>(boss.connect(), asAdmin("JOE"), "joes");
        alpha.addSystemAdmin("ADMIN", "admin");
        admin = std::make_unique<AdminClient>(alpha.connect(), asAdmin("ADMIN"), "admin");
        introduce(*admin, "alpha", "boss", boss.port);
        introduce(*joe, "boss", "alpha", alpha.port);
        there("set configmanager on");
        there("define script hello \"query status\"");
        there("define domain sales");
        there("define policyset sales plan");
        there("define schedule sales nightly starttime=22:00");
        there("define schedule tidy type=administrative cmd=\"expire inventory\" active=yes");
        there("define cloptset laptops");
        there("define clientopt laptops compression yes");
        there("register admin eve everyone");
        there("grant authority eve classes=operator");
        there("define profile all");
        there("define profassociation all scripts=* domains=sales adscheds=tidy cloptsets=laptops admins=eve");
    }
    // Gives a server its own name and password and tells it of the other one. Both passwords are
    // formed from the server name in the same way, so the two calls agree without passing them
    // around.
    static void introduce(AdminClient& client, const std::string& self, const std::string& other, int port)
    {
        give(client, "set servername " + self, RC_OK);
        give(client, "set serverpassword " + self + "secret", RC_OK);
        give(client,
             "define server " + other + " serverpassword=" + other +
                 "secret hladdress=127.0.0.1 lladdress=" + std::to_string(port),
             RC_OK);
    }
    // Runs a command and compares its return code; on a mismatch the command and the reply are
    // printed. The reply is returned, so a caller can look for a message as well.
    static AdminReply give(AdminClient& client, const std::string& command, int rc)
    {
        AdminReply reply = client.run(command);
        EXPECT_EQ(reply.rc, rc) << command << "\n" << reply.text;
        return reply;
    }
    AdminReply here(const std::string& command, int rc = RC_OK) { return give(*admin, command, rc); }
    AdminReply there(const std::string& command, int rc = RC_OK) { return give(*joe, command, rc); }
    // Returns the first value of the first row. at() throws when there is no row, so absence is
    // tested with count(*).
    std::string select(const std::string& what) { return here("select " + what).rows.at(0).at(0); }
    // Defining the subscription starts the first refresh. Its messages are forgotten at the end,
    // so that a later check cannot find them.
    void subscribe()
    {
        here("define subscription all server=boss");
        EXPECT_TRUE(alpha.says(CC_REFRESH_ENDED));
        alpha.forget();
    }

    // Forgets the old messages before it notifies, since the end of an earlier refresh would
    // otherwise pass for the end of this one. A test that expects trouble passes the other closing
    // message.
    void refresh(Message<Text> end = CC_REFRESH_ENDED)
    {
        alpha.forget();
        there("notify subscribers");
        EXPECT_TRUE(alpha.says(end));
    }

    TestServer alpha;
    // The port is derived from that of alpha, so alpha has to be declared first.
    TestProgram boss{"korbserver", alpha.port + 2};
    // Declared last, so the clients are gone before the servers they are connected to.
    std::unique_ptr<AdminClient> joe, admin;
};
} // namespace

TEST_F(ManagedServer, GetsTheObjectsOfItsProfilesAndTheirChanges)
{
    subscribe();
    EXPECT_EQ(select("count(*) from scripts where name='HELLO'"), "1");
    EXPECT_EQ(select("count(*) from policysets where domain_name='SALES' and set_name='PLAN'"), "1");
    EXPECT_EQ(select("count(*) from client_schedules where domain_name='SALES'"), "1");
    EXPECT_EQ(select("active from admin_schedules where schedule_name='TIDY'"), "YES");
    EXPECT_EQ(select("option_value from clientopts where optionset_name='LAPTOPS'"), "yes");
    // In each of these tables exactly one object is marked as belonging to the profile.
    for (const char* const table : {"script_names", "domains", "client_schedules", "cloptsets"})
        EXPECT_EQ(select(std::string("count(*) from ") + table + " where profile='ALL'"), "1") << table;
    const AdminClient eve(alpha.connect(), asAdmin("EVE"), "everyone"); // the password came with the profile
    EXPECT_EQ(there("select is_current from subscriptions where profile_name='ALL'").rows.at(0).at(0), "YES");

    // A managed object cannot be changed here, but a local script next to it can still be defined.
    EXPECT_TRUE(here("update script hello \"query node\"", RC_INUSE).says(CC_UPD_MANAGED_SCRIPT));
    here("boss:update script hello \"query node\"", RC_ERROR); // the command goes to server BOSS, which has no ADMIN
    here("define script own \"query node\"");

    there("update script hello \"query node\"");
    there("define script second \"query node\""); // the profile has all scripts
    // The manager knows that its profile has changed since the subscriber last fetched it.
    EXPECT_EQ(there("select is_current from subscriptions where profile_name='ALL'").rows.at(0).at(0), "NO");
    there("delete profassociation all domains=sales");
    there("alpha:delete script second", RC_ERROR); // ALPHA refuses JOE; the script stays in this profile
    refresh();
    // The table has a row for each line of a script, and the update has added a second line to
    // HELLO.
    EXPECT_EQ(select("count(*) from scripts where name='HELLO'"), "2");
    EXPECT_EQ(select("count(*) from scripts where name='SECOND'"), "1");
    // The domain has left the profile and is deleted here, too.
    EXPECT_EQ(select("count(*) from domains where domain_name='SALES'"), "0");
}

TEST_F(ManagedServer, FollowsWhoIsLockedWhoIsNewAndWhatHasEnded)
{
    // EVE has to be a system administrator on ALPHA for the lock below to matter.
    there("grant authority eve classes=system");
    subscribe();
    // With ADMIN locked here, EVE is the last system administrator who can sign on. The refresh
    // would lock her as well, so that part is refused and she stays unlocked.
    here("lock admin admin");
    there("lock admin eve");
    refresh(CC_REFRESH_FAILED);
    EXPECT_TRUE(alpha.says(CC_ADMIN_LAST_SYSTEM));
    EXPECT_EQ(select("locked from admins where admin_name='EVE'"), "NO");
    // The session of ADMIN was open before the lock and still works, so he can unlock himself.
    here("unlock admin admin");
    // With all administrators in the profile, new ones are included as well. Registering the node
    // ZOE also makes an administrator of that name, which is expected to arrive below.
    there("define profassociation all admins=*");
    there("register node zoe zoessecret");
    there("delete script hello line=1"); // its only one
    refresh();
    EXPECT_EQ(select("locked from admins where admin_name='EVE'"), "YES");
    EXPECT_EQ(select("count(*) from admins where admin_name='ZOE'"), "1");
    EXPECT_EQ(select("count(*) from scripts"), "0");
    there("unlock admin eve");
    refresh();
    EXPECT_EQ(select("locked from admins where admin_name='EVE'"), "NO");
}

TEST_F(ManagedServer, FollowsAManagerWhoseDatabaseWentBack)
{
    // Called once before and once after the restore with different descriptions, so the text tells
    // which of the two definitions the subscriber has.
    const auto define = [this](const std::string& description) {
        there("define domain later description=" + description);
        there("define profile later");
        there("define profassociation later domains=later");
    };
    subscribe();
    there("define devclass safe devtype=file directory=.");
    // What is defined after this backup, the script LOST and the first domain LATER, is missing
    // once the database is restored.
    there("backup db devclass=safe type=full wait=yes");
    there("define script lost \"query node\"");
    define("old");
    here("define subscription later server=boss");
    refresh();
    EXPECT_EQ(select("description from domains where domain_name='LATER'"), "old");

    // The client is connected to the process that stops here, so it is dropped first and made anew
    // after the restart.
    joe.reset();
    boss.stop();
    boss.prepare("RESTORE DB TODATE=TODAY");
    boss.start();
    joe = std::make_unique<AdminClient>(boss.connect(), asAdmin("JOE"), "joes");
    there("define script now \"query node\""); // as many changes as were lost
    define("new");
    // With as many changes as before, the number of changes alone cannot tell the two histories
    // apart. The subscriber still has to drop LOST and take the new objects.
    refresh();
    EXPECT_EQ(select("count(*) from scripts where name='LOST'"), "0");
    EXPECT_EQ(select("count(*) from scripts where name='NOW'"), "1");
    EXPECT_EQ(select("description from domains where domain_name='LATER'"), "new");
}

TEST(ConfigurationManager, HandsOutPasswordsThatTheirOwnersChange)
{
    TestServer server;
    server.addSystemAdmin("ADMIN", "admin");
    AdminClient admin(server.connect(), asAdmin("ADMIN"), "admin");
    for (const char* command : {"set configmanager on", "define profile all",
                                "define profassociation all admins=admin servergroups=*", "define servergroup near"})
        EXPECT_EQ(admin.run(command).rc, RC_OK) << command;
    // Reads the version in a new transaction each time, so it sees what has been committed since
    // the last call.
    const auto version = [] {
        const TmTxn txn(HERE);
        Profile all{.name = "ALL"};
        EXPECT_EQ(profiles.fetch(txn, all), tbOk);
        return all.version;
    };
    const std::uint64_t before = version();
    // Passwords are part of what a profile hands out. A change of password therefore has to give
    // the profile a new version, even though no command touched the profile.
    EXPECT_EQ(commit([](TmTxnDesc* txn) { return admSetAdminPassword(txn, "ADMIN", "ANOTHER"); }), admOk);
    EXPECT_NE(version(), before);
    EXPECT_EQ(admin.run("delete servergroup near", {.confirms = true}).rc,
              RC_CONFIRM); // managed servers lose the group
}

// Local objects with the names of profile objects are made before subscribing. The script is
// replaced, the active schedule and server STORE are kept, and the server group NEAR gives way to
// the server of that name.
TEST_F(ManagedServer, KeepsWhatItNeedsAndTheRestIsManaged)
{
    here("define script hello \"query domain\"");
    here("define schedule tidy type=administrative cmd=\"query node\" active=yes");
    here("define server store serverpassword=storesecret hladdress=127.0.0.1 lladdress=1");
    here("define servergroup near");
    there("define server near serverpassword=nearsecret hladdress=127.0.0.1 lladdress=1");
    there("define server store serverpassword=othersecret hladdress=127.0.0.1 lladdress=1");
    // Leaves the profile ALL as the one that hands out servers.
    there("delete profassociation default_profile servers=* servergroups=*");
    there("define profassociation all servers=near,store");
    here("define subscription all server=boss");
    EXPECT_TRUE(alpha.says(CC_REFRESH_FAILED));
    EXPECT_TRUE(alpha.says(CC_LOCAL_SCRIPT_REPLACED));
    EXPECT_TRUE(alpha.says(CC_LOCAL_ACTIVE_ADMIN_SCHED));
    EXPECT_TRUE(alpha.says(CC_SERVER_REPLACE_NOT_ALLOWED));
    EXPECT_TRUE(alpha.says(CC_SERVER_REPLACED_SRVGROUP));
    EXPECT_EQ(select("count(*) from server_group"), "0");

    // Definitions that have arrived are managed, although the refresh was not complete.
    EXPECT_TRUE(here("update domain sales description=mine", RC_INUSE).says(CC_UPD_MANAGED_DOMAIN));
    EXPECT_TRUE(here("delete schedule sales nightly", RC_INUSE).says(CC_DEL_MANAGED_SCHED));
    there("update domain sales description=theirs");
    refresh(CC_REFRESH_FAILED);
    EXPECT_EQ(select("description from domains where domain_name='SALES'"), "theirs");

    // Profiles do not tell how this server stores its data on another one.
    here("update server near nodename=mine password=minesecret validateprotocol=all");
    EXPECT_TRUE(here("update server near nodename=mine lladdress=2", RC_INUSE).says(CC_UPD_SERVER_MANAGED));
    there("update server near description=theirs");

    // The local schedule is inactive now, so it is replaced.
    here("update schedule tidy type=administrative active=no");
    refresh(); // a definition that may not be replaced is no failure
    EXPECT_EQ(select("count(*) from subscriptions where last_update is null"), "0");
    // The description has come from the manager, and the local settings have survived the
    // replacement.
    EXPECT_EQ(
        select("node_name from servers where vvnode_pwd_set='Yes' and validateprotocol='All' and description='theirs'"),
        "MINE");
    // Now STORE may be replaced, and the change at the manager gives the refresh a new definition
    // to bring.
    here("update server store allowreplace=yes");
    there("update server store description=theirs");
    refresh();
    EXPECT_EQ(select("active from admin_schedules where schedule_name='TIDY'"), "YES");
    // Whether a managed schedule is active is decided here: the new description arrives, and the
    // schedule stays inactive.
    here("update schedule tidy type=administrative active=no");
    there("update schedule tidy type=administrative description=other");
    refresh();
    EXPECT_EQ(select("active from admin_schedules where description='other'"), "NO");

    // A definition that has left the profile is deleted only when nothing here needs it.
    here("define devclass far devtype=server servername=store");
    there("delete profassociation all servers=store");
    // The second round shows that the deletion is tried again at the next refresh. The messages
    // are forgotten in between, so each round counts one.
    for (int i = 0; i < 2; i++) {
        refresh();
        EXPECT_EQ(alpha.count(CC_SERVER_IN_USE), 1u);
    }
    here("delete devclass far");
    refresh();
    EXPECT_TRUE(alpha.says(CC_SERVER_DELETED));
    there("rename script hello other");
    // The profile names EVE herself, which forbids the new name; the scripts are associated by a
    // pattern, so HELLO could be renamed.
    EXPECT_TRUE(there("rename admin eve other", RC_INUSE).says(CC_RENAME_ASSOC_OBJECT));
}

TEST_F(ManagedServer, IsItsOwnAgainWithoutSubscriptions)
{
    subscribe();
    EXPECT_EQ(here("query subscription").rows.size(), 2u); // one is the subscription to the default profile
    // Without DISCARDOBJECTS the objects remain and become local, so the commands below may change
    // them.
    here("delete subscription all");
    here("update script hello \"query node\"");                 // the script stays
    here("update schedule tidy type=administrative active=no"); // an active schedule would not be replaced
    // No server is named: the subscription to the default profile still tells which manager is
    // meant. At the end of this test, with no subscription left, the same command fails.
    here("define subscription all");
    // The command returns before the refresh is done, so this asks until both subscriptions have
    // been updated.
    EXPECT_TRUE(untilTrue([this] {
        return here("select profile_name from subscriptions where last_update is not null").rows.size() == 2;
    }));
    // The refresh has made the schedule active again, and an active one is not discarded. The
    // script is gone all the same, but the subscription remains, so the next refresh brings it
    // back.
    EXPECT_TRUE(here("delete subscription all discardobjects=yes", RC_INUSE).says(CC_ADMIN_SCHED_DISCARD_FAILED));
    EXPECT_EQ(select("count(*) from scripts where name='HELLO'"), "0");
    refresh();
    EXPECT_EQ(select("count(*) from scripts where name='HELLO'"), "1");
    // Makes the schedule inactive, so that the second attempt to discard everything can succeed.
    here("update schedule tidy type=administrative active=no");
    there("lock profile all");
    // Done by hand instead of with refresh(), because two messages are expected: a locked profile
    // is reported, and the refresh still ends normally.
    alpha.forget();
    there("notify subscribers");
    EXPECT_TRUE(alpha.says(CC_REF_PROFILE_IS_LOCKED));
    EXPECT_TRUE(alpha.says(CC_REFRESH_ENDED));
    EXPECT_EQ(select("locked from profiles where profile_name='ALL'"), "YES");
    here("delete subscription all discardobjects=yes");
    EXPECT_EQ(select("count(*) from admin_schedules"), "0");
    here("delete subscription default_profile");
    EXPECT_EQ(select("count(*) from profiles"), "0");
    EXPECT_TRUE(here("define subscription all", RC_NOTFOUND).says(CC_SERVER_NOT_SPECIFIED));
}

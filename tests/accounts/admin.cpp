// Administrators: what their rights cover, and when wrong passwords lock a name.
#include "accounts/admin.h"

#include "accounts/accounts.h"
#include "accounts/accountsfixture.h"
#include "platform/pointcontrol.h"

using Admins = Administration;

static AdmAnswer enroll(const AdminRegistration& admin)
{
    return commit([&](TmTxnDesc* txn) { return admRegisterAdmin(txn, admin); });
}

static std::uint32_t idOf(const std::string& name) { return adminDirectory.find(name)->id; }

template <typename Row> static void grant(const Table<Row>& table, const Row& right)
{
    EXPECT_EQ(commit([&](TmTxnDesc* txn) {
                  EXPECT_EQ(table.insert(txn, right), tbOk);
                  return admOk;
              }),
              admOk);
}

TEST_F(Admins, GuessingDoesNotLockOutTheLastSystemAdministrator)
{
    for (const char* const name : {"ann", "bob", "guest"}) ASSERT_EQ(enroll({.name = name, .password = "x"}), admOk);
    EXPECT_EQ(enroll({.name = "ANN"}), admAdminExists);
    grant(systemAdmins, {idOf("ANN")});
    grant(systemAdmins, {idOf("BOB")});
    set(&ServerSettings::invalidPasswordLimit, 2);
    pointFail("adm.lastAdminPauses", 1); // skips the pause
    for (const std::string name : {"GUEST", "BOB", "ANN", serverConsole})
        for (int i = 0; i < 2; i++) ASSERT_EQ(admUpdateAdminSignOn(name, false), admOk);
    EXPECT_TRUE(pointAwait("adm.lastAdminPauses"));
    pointsForget();
    restart();
    AdminOpen open;
    EXPECT_EQ(admOpenAdmin("GUEST", open), admAdminLocked);
    EXPECT_EQ(admOpenAdmin("BOB", open), admAdminLocked);
    ASSERT_EQ(admOpenAdmin("ANN", open), admOk);
    EXPECT_EQ(open.password, "X");
    ASSERT_EQ(admOpenAdmin(serverConsole, open), admOk);
    EXPECT_EQ(open.password, "");
    EXPECT_EQ(commit([](TmTxnDesc* txn) { return admSetAdminPassword(txn, serverConsole, "x"); }), admBadPassword);
}

// Each counted mistake costs a write to the database. So the count ends at 100, or at the limit if that is higher.
TEST_F(Admins, WrongPasswordsCountAsFarAsSomebodyNeedsIt)
{
    ASSERT_EQ(commit([](TmTxnDesc* txn) { return admRegisterNode(txn, {.name = "NODE"}); }), admOk);
    const auto guess = [](int times) {
        for (int i = 0; i < times; i++) EXPECT_EQ(admUpdateNodeSignOn("NODE", {}, false), admOk);
        return nodeDirectory.find("NODE")->badPasswords;
    };
    EXPECT_EQ(guess(105), 100);
    set(&ServerSettings::invalidPasswordLimit, std::uint16_t{200});
    EXPECT_EQ(guess(10), 110);
    set(&ServerSettings::invalidPasswordLimit, std::uint16_t{50});
    EXPECT_FALSE(admIsLocked(*nodeDirectory.find("NODE")));
    EXPECT_EQ(guess(1), 110);
    EXPECT_TRUE(admIsLocked(*nodeDirectory.find("NODE")));
}

TEST_F(Admins, EachClassCoversWhatItIsFor)
{
    ASSERT_EQ(commit([](TmTxnDesc* txn) {
                  const AdmAnswer answer = admRegisterNode(txn, {.name = "NODE"});
                  return answer ? answer : admRegisterAdmin(txn, {.name = "OWNER", .ownedNode = "NODE"});
              }),
              admOk);
    for (const char* const name : {"ALLPOLICY", "POLICY", "STORAGE", "OPERATOR", "ANALYST", "ACCESS", "NOBODY"})
        ASSERT_EQ(enroll({.name = name}), admOk);
    const std::uint32_t node = *admGetNodeId("NODE");
    grant(policyAdmins, {idOf("ALLPOLICY")});
    grant(policyAdmins, {idOf("POLICY"), "STANDARD"});
    grant(storageAdmins, {idOf("STORAGE"), "DISK"});
    grant(operatorAdmins, {idOf("OPERATOR")});
    grant(analystAdmins, {idOf("ANALYST")});
    grant(clientAdmins, {idOf("ACCESS"), node});
    restart();

    const struct {
        const char *name, *rights;
        int nodeAuthority;
    } cases[] = {
        {serverConsole, "yyyyyyyyyyy", authSystem | authPolicy},
        {"$$CONFIG_MANAGER$$", "yyyyyyyyyyy", 12},
        {"ALLPOLICY", "-yyyy-----y", authPolicy},
        {"POLICY", "--y-y-----y", authPolicy},
        {"STORAGE", "------yy---", 0},
        {"OPERATOR", "--------y--", 0},
        {"ANALYST", "---------y-", 0},
        {"OWNER", "----------y", authOwner},
        {"ACCESS", "-----------", authAccess},
        {"NOBODY", "-----------", 0},
    };
    for (const auto& row : cases) {
        const std::string name = row.name;
        std::string rights;
        for (const AdmAnswer answer :
             {admAuthSystem(name), admAuthPolicy(name), admAuthPolicy(name, "STANDARD"), admAuthPolicy(name, "OTHER"),
              admAuthAnyPolicy(name), admAuthStorage(name), admAuthStorage(name, "DISK"), admAuthAnyStorage(name),
              admAuthOperator(name), admAuthAnalyst(name), admAuthOwner(name, "NODE")}) {
            rights += answer == admOk ? 'y' : '-';
            EXPECT_TRUE(answer == admOk || answer == admNotAuthorized) << name << answer;
        }
        EXPECT_EQ(rights, row.rights) << name;
        std::uint16_t authority = 99;
        EXPECT_EQ(admGetNodeAuthority(name, node, authority), admOk);
        EXPECT_EQ(authority, row.nodeAuthority) << name;
    }
    EXPECT_EQ(admAuthSystem("UNKNOWN"), admNoAdmin);
}

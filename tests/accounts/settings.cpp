// The server's settings, the rules for passwords, and definitions of other servers.
#include "accounts/settings.h"

#include "accounts/accounts.h"
#include "accounts/accountsfixture.h"
#include "accounts/server.h"

using Settings = Administration;

// The lambda makes two changes in one transaction. It runs first in a transaction that is dropped
// and then in one that commits, so the same work shows both outcomes.
TEST_F(Settings, ChangesAreSeenWhenTheyCommitAndStay)
{
    EXPECT_TRUE(admIsAuthenticationOn());
    EXPECT_EQ(admGetServerName(), "SERVER1");
    EXPECT_FALSE(admHasServerPassword());
    const auto change = [](TmTxnDesc* txn) {
        ServerSettings settings;
        EXPECT_EQ(admGetSettingsForChange(txn, settings), admOk);
        settings.serverPassword = "TOWER";
        settings.url = "https://korb.example";
        EXPECT_EQ(admChangeSettings(txn, settings), admOk);
        ServerSettings again; // the second change in a transaction is based on the first
        EXPECT_EQ(admGetSettingsForChange(txn, again), admOk);
        again.serverName = "BERLIN";
        again.summaryRetentionDays = 7;
        return admChangeSettings(txn, again);
    };
    {
        // This transaction goes out of scope without end(), so its change is undone and the name
        // after the block is still SERVER1.
        TmTxn txn(HERE);
        ASSERT_EQ(change(txn), admOk);
        EXPECT_EQ(admGetServerName(), "SERVER1");
    }
    EXPECT_EQ(admGetServerName(), "SERVER1");
    ASSERT_EQ(commit(change), admOk);
    const std::string key = admGetDefaultServerKey();
    EXPECT_EQ(key.size(), 14u);
    // The first pass reads the settings of the running server, the second what a restart has
    // brought back. The key is compared in both, so a restart must not make a new one.
    for (int i = 0; i < 2; i++) {
        const ServerSettings settings = admGetSettings();
        EXPECT_EQ(settings.serverName, "BERLIN");
        EXPECT_EQ(settings.serverPassword, "TOWER");
        EXPECT_EQ(settings.url, "https://korb.example");
        EXPECT_EQ(settings.summaryRetentionDays, 7);
        EXPECT_EQ(settings.passwordDays, 90);
        EXPECT_FALSE(settings.installDate.isNone());
        EXPECT_EQ(admGetDefaultServerKey(), key);
        restart();
    }
}

TEST_F(Settings, ACommandSeesItsOwnChangesUntilItsTransactionEnds)
{
    TmTxn txn(HERE);
    // While this object is in place, getters that take no transaction, such as admGetServerName,
    // answer from the view of txn. The test above has none and therefore reads SERVER1 before the
    // commit.
    const AdmSight sight(&txn);
    ServerSettings settings;
    ASSERT_EQ(admGetSettingsForChange(txn, settings), admOk);
    settings.serverName = "BERLIN";
    ASSERT_EQ(admChangeSettings(txn, settings), admOk);
    ASSERT_EQ(admRefreshOwnView(txn), admOk);
    EXPECT_EQ(admGetServerName(), "BERLIN");
    ASSERT_EQ(txn.end(), tmOk);
    EXPECT_EQ(AdmSight::txn(), nullptr); // it has gone, and its view with it
    EXPECT_EQ(admGetServerName(), "BERLIN");
}

TEST_F(Settings, PasswordsFollowTheRulesAndAreReadWithTheirSeedAlone)
{
    set(&ServerSettings::minPasswordLength, 4);
    // An empty answer means that the password is good. With a minimum of 4, "Abc1" is just long
    // enough and 64 characters are the upper limit. The bad ones are empty, one too short, split
    // by a blank and one too long.
    for (const std::string& good : {std::string("Abc1"), std::string(64, 'A'), std::string("_.-+&")})
        EXPECT_EQ(admCheckPassword(good), "");
    for (const std::string& bad : {std::string(), std::string("abc"), std::string("ab cd"), std::string(65, 'A')})
        EXPECT_NE(admCheckPassword(bad), "") << bad;

    for (const std::string& password : {std::string("A"), std::string(16, 'A'), std::string(64, 'A')}) {
        StoredPassword stored;
        std::string read;
        ASSERT_EQ(admEncryptPassword(password, 70'000, stored), admOk);
        EXPECT_EQ(stored.bytes.find(password), std::string::npos);
        ASSERT_EQ(admDecryptPassword(stored, 70'000, read), admOk);
        EXPECT_EQ(read, password);
        // A wrong seed may be reported or may yield other text. `read` still holds the right
        // password from the call before, so a call that reports success must have overwritten it.
        EXPECT_TRUE(admDecryptPassword(stored, 70'001, read) || read != password);
    }
    std::string none = "old";
    EXPECT_EQ(admDecryptPassword({}, 1, none), admOk);
    EXPECT_EQ(none, "");
    // The sum takes every second character, counting back from the last but one: "ABC" gives 'B',
    // and "ABCD" gives 'C' + 'A' = 67 + 65 = 132.
    for (const auto& [name, sum] : {std::pair("", 0), {"A", 0}, {"AB", 'A'}, {"ABC", 'B'}, {"ABCD", 'A' + 'C'}})
        EXPECT_EQ(admNameSum(name), static_cast<std::uint32_t>(sum)) << name;
}

TEST_F(Settings, ADefinedServerKeepsItsPasswordsAndKeys)
{
    ServerDefinition found;
    EXPECT_EQ(admLookupServer("PARIS", found), admNoServer);
    ServerDefinition paris{.name = "PARIS",
                           .highAddress = "paris.example",
                           .lowAddress = "1500",
                           .password = "SEINE",
                           .nodeName = "BERLIN",
                           .nodePassword = "SPREE",
                           .nodeKeyReset = true};
    // The lambda refers to `paris` itself, so running it again at the end stores the definition
    // with isLocked set.
    const auto define = [&](TmTxnDesc* txn) { return admDefineServer(txn, paris); };
    ASSERT_EQ(commit(define), admOk);
    // The last argument selects the key: false sets what is read back as `key`, true what is read
    // back as `nodeKey`.
    ASSERT_EQ(commit([](TmTxnDesc* txn) { return admSetServerKey(txn, "PARIS", "KEY", false); }), admOk);
    ASSERT_EQ(commit([](TmTxnDesc* txn) { return admSetServerKey(txn, "PARIS", "NODEKEY", true); }), admOk);
    ASSERT_EQ(admSetNodePasswordAt("PARIS", "new"), admOk);
    // The blank makes this password bad. The refused call leaves the one set before, which is read
    // back below in capitals as NEW.
    EXPECT_EQ(admSetNodePasswordAt("PARIS", "not good"), admBadPassword);
    EXPECT_EQ(commit([](TmTxnDesc* txn) { return admSetServerKey(txn, "ROME", "KEY", false); }), admNoServer);
    ASSERT_EQ(admRecordServerSignOn("PARIS", {6, 1, 2, 3}, {}, true), admOk);
    ASSERT_EQ(admRecordServerSignOn("PARIS", {}, {}, false), admOk);
    admRecordServerStats("PARIS", {.bytesSent = 5'000'000'000});
    restart();
    ASSERT_EQ(admLookupServer("PARIS", found), admOk);
    // A successful lookup is paired with a release. `found` is the caller's own object and stays
    // readable afterwards.
    admReleaseServer("PARIS");
    EXPECT_EQ(found.password, "SEINE");
    EXPECT_EQ(found.nodePassword, "NEW");
    EXPECT_EQ(found.key, "KEY");
    EXPECT_EQ(found.nodeKey, "NODEKEY");
    EXPECT_FALSE(found.nodeKeyReset);

    paris.isLocked = true;
    ASSERT_EQ(commit(define), admOk);
    EXPECT_EQ(admLookupServer("PARIS", found), admNodeLocked);
}

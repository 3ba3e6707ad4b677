// Event rules against a plain model.
#include "accounts/eventrules.h"

#include <random>

#include "accounts/accountsfixture.h"
#include "kernel/pattern.h"
#include "messages/output.h"

class EventRules : public Administration
{
protected:
    EventRules() { EXPECT_EQ(admElStartRules(), 0); }
    ~EventRules() override
    {
        for (const EventSource source : {EventSource::own, EventSource::node}) remove(source);
        outElInit();
    }
    void remove(EventSource source) // other tests expect no rules
    {
        EXPECT_EQ(commit([&](TmTxnDesc* txn) {
                      for (const EventRule& rule : admElRules(source))
                          EXPECT_EQ(
                              (source == EventSource::node ? clientEventRules : serverEventRules).remove(txn, rule),
                              tbOk);
                      return admOk;
                  }),
                  admOk);
    }
    void add(EventSource source, const EventRule& rule)
    {
        EXPECT_EQ(commit([&](TmTxnDesc* txn) { return admElAddRule(txn, source, rule); }), admOk);
    }
};

static bool gets(int receiver, int number) { return outGetEventReceivers(number) >> receiver & 1; }

TEST_F(EventRules, SayWhatAllOfThemSaidOneAfterTheOther)
{
    const std::vector<std::string> nodes{"ANN", "ABE", "BOB"}, partners{"ANN", "A*", "A??", "*", "BOB"},
        receivers{"FILE", "ACTLOG", "NTEVENTLOG"},
        events{"ALL", "INFO", "ERROR", "SEVERE", "KVJ4991", "KVJ4994", "KVJ4007", "KYT3000"};
    std::map<std::pair<std::string, std::string>, ClientEventVector> model;
    for (const std::string& node : nodes)
        for (const std::string& receiver : receivers)
            model[{node, receiver}] = admElEventsFor(*outElLookupReceiver(receiver), EventSource::node, node).client;

    const unsigned seed = std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    const auto any = [&random](const std::vector<std::string>& words) { return words[random() % words.size()]; };
    for (int round = 0; round < 200; round++) {
        const EventRule rule{{}, 0, any(receivers), any(events), random() % 2 ? 255u : 0u, any(partners)};
        add(EventSource::node, rule);
        EventSet set;
        ASSERT_TRUE(admElParseEvent(rule.event, set));
        for (auto& [key, expected] : model)
            if (key.second == rule.receiver && matchPattern(key.first, encodePattern(rule.partner)))
                expected = rule.operation ? expected | set.client : expected & ~set.client;
        if (round == 100) {
            restart();
            ASSERT_EQ(admElStartRules(), 0);
        }
        for (const auto& [key, expected] : model)
            ASSERT_EQ(admElEventsFor(*outElLookupReceiver(key.second), EventSource::node, key.first).client, expected)
                << "round " << round << ", " << key.first << ", " << key.second;
    }
    EXPECT_LT(admElRules(EventSource::node).size(), 90u) << "what is covered goes";
}

TEST_F(EventRules, RouteTheServersOwnMessages)
{
    const int error = DIAG_TB_OPEN.number;
    outElSetActive(receiverFile, true);
    add(EventSource::server, {{}, 0, "FILE", "ALL", 255, "*"});
    EXPECT_FALSE(gets(receiverFile, error)) << "that rule is for other servers";
    EXPECT_TRUE(admElReceiversOf(EventSource::server, "OTHER", "KVQ0101") >> receiverFile & 1);
    add(EventSource::server, {{}, 0, "FILE", "ERROR", 255, admElOwnEvents});
    add(EventSource::server, {{}, 0, "CONSOLE", "KVQ0101", 0, admElOwnEvents});
    for (const bool isNew : {true, false}) {
        EXPECT_TRUE(gets(receiverFile, error));
        EXPECT_FALSE(gets(receiverConsole, error));
        EXPECT_TRUE(gets(receiverConsole, error + 1));
        if (!isNew) break;
        outElInit();
        restart();
        ASSERT_EQ(admElStartRules(), 0);
    }
    outElSetActive(receiverFile, false);
}

TEST_F(EventRules, TellClientsWhatToReport)
{
    add(EventSource::node, {{}, 0, "ACTLOG", "ALL", 0, "ANN"});
    add(EventSource::node, {{}, 0, "EVENTSERVER", "ALL", 0, "ANN"});
    add(EventSource::node, {{}, 0, "NTEVENTLOG", "ALL", 0, "ANN"});
    add(EventSource::node, {{}, 0, "FILE", "KVJ4001", 255, "ANN"});
    const std::vector<std::byte> ofAnn = outElClientVector("ANN"), ofBob = outElClientVector("BOB");
    ASSERT_EQ(ofAnn.size(), 125u);
    EXPECT_EQ(ofAnn[0], std::byte{0x40});
    EXPECT_EQ(ofAnn[123], std::byte{0x01}) << "events of applications always count";
    EXPECT_EQ(ofAnn[124], std::byte{0xE0});
    EXPECT_EQ(ofBob, std::vector<std::byte>(125, std::byte{0xFF}));
}

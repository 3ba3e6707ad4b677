// A place for the tables and transactions of a test: the engine in this process, or the server of a storage agent.
// Tests run with each kind of place:
//
//     class Rows : public StoreTest { ... };
//     INSTANTIATE_TEST_SUITE_P(Everywhere, Rows, allStores, storeName);
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "db/table.h"
#include "db/tbtree.h"
#include "support/agent.h"
#include "support/engine.h"

enum class Store { local, agent, agentAtOnce }; // agentAtOnce: sends each change at once, and awaits its answer

inline std::string storeName(const testing::TestParamInfo<Store>& info)
{
    static constexpr const char* names[] = {"Local", "Agent", "AgentAtOnce"};
    return names[static_cast<int>(info.param)];
}
inline const auto allStores = testing::Values(Store::local, Store::agent, Store::agentAtOnce);
inline const auto answeringStores = testing::Values(Store::local, Store::agentAtOnce);

class StoreTest : public testing::TestWithParam<Store>
{
protected:
    StoreTest()
    {
        if (GetParam() == Store::local)
            engine = std::make_unique<TestEngine>();
        else
            agent = std::make_unique<TestAgent>(GetParam() == Store::agent);
    }

    void create(const TableBase& table) const // an agent's server already has it
    {
        if (agent) return;
        TmTxn txn(HERE);
        ASSERT_EQ(tbCreate(txn, table.name, table.counts), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    void restart() const
    {
        if (agent) agent->haltServer();
        if (agent) return agent->startServer();
        engine->halt();
        engine->start();
    }
    void expectSound() const // no table is damaged, and no transaction is open
    {
        EXPECT_EQ(tmGetOldestTsn(), Tsn{});
        if (agent)
            EXPECT_TRUE(agent->examineServer().starts_with("0 0 "));
        else
            EXPECT_EQ(dbVerify(nullptr), 0);
    }

    std::unique_ptr<TestEngine> engine;
    std::unique_ptr<TestAgent> agent;
};

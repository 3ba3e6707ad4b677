/*
 * Checks the local socket base.cluster that smCheckClusterStart opens, and what it answers to
 * short text requests. The fixture writes a registry whose instance path is the engine's folder,
 * and looks for the socket there. For a request, ask makes a new connection, so nothing carries
 * over between requests. The socket must be started before it answers, and smCommHalt removes its
 * file again.
 */
#include "session/methods/cluster.h"

#include "db/tm.h"
#include "kernel/paths.h"
#include "platform/file.h"
#include "platform/socket.h"
#include "session/methods/comminit.h"
#include "support/engine.h"

class Cluster : public testing::Test
{
protected:
    Cluster()
    {
        EXPECT_EQ(fileReplace(engine.folder / "registry", "[Server/x]\nPath=" + engine.folder.path()), 0);
        EXPECT_EQ(psOpenRegistry(engine.folder / "registry"), 0);
        psSetInstance(InstanceKind::server, "x");
    }
    ~Cluster() override { smCommHalt(); }

    std::string ask(std::string_view request) const
    {
        Socket agent;
        char answer[16];
        std::size_t size = 0;
        if (socketConnectLocal(engine.folder / "base.cluster", 1000, agent)) return "nobody there";
        EXPECT_EQ(agent.send(std::as_bytes(std::span(request))), 0);
        EXPECT_EQ(agent.receive(std::as_writable_bytes(std::span(answer)), {}, size), 0);
        return {answer, size};
    }
    const TestEngine engine;
};

TEST_F(Cluster, getsItsAnswers)
{
    EXPECT_EQ(smCheckClusterStart("", true), 0);
    EXPECT_EQ(smCheckClusterStart("base", false), 0);
    EXPECT_EQ(ask("123\n"), "nobody there");
    ASSERT_EQ(smCheckClusterStart("base", true), 0);
    // The newline may be missing, as 119 shows, and both 124 and x get 111.
    const std::pair<const char*, const char*> answers[] = {
        {"115\n", "117\n"}, {"119", "121\n"}, {"123\n", "125\n"}, {"124\n", "111\n"}, {"x", "111\n"}};
    for (const auto& [request, answer] : answers) EXPECT_EQ(ask(request), answer) << request;
    // Held until the end of the test, so the requests below are answered while a transaction is
    // open.
    const TmTxn lasting(HERE); // stays the oldest transaction
    for (int i = 0; i < 3; i++) EXPECT_EQ(ask("123\n"), "125\n");
    EXPECT_NE(smCheckClusterStart("base", true), 0); // the name is in use
    smCommHalt();
    EXPECT_FALSE(fileExists(engine.folder / "base.cluster"));
}

// Administrators' commands per second, compared with pings on the same sessions. The difference is the cost of the
// commands themselves.
#include <cstdio>
#include <thread>

#include "bench.h"
#include "buildfolder.h"
#include "output/repository.h"
#include "support/adminclient.h"
#include "support/server.h"

using Clients = std::vector<std::unique_ptr<AdminClient>>;

static constexpr int total = 20'000; // commands of all sessions together

// Each session gets a thread of its own and sends its share one after another, so commands of
// different sessions run side by side. With 50 sessions, each thread makes 400 exchanges; with one
// session, it makes all 20,000.
static double perSecond(const Clients& clients, const std::function<bool(AdminClient&)>& exchange)
{
    constexpr int runs = 5;
    // This division drops a remainder, while the rate counts the full total, so use session counts
    // that divide 20,000.
    const std::size_t each = total / clients.size();
    return total / medianSeconds(runs, [&] {
               std::vector<std::thread> threads;
               for (const auto& client : clients)
                   threads.emplace_back([&client, &exchange, each] {
                       // A wrong answer ends the whole program, so a rate is printed only when all
                       // its exchanges went as expected.
                       for (std::size_t i = 0; i < each; i++)
                           if (!exchange(*client)) std::abort();
                   });
               for (std::thread& thread : threads) thread.join();
           });
}

static void measure(TestServer& server, std::size_t sessions)
{
    Clients clients;
    for (std::size_t i = 0; i < sessions; i++)
        clients.push_back(std::make_unique<AdminClient>(server.connect(), asAdmin("JOE"), "joes"));
    // The pings run before the commands, and this one rate is the base for both ratios below.
    const double exchanges = perSecond(clients, [](AdminClient& client) { return client.isServed(); });
    struct {
        const char* command;
        int rc;
    } const commands[] = {{"QUERY SERVER", RC_OK}, {"QUERY SERVER NONE", RC_NOTFOUND}};
    for (const auto& test : commands) {
        // The answer must carry the expected code, so RC_NOTFOUND is the right result for the
        // server that does not exist.
        const double rate =
            perSecond(clients, [&test](AdminClient& client) { return client.run(test.command).rc == test.rc; });
        std::printf("%3zu sessions  %-18s %8.0f/s   verbs %8.0f/s   ratio %.2f\n", sessions, test.command, rate,
                    exchanges, rate / exchanges);
    }
}

int main()
{
    if (!outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt").empty()) return 1;
    pkInitThreads();
    TestServer server;
    server.add(AdminRegistration{.name = "JOE", .password = "joes"});
    server.add(ServerDefinition{.name = "NORTH", .highAddress = "north", .lowAddress = "1500", .password = "x"});
    for (const std::size_t sessions : {1, 50}) measure(server, sessions);
    return 0;
}

// korb-backup in the test's process, beside its server. Test and client work in a new folder, as an ordinary user also
// when root runs them:
//
//     sh("mkdir docs; echo 1 >docs/plan");
//     EXPECT_EQ(backUp("docs"), 0);
//     EXPECT_EQ(kept("docs"), "plan");
#pragma once

#include "client/backup.h"
#include "support/adminclient.h"
#include "support/server.h"

class ClientTest : public testing::Test
{
protected:
    ClientTest();
    ~ClientTest() override;

    AdminReply administrate(const std::string& command) const;
    void sh(const std::string& commands) const;
    void enter(); // makes a new folder, in which the next commands and words work
    // Each returns the exit code of korb-backup with these words, which spaces separate. `said` has what it printed.
    int backUp(const std::string& words) { return run(words, {}); }
    int restore(const std::string& words, const std::string& date = {}) { return run("--restore " + words, date); }
    bool says(const std::string& words) const { return said.find(words) != std::string::npos; }
    // What the server takes for being in a folder now, with a / behind inner folders, and twice what has two places.
    std::string kept(const std::string& path) const;
    std::string now() const; // as korb-backup takes dates. Whatever comes next is later
    // Has the server believe that a backup has just ended, and has found the folder so.
    enum class Was { onADisk, onAnotherMachine, seenByAnOlderClient };
    void pretend(const std::string& folder, Was was) const;
    void become(unsigned account) const; // this thread alone, and those that it starts

    static constexpr unsigned nobody = 65534;
    const unsigned user; // who runs the test
    TestServer server;
    const TestFolder home;
    std::string said{};

private:
    int run(const std::string& words, const std::string& date);

    const std::string before;
    const std::string place;
    int folders = 0;
    bool isHeard = false;
};

struct Killed { // thrown at a point, it ends korb-backup there
    [[noreturn]] static void now() { throw Killed(); }
};

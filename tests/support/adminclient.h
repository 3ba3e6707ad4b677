// An administrator who gives commands and gets the answers:
//
//     AdminClient admin(server.connect(), asAdmin("JOE"), "joes");
//     const AdminReply reply = admin.run("SELECT NODE_NAME, DOMAIN_NAME FROM NODES");
//     EXPECT_EQ(reply.rc, RC_OK);
//     EXPECT_EQ(reply.rows, (std::vector<std::vector<std::string>>{{"ANN", "STANDARD"}}));
//     EXPECT_TRUE(admin.run("REMOVE NODE X").says(ADM_NODE_NOT_DEFINED));
#pragma once

#include "command/rc.h"
#include "kernel/message.h"
#include "support/client.h"

struct AdminReply {
    int rc = -1; // -1: the server has ended the session
    std::string text;
    std::string question;
    std::vector<std::string> headings;          // of the last table
    std::vector<std::vector<std::string>> rows; // of all tables; the values of a list are separated by commas

    bool says(std::uint16_t number) const;
    template <typename... I> bool says(Message<I...> message) const { return says(message.number); }
};

class AdminClient : public TestClient
{
public:
    AdminClient(Connection connection, const TestSignOn& as, const std::string& password);

    struct How {
        bool impliedCommit = true, confirms = false;
    };
    AdminReply run(const std::string& command, How how);
    AdminReply run(const std::string& command) { return run(command, How{}); }
    bool give(const std::string& command, How how = How{true, false}); // does not wait for the answer
    AdminReply answer();

private:
    std::string take(std::size_t size);
    unsigned take16();
    std::string takeValue(int& kind);
    void takeTable(AdminReply& reply);

    const SessionKind kind;
    std::string received;
    bool isOver = false;
};

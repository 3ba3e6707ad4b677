// A server with a few nodes and administrators, for tests of sign-ons.
#pragma once

#include "accounts/accounts.h"
#include "accounts/accountsfixture.h"
#include "accounts/admin.h"
#include "accounts/node.h"
#include "accounts/tables.h"
#include "buildfolder.h"
#include "kernel/serverstate.h"
#include "output/repository.h"
#include "session/signon/smkind.h"
#include "session/signon/smrequest.h"
#include "support/client.h"

inline std::vector<std::string> served; // for each served session, the client's name and the KeyState

class SignOns : public Administration
{
protected:
    SignOns()
    {
        EXPECT_EQ(outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt"), "");
        EXPECT_EQ(smInit(), 0);
        pkSetSessionsEnabled(allSessions);
        served.clear();
        for (const SessionKind kind : {SessionKind::node, SessionKind::admin, SessionKind::serverNode,
                                       SessionKind::libraryClient, SessionKind::agentProxy})
            smSessionRoutines[kind] = serve;
        EXPECT_EQ(commit([](TmTxnDesc* txn) {
                      AdmAnswer answer = admRegisterNode(txn, {.name = "ANN", .password = "secret"});
                      if (!answer) answer = admRegisterNode(txn, {.name = "EVE"});
                      if (!answer)
                          answer = admRegisterNode(txn, {.name = "VAULT", .password = "v", .type = NodeType::server});
                      if (!answer)
                          answer = admRegisterAdmin(txn, {.name = "JOE", .password = "joes", .ownedNode = "ANN"});
                      if (!answer) answer = admRegisterAdmin(txn, {.name = "BOB", .password = "bobs"});
                      return answer;
                  }),
                  admOk);
        testing::internal::CaptureStderr();
    }
    ~SignOns() override
    {
        testing::internal::GetCapturedStderr();
        smHalt();
    }

    // Returns the numbers of the warnings and errors since the last call, and of 498, which names an administrator.
    static std::string told()
    {
        const std::string text = testing::internal::GetCapturedStderr();
        testing::internal::CaptureStderr();
        std::string numbers;
        for (std::size_t i = text.find("KVQ"); i != std::string::npos; i = text.find("KVQ", i + 1))
            if (text[i + 7] != 'I' || text.compare(i + 3, 4, "0498") == 0) numbers += text.substr(i + 3, 4) + " ";
        return numbers;
    }

private:
    static void serve(SmSession& sess, SignOn& signOn)
    {
        EXPECT_EQ(sess.state, SessState::run);
        EXPECT_TRUE(signOn.password.empty() && signOn.node.password.empty());
        static PkMutex mutex{"&served"};
        {
            const Locked locked(mutex);
            served.push_back(sess.id + " " + std::to_string(static_cast<int>(signOn.keyState)));
        }
        const auto takeKey = [&sess](TmTxnDesc* txn, const Verb& verb) {
            return static_cast<std::uint8_t>(admUpdateNodeKey(txn, sess.id, verb[vb::ServerUpdKey::key]));
        };
        if (signOn.keyState == KeyState::isNew) {
            EXPECT_EQ(smRunRequest(sess, VB_ServerUpdKey, takeKey, false), requestDone);
        }
        while (smRecvVerb(sess).code() == VB_Ping) (void)smSendVerb(sess, VerbBuilder(VB_Ping).finish());
    }
};

inline void change(const std::string& name, auto Node::*field, auto value)
{
    EXPECT_EQ(commit([&](TmTxnDesc* txn) {
                  Node node{.name = name};
                  EXPECT_EQ(nodes.fetch(txn, node), tbOk);
                  node.*field = value;
                  EXPECT_EQ(nodes.update(txn, node, field), tbOk);
                  return admOk;
              }),
              admOk);
}

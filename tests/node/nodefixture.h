// A server with some nodes, and clients that work with it in transactions:
//
//     NodeClient ann(server.connect(), {.name = "ANN"}, "secret");
//     EXPECT_EQ(ann.change(VerbBuilder(VB_FSAdd).set(vb::FSAdd::name, "/home")), nodeOk);
//     EXPECT_EQ(ann.ask(VB_AuthQry), nodeNotFound);
//     ... ann.answers ...
#pragma once

#include <list>

#include "command/rc.h"
#include "inventory/imfs.h"
#include "kernel/pattern.h"
#include "messages/session.h"
#include "node/nodesession.h"
#include "process/process.h"
#include "session/smruncommand.h"
#include "support/client.h"
#include "support/server.h"

// Lets a test act as a node against a server of its own. The fixture registers nodes and
// administrators and hands out clients that are already signed on; `change` and `ask` then run one
// transaction each and give back the reason from the server's VB_EndTxn, or -1 for a lost session.
// The answers to a question stay readable in the client until the next question. The builders at
// the end fill in verbs with fixed values, such as a file of ANN in /home, so a test names only
// what it varies.
class NodeClient : public TestClient
{
public:
    using TestClient::TestClient;
    NodeClient(Connection connection, const TestSignOn& as, const std::string& password)
        : TestClient(std::move(connection))
    {
        EXPECT_EQ(signOn(as), signOnAccepted);
        EXPECT_EQ(prove(password), AuthVerdict::accepted);
    }

    // Returns the reason with which the server ended the transaction; -1: the server ended the session.
    int change(VerbBuilder verb) { return change(std::vector{std::move(verb)}); }
    int change(std::vector<VerbBuilder> verbs)
    {
        if (!send(VB_BeginTxn)) return -1;
        for (VerbBuilder& verb : verbs)
            if (!send(verb)) return -1;
        return endTxn();
    }
    int ask(const VerbBuilder& question)
    {
        answers.clear();
        if (!send(VB_BeginTxn) || !send(question)) return -1;
        for (;;) {
            const Verb verb = receive();
            if (!verb) return -1;
            if (verb.code() == VB_EndTxn) return verb[vb::EndTxn::reason];
            // The bytes of a received verb are copied before the next `receive`, and the answer is
            // made from the copy. `kept` is a list because its elements stay in place while it
            // grows.
            kept.emplace_back(verb.bytes().begin(), verb.bytes().end());
            answers.emplace_back(kept.back());
        }
    }
    int ask(VerbCode question) { return ask(VerbBuilder(question)); }

    // Numbers go through `to_string`, and a space follows every value: answers with 3 and 5 give
    // "3 5 ".
    template <typename Field> std::string texts(Field field) const
    {
        std::string all;
        for (const Verb& answer : answers) {
            if constexpr (requires { std::string(answer[field]); })
                all += std::string(answer[field]) + " ";
            else
                all += std::to_string(answer[field]) + " ";
        }
        return all;
    }
    std::vector<Verb> answers;

private:
    std::list<std::vector<std::byte>> kept;
};

class NodeRequests : public testing::Test
{
protected:
    NodeRequests()
    {
        for (const char* const name : {"LOU", "BOB", "ANN"})
            server.add(NodeRegistration{.name = name, .password = "secret"});
        server.add(AdminRegistration{.name = "JOE", .password = "joes", .ownedNode = "ANN"});
        server.add(AdminRegistration{.name = "ANNA", .password = "annas", .ownedNode = "BOB"});
    }

    // All three nodes have the password "secret". The administrators do not, so they need a
    // NodeClient with their own.
    NodeClient enter(const TestSignOn& as) { return NodeClient(server.connect(), as, "secret"); }
    static std::uint32_t idOf(const char* node) { return admGetNodeId(node).value_or(0); }

    static void command(const std::string& text)
    {
        EXPECT_EQ(smExecuteCommand({serverConsole, text, 200, [](std::string_view) {}}), RC_OK) << text;
    }

    static void addVolume(const std::string& pool)
    {
        command("define volume " + pool + " " + pool + ".vol formatsize=5");
        // Formatting goes on in a process after the command has returned, so the volume is ready
        // only when that process is gone.
        EXPECT_TRUE(untilTrue([] { return !procIsRunning("DEFINE VOLUME"); }));
    }

    TestServer server;
};

inline VerbBuilder newFs(std::string_view name, std::uint16_t codePage = 0)
{
    using namespace vb::FSAdd;
    return VerbBuilder(VB_FSAdd)
        .set(vb::FSAdd::name, name)
        .set(fsType, "EXT4")
        .set(dirDelimiter, '/')
        .set(vb::FSAdd::codePage, codePage)
        .set(capacity, 1 << 20);
}

// A file of ANN in the filespace /home. Its data must follow, unless it is empty.
inline VerbBuilder newBackup(std::string_view name, std::uint64_t bytes)
{
    using namespace vb::BackInsNormEnhanced;
    return VerbBuilder(VB_BackInsNormEnhanced)
        .set(vb::BackInsNormEnhanced::node, "ANN")
        .set(filespace, "/home")
        .set(objType, 1)
        .set(hl, "/dir")
        .set(ll, name)
        .set(mgmtClass, "DEFAULT")
        .set(size, bytes);
}

// A restore of a filespace, or of what is below a path in it.
inline VerbBuilder newRestore(std::string_view node, std::uint32_t fs, std::string_view high = "*")
{
    using namespace vb::NoQueryRestore;
    std::string path;
    // Each of the two patterns goes in as a zero byte, a byte with its length and then its
    // characters, so an encoded pattern may have 255 bytes at most. With 5 bytes in the first and
    // 1 in the second, the path has 2 + 5 + 2 + 1 = 10 bytes.
    for (const std::string& pattern : {encodePattern(high), encodePattern("*")})
        path.append({'\0', static_cast<char>(pattern.size())}).append(pattern);
    return VerbBuilder(VB_NoQueryRestore)
        .set(vb::NoQueryRestore::options, std::as_bytes(std::span(path)))
        .set(pathOffset, 0)
        .set(vb::NoQueryRestore::node, node)
        .set(fsId, fs)
        .set(objType, 5)
        .set(vb::NoQueryRestore::owner, encodePattern("*"));
}

// A web proxy gets pages over a session that has no verbs after the sign-on.
#include "messages/session.h"
#include "support/client.h"
#include "support/server.h"

namespace
{
class WebProxy : public TestClient
{
public:
    explicit WebProxy(TestServer& server) : TestClient(server.connect())
    {
        VerbBuilder first(VB_ProxyClient);
        EXPECT_TRUE(send(std::move(first.set(vb::ProxyClient::adminName, "joe"))));
        EXPECT_EQ(answerToSignOn(), signOnAccepted);
        verdict = prove("joes");
    }
    std::string ask(std::string request) // returns the answer's first line and the page
    {
        std::vector<std::byte> bytes;
        std::string line(1, ' ');
        request.resize((request.size() + 7) / 8 * 8);
        EXPECT_TRUE(smEncrypt(sess.key, std::as_bytes(std::span(request)), bytes) && sendBytes(bytes));
        while (line.back() != '\0') {
            line.push_back('\0');
            if (!sess.connection->receive(std::as_writable_bytes(std::span(line)).last(1))) return {};
        }
        const std::string answer = line.substr(1, line.size() - 2);
        std::vector<std::byte> sent(std::stoul(answer.substr(answer.find(' ')))), page;
        if (sent.empty()) return answer;
        EXPECT_TRUE(sess.connection->receive(sent) && smDecrypt(sess.key, sent, page));
        return answer + '\n' + reinterpret_cast<const char*>(page.data()); // the page ends with a zero byte
    }
    AuthVerdict verdict{};
};
} // namespace

TEST(Proxy, GetsEachPageForItself)
{
    static constexpr const char* page = R"(HTML "/" PROXYURL="http://proxy")";
    TestServer server("WEBINTERFACE YES\nHTTPSPORT " + std::to_string(freePort()));
    server.addSystemAdmin("JOE", "joes");
    WebProxy proxy(server);
    EXPECT_EQ(proxy.verdict, AuthVerdict::accepted);
    const std::string first = proxy.ask(page);
    EXPECT_TRUE(first.starts_with("RC_OK ")) << first;
    EXPECT_NE(first.find("\nHTTP/1.0 200 OK\nServer: "), std::string::npos) << first;
    EXPECT_EQ(proxy.ask(page), first);
    for (const char* wrong : {"QUERY STATUS", "HTML", R"(HTML "" PROXYURL="http://proxy")"})
        EXPECT_EQ(proxy.ask(wrong), "RC_NOTAVAILABLE 0") << wrong;
    for (const char* password : {"wrong", "joes"})
        proxy.ask(R"(HTML "/SignOnPost" POST="USERID=joe&PASSWORD=)" + std::string(password) + R"(" PROXYURL="here")");
    EXPECT_TRUE(server.says(SESS_STARTED_ADMIN_ADDR));
    EXPECT_EQ(server.count(SESS_STARTED_ADMIN_ADDR), 1u);
    EXPECT_EQ(proxy.ask("BYE"), "");

    EXPECT_TRUE(TestClient(server.connect()).enter(asAdmin("JOE"), "joes")); // JOE has used AES now
    EXPECT_EQ(WebProxy(server).verdict, AuthVerdict::refused);               // the proxy knows only DES
}

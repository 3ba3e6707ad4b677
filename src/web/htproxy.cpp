// Web proxies are programs that relay the pages of this server to browsers. Each request is a text, and each answer a
// line in clear text, followed by the page, if there is one.
#include "kernel/options.h"
#include "messages/session.h"
#include "messages/web.h"
#include "session/signon/smkind.h"
#include "session/verbs/smcipher.h"
#include "web/htpages.h"
#include "web/http.h"

// ---- Answers -------------------------------------------------------------------------------------------------------

namespace
{
class ProxyPage final : public HtOutput
{
public:
    explicit ProxyPage(SmSession& sess) : sess(sess) {}
    void begin(const HtAnswer& answer) override
    {
        text = std::string("HTTP/1.0 ") + answer.status + "\nServer: KORB_HTTP/0.1\nContent-type: text/html\n\n";
    }
    void send(std::string_view more) override { text += more; }
    SmSession* session() override { return &sess; }
    std::string text;

private:
    SmSession& sess;
};
} // namespace

static bool reply(SmSession& sess, const char* code, std::span<const std::byte> page = {})
{
    const std::string line = std::string(code) + ' ' + std::to_string(page.size()) + '\0';
    return httpTransfer(sess, SessState::sendWait, [&] {
        return sess.connection->send(std::as_bytes(std::span(line))) && sess.connection->send(page) &&
               sess.connection->flush();
    });
}

// Ends the text with a zero byte and fills it up to whole cipher blocks.
static bool replyPage(SmSession& sess, std::string& text)
{
    std::vector<std::byte> page;
    text.resize((text.size() / desKeySize + 1) * desKeySize);
    if (!smEncrypt(sess.key, std::as_bytes(std::span(text)), page)) return reply(sess, "RC_ERROR");
    return reply(sess, "RC_OK", page);
}

// ---- Requests ------------------------------------------------------------------------------------------------------

// Whether each value has its closing quote: long forms come in pieces.
static bool isWhole(std::string_view text)
{
    std::size_t quote = text.find('"');
    while (quote != text.npos) {
        const bool begins = quote > 0 && (text[quote - 1] == ' ' || text[quote - 1] == '=');
        if (begins) quote = text.find('"', quote + 1);
        if (quote == text.npos) return false;
        quote = text.find('"', quote + 1);
    }
    return true;
}

static bool receive(SmSession& sess, std::string& request)
{
    static constexpr std::size_t longest = 1'024'000;
    std::vector<std::byte> sent(longest), clear;
    std::size_t size = 0;
    clear.reserve(longest); // growing would leave copies behind
    const bool isReceived = httpTransfer(sess, SessState::idleWait, [&] {
        do {
            const std::size_t more = sess.connection->receiveSome(std::span(sent).subspan(size));
            if (!more) return false;
            size += more;
            if (size % desKeySize) continue;
            if (!smDecrypt(sess.key, std::span(sent).first(size), clear)) return false;
        } while (size < longest &&
                 (size % desKeySize || !isWhole({reinterpret_cast<const char*>(clear.data()), clear.size()})));
        return true;
    });
    if (isReceived) request.assign(reinterpret_cast<const char*>(clear.data()), clear.size());
    wipeMemory(clear);
    if (!isReceived) return false;
    request.resize(std::min(request.find('\0'), request.size()));
    while (request.ends_with('\n') || request.ends_with('\r')) request.pop_back();
    return true;
}

static std::string takeValue(std::string_view& rest) // up to a blank, or between quotes
{
    const bool isQuoted = rest.starts_with('"');
    if (isQuoted) rest.remove_prefix(1);
    const std::size_t end = std::min(rest.find(isQuoted ? '"' : ' '), rest.size());
    const std::string value(rest.substr(0, end));
    rest.remove_prefix(std::min(end + 1, rest.size()));
    return value;
}

static bool takeKeyword(std::string_view& rest, std::string_view keyword)
{
    if (!rest.starts_with(keyword)) return false;
    rest.remove_prefix(keyword.size());
    return true;
}

static bool serve(SmSession& sess, const std::string& request) // false: the session is over
{
    static constexpr std::string_view mark = "HTML";
    if (request.starts_with("BYE")) return false;
    if (!request.starts_with(mark)) return reply(sess, "RC_NOTAVAILABLE");
    std::string_view rest = std::string_view(request).substr(std::min(mark.size() + 1, request.size()));
    const std::string url = takeValue(rest);
    if (url.empty()) return reply(sess, "RC_NOTAVAILABLE");
    HtVisitor visitor;
    std::optional<std::string> sent;
    while (!rest.empty())
        if (takeKeyword(rest, "POST="))
            sent = takeValue(rest);
        else if (takeKeyword(rest, "PROXYURL="))
            visitor.proxy = takeValue(rest);
        else
            rest.remove_prefix(1);
    if (visitor.proxy.empty()) {
        if (sent) smForget(*sent);
        return false;
    }
    ProxyPage page(sess);
    if (options.webInterface) {
        htServeProxy(page, visitor, url, sent);
        if (url == "/SignOnPost" && !visitor.prefix.empty()) smStartMessage(sess, visitor.administrator());
    } else {
        HtPage refusal(page, visitor);
        htMessagePage(refusal, HD_NOTSUPP, HT_HTTP_NOTSUPP);
    }
    if (sent) smForget(*sent);
    return replyPage(sess, page.text);
}

void htProxySession(SmSession& sess, SignOn&)
{
    std::string request;
    for (bool goesOn = true; goesOn && receive(sess, request); smForget(request)) goesOn = serve(sess, request);
    sess.state = SessState::end;
}

// Sessions of browsers, and of console programs that show the server's messages.
#include "web/http.h"

#include "accounts/aes.h"
#include "command/queryright.h"
#include "kernel/options.h"
#include "kernel/pkfile.h"
#include "kernel/product.h"
#include "kernel/strings.h"
#include "messages/kernel.h"
#include "messages/server.h"
#include "messages/web.h"
#include "output/outmsg.h"
#include "output/tableformat.h"
#include "session/methods/ssl.h"
#include "session/signon/smkind.h"
#include "session/smconsole.h"
#include "session/smunauthenticated.h"
#include "session/verbs/verbs.h"
#include "web/htpages.h"

// ---- Answers -------------------------------------------------------------------------------------------------------

static bool isEnciphered(const SmSession& sess) { return sess.methodName == "HTTPS"; }

// Each port has a cookie name of its own, since browsers send a cookie to all ports of a machine.
static std::string cookieName(const SmSession& sess)
{
    return "korb" + std::to_string(isEnciphered(sess) ? platformOptions.httpsPort : platformOptions.httpPort);
}

namespace
{
class BrowserOutput final : public HtOutput
{
public:
    BrowserOutput(SmSession& sess, const std::string& method) : sess(sess), takesPage(method != "HEAD") {}
    void begin(const HtAnswer& answer) override { begin(answer, "text/html; charset=utf-8"); }
    void begin(const HtAnswer& answer, std::string_view type);
    void send(std::string_view text) override;
    void flush() override;
    bool isEnciphered() const override { return ::isEnciphered(sess); }
    SmSession* session() override { return &sess; }

private:
    void transfer(const std::function<bool()>& call);
    void sendNow(std::string_view text);
    SmSession& sess;
    const bool takesPage;
};
} // namespace

void BrowserOutput::transfer(const std::function<bool()>& call)
{
    if (!smHasEnded(sess) && !httpTransfer(sess, SessState::sendWait, call)) smAbortSession(sess, TermReason::severed);
}

void BrowserOutput::send(std::string_view text)
{
    if (takesPage) sendNow(text);
}

void BrowserOutput::sendNow(std::string_view text)
{
    transfer([&] { return sess.connection->send(std::as_bytes(std::span(text))); });
    sess.bytesSent += text.size();
}

void BrowserOutput::flush()
{
    transfer([&] { return sess.connection->flush(); });
}

// The headers forbid contents from other sites and, usually, scripts.
void BrowserOutput::begin(const HtAnswer& answer, std::string_view type)
{
    std::string head = std::string("HTTP/1.0 ") + answer.status + "\r\nServer: KORB_HTTP/0.1\r\nContent-type: ";
    head.append(type).append(
        "\r\nCache-Control: no-store\r\nX-Content-Type-Options: nosniff\r\n"
        "Referrer-Policy: same-origin\r\nX-Frame-Options: SAMEORIGIN\r\n"
        "Content-Security-Policy: default-src 'none'; style-src 'unsafe-inline'; img-src 'self' data:; "
        "frame-src 'self'; frame-ancestors 'self'; base-uri 'none'; form-action 'self'");
    if (answer.leadsToServers) head += " https:";
    head += answer.hasScript ? "; script-src 'unsafe-inline'; connect-src 'self'\r\n" : "\r\n";
    if (!answer.location.empty()) head += "Location: " + answer.location + "\r\n";
    if (!answer.cookie.empty())
        head += "Set-Cookie: " + cookieName(sess) + "=" + answer.cookie + "; Path=/; HttpOnly; SameSite=Lax" +
                (isEnciphered() ? "; Secure" : "") + "\r\n";
    sendNow(head + "\r\n");
}

// ---- Files ---------------------------------------------------------------------------------------------------------

static void httpSendFile(SmSession& sess, BrowserOutput& output, const std::string& name)
{
    static constexpr std::pair<std::string_view, std::string_view> types[] = {
        {".gif", "image/gif"}, {".jpg", "image/jpeg"}, {".htm", "text/html"}, {".html", "text/html"}};
    constexpr std::size_t blockSize = 8192;
    std::string_view type;
    for (const auto& [end, named] : types)
        if (strLower(name).ends_with(end)) type = named;
    PkFile file;
    constexpr std::size_t longestName = 255;
    const bool isName = !type.empty() && name.size() <= longestName;
    if (!isName || pkFopenWebFile(file, options.language.get(), name)) {
        if (isName) smTell(SM_FILE_NOT_FOUND, name, sess.sessNum);
        const HtVisitor nobody;
        HtPage page(output, nobody);
        return ht404Page(page);
    }
    output.begin({}, type);
    std::string block(blockSize, 0);
    while (const std::size_t size = file.read(std::as_writable_bytes(std::span(block))))
        output.send(std::string_view(block).substr(0, size));
    (void)file.close();
}

// ---- Messages of the server ----------------------------------------------------------------------------------------

// Passes the server's messages to `take` until it answers false or the session ends.
static void watchServer(SmSession& sess, const std::function<bool(const std::string&)>& take)
{
    const OutStream stream = outOpenStream(options.language.get(), catchConsole | catchPeerEvents, StreamType::console);
    {
        const Locked locked(sess.mutex);
        sess.kind = SessionKind::remoteConsole; // the monitor checks whether the peer is still there
        sess.adminStream = stream;
    }
    for (StreamRecord record; !smHasEnded(sess) && outReadRecord(*stream, record) == 0;) {
        if (record.kind == RecordKind::table) showTable(*stream, 80, [](std::string_view) {});
        if (record.kind == RecordKind::event && !smIsOwnEvent(record.bytes)) {
            record = smEventMessage(record.bytes);
            record.kind = RecordKind::message;
        }
        if ((record.kind == RecordKind::text || record.kind == RecordKind::message) && !take(record.text)) break;
    }
    outCloseStream(stream);
}

// ---- Signing on ----------------------------------------------------------------------------------------------------

static void redirect(BrowserOutput& output, const std::string& path, const std::string& cookie)
{
    // Browsers alter these characters.
    const auto isOdd = [](unsigned char one) { return one <= ' ' || one >= 0x7F || one == '\\'; };
    const bool isOwn =
        path.starts_with('/') && !path.starts_with("//") && std::none_of(path.begin(), path.end(), isOdd);
    output.begin({"303 See Other", isOwn ? path : "/", cookie});
}

static void greet(SmSession& sess, const HtVisitor& visitor)
{
    {
        const Locked locked(sess.mutex);
        sess.id = visitor.administrator();
    }
    sess.isSignedOn = true;
    smNoteAuthenticated();
}

static void answerSignOn(SmSession& sess, BrowserOutput& output, const HttpRequest& request)
{
    const HtForm form(request.body);
    HtVisitor visitor;
    HtRc rc = visitor.signOn(form.get("USERID"), form.get("PASSWORD"));
    const std::string cookie = rc == htOk ? visitor.makeCookie() : "";
    if (rc == htOk && cookie.empty()) rc = htInternal;
    const std::string returnTo(form.get("$RETURN")), waiting(form.get("$SENT"));
    if (rc != htOk) return htSignOnPage(output, HtVisitor(), rc, returnTo, waiting);
    greet(sess, visitor);
    if (waiting.empty() || visitor.mustChangePassword()) return redirect(output, returnTo, cookie);
    htResumeForm(output, visitor, HtForm(waiting), cookie);
}

// ---- Requests ------------------------------------------------------------------------------------------------------

// Whether a form comes from another site.
static bool isForeign(const HttpRequest& request)
{
    const std::string origin = request.header("origin");
    return !origin.empty() && origin != "http://" + request.header("host") &&
           origin != "https://" + request.header("host");
}

// Null: the request is valid.
static const char* refusalOf(const HttpRequest& request)
{
    if (request.refusal) return request.refusal;
    if (!request.url.starts_with('/')) return "400 Bad Request";
    if (request.method != "GET" && request.method != "HEAD" && request.method != "POST")
        return "405 Method Not Allowed";
    return request.header("transfer-encoding").empty() ? nullptr : "411 Length Required";
}

static void announce(const SmSession& sess)
{
    if (isEnciphered(sess)) dynamic_cast<SslConnection&>(*sess.connection).tellCipher();
    smStartMessage(sess, sess.id);
}

static void answerVisitor(BrowserOutput& output, HtVisitor& visitor, const HttpRequest& request)
{
    const std::string path = request.url.substr(0, request.url.find('?'));
    if (strUpper(path) == "/LOGOFF") {
        visitor.logOff();
        HtPage page(output, visitor);
        return htMessagePage(page, HT_LOGOFF, HT_LOGOFF_MESSAGE);
    }
    if (request.method == "POST") return htProcessPost(output, visitor, path, HtForm(request.body));
    htProcessGetUrl(output, visitor, request.url);
}

// Accepts a token in the URL, from a link on another server.
static bool takeToken(SmSession& sess, BrowserOutput& output, const HttpRequest& request)
{
    std::string url = request.url;
    HtVisitor visitor;
    if (!url.starts_with("/ADMIN/") || visitor.admitToken(url) != htOk) return false;
    greet(sess, visitor);
    admNoteAes(AdmParty::admin, visitor.administrator());
    redirect(output, url, visitor.makeCookie());
    return true;
}

static void answer(SmSession& sess, const HttpRequest& request)
{
    static constexpr std::string_view files = "/file/";
    BrowserOutput output(sess, request.method);
    HtVisitor visitor;
    if (const char* const refusal = refusalOf(request)) {
        HtPage page(output, visitor);
        return htMessagePage(page, HT_NOT_FOUND, HT_BAD_REQUEST, refusal);
    }
    if (request.method == "POST" && isForeign(request)) {
        HtPage page(output, visitor);
        page.begin(outGetMsgText(HT_NO_AUTH), {"403 Forbidden"});
        page.html << "<p>" << outGetMsgText(HT_FOREIGN_ORIGIN, request.header("origin"), request.header("host"))
                  << "</p>";
        return;
    }
    if (request.url.starts_with(files))
        return httpSendFile(sess, output, htRemoveURLFormat(request.url.substr(files.size())));
    if (request.method == "POST" && request.url == "/SignOnPost") return answerSignOn(sess, output, request);
    if (takeToken(sess, output, request)) return;
    if (const HtRc rc = visitor.admitCookie(request.cookie(cookieName(sess)))) {
        const bool isFrame = request.url.ends_with("FRAME");
        const bool isPage = request.method != "POST" && !request.url.starts_with("/ADMIN/") && request.url != "/LOGOFF";
        const std::string sent = HtForm(request.body).kept();
        // A browser that sends a form was signed on before.
        return htSignOnPage(output, HtVisitor(), rc == htSignedOff && !sent.empty() ? htTimedOut : rc,
                            isFrame  ? "/COMMAND"
                            : isPage ? request.url
                                     : "/",
                            sent);
    }
    greet(sess, visitor);
    if (visitor.isNew()) announce(sess);
    answerVisitor(output, visitor, request);
    output.flush();
    const bool isLeft = sess.termReason == TermReason::severed; // the browser has left the page
    if (visitor.isNew() || (smHasEnded(sess) && !isLeft)) smEndMessage(sess);
}

static void smHttpSession(SmSession& sess, const Verb&)
{
    {
        const Locked locked(sess.mutex);
        sess.clientType = ClientType::admin;
        sess.platform = "WebBrowser";
        sess.id = "?";
    }
    HttpRequest request;
    const auto isKnown = [&] { return HtVisitor::isKnown(request.cookie(cookieName(sess))); };
    if (!httpReadRequest(sess, request, isKnown)) return;
    answer(sess, request);
    if (!smHasEnded(sess)) (void)sess.connection->flush();
    sess.state = SessState::end;
}

// ---- Console programs ----------------------------------------------------------------------------------------------

static bool tell(SmSession& sess, const std::string& line)
{
    return sess.connection->send(std::as_bytes(std::span(line))) && sess.connection->flush();
}

// The console program sends the token of a web page, then gets lines of text.
static void webConsole(SmSession& sess, const Verb& first)
{
    constexpr std::size_t longest = 256;
    const std::string_view sent(reinterpret_cast<const char*>(first.bytes().data()), first.bytes().size());
    std::string url(sent.substr(std::min(shortVerbHeader, sent.size())));
    url.resize(std::min(url.find('\0'), url.size()));
    HtVisitor visitor;
    if (url.size() > longest || visitor.admitToken(url) != htOk || visitor.mustChangePassword() ||
        admMayQuery(visitor.administrator()) != admOk)
        return;
    {
        const Locked locked(sess.mutex);
        sess.clientType = ClientType::admin;
        sess.platform = "WebConsole";
    }
    greet(sess, visitor);
    const std::string language = options.language.get();
    const bool isAscii = language.starts_with("AMENG") || language.starts_with("en_US");
    const Product& program = product;
    if (!tell(sess, "WebConsole:" + outGetMsgText(SERVER_PLATFORM_AND_VERSION, program.platform, program.version,
                                                  program.release, program.level, program.sublevel)) ||
        !tell(sess, isAscii ? "ASCII~" : "UTF8~"))
        return;
    announce(sess);
    sess.state = SessState::run;
    watchServer(sess, [&](std::string line) {
        for (char& character : line)
            if (character == '~' || character == '\n') character = ' ';
        return visitor.isCurrent() && tell(sess, line + (isAscii ? '~' : '\n'));
    });
}

void htServeBrowsers()
{
    smRegisterConversation(httpRequest, smHttpSession);
    smRegisterConversation(VB_WebConsoleOpen, webConsole);
}

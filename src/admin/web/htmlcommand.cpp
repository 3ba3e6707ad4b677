// HTML: a web proxy gets the pages of this server as the output of a command, and hands them on to browsers.
#include "command/operands.h"
#include "kernel/options.h"
#include "kernel/strings.h"
#include "messages/web.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "web/htpages.h"

namespace
{
class CommandOutput final : public HtOutput
{
public:
    explicit CommandOutput(outStreamDesc* out) : out(out) {}
    void begin(const HtAnswer&) override { outWriteText(out, "Content-type: text/html\n"); }
    void send(std::string_view text) override { outWriteBytes(out, text); }

private:
    outStreamDesc* const out;
};
} // namespace

// The URL proves who asks for the page, not the proxy's own sign-on.
static AdmRc htmlCommand(admCmdDesc& cmd)
{
    std::string url = "/";
    std::optional<std::string> sent;
    HtVisitor visitor;
    if (const AdmRc rc = admOperands(cmd, 0, {aText(url, 2000)},
                                     {{"PROXYURL", 8, aText(visitor.proxy, 2000)}, {"POST", 4, aText(sent, 2000)}}))
        return rc;
    if (!options.webInterface) {
        outTextf(cmd.out, HT_HTTP_NOTSUPP);
        return RC_NOTAVAILABLE;
    }
    CommandOutput output(cmd.out);
    const HtForm form(sent.value_or(""));
    if (sent && url == "/SignOnPost")
        HtSignOnForProxy(output, visitor, form);
    else if (const HtRc rc = visitor.admitToken(url))
        HtSignOnPage(output, visitor, rc, "/");
    else if (strUpper(url) == "/LOGOFF") {
        visitor.logOff();
        HtSignOnPage(output, visitor, htOk, "/");
    } else if (sent)
        htProcessPost(output, visitor, url, form);
    else
        htProcessGetUrl(output, visitor, url);
    return RC_OK;
}

static constexpr AdmCommandRow rows[] = {{"HTML", htmlCommand}};
static const bool areRegistered = (admRegisterCommands(rows), true);

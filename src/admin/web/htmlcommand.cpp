// HTML: returns pages of the web interface as the output of a command.
#include "command/operands.h"
#include "kernel/options.h"
#include "messages/web.h"
#include "output/stream.h"
#include "web/htpages.h"

namespace
{
class CommandOutput final : public HtOutput
{
public:
    explicit CommandOutput(OutStreamDesc* out) : out(out) {}
    void begin(const HtAnswer&) override { outWriteText(out, "Content-type: text/html\n"); }
    void send(std::string_view text) override { outWriteBytes(out, text); }

private:
    OutStreamDesc* const out;
};
} // namespace

static AdmRc htmlCommand(AdmCmdDesc& cmd)
{
    std::string url = "/";
    std::optional<std::string> sent;
    HtVisitor visitor;
    if (const AdmRc rc = admOperands(cmd, 0, {aText(url, 2000)},
                                     {{"PROXYURL", aText(visitor.proxy, 2000)}, {"POST", aText(sent, 2000)}}))
        return rc;
    if (!options.webInterface) return admTell(cmd, RC_NOTAVAILABLE, HT_HTTP_NOTSUPP);
    CommandOutput output(cmd.out);
    htServeProxy(output, visitor, url, sent);
    return RC_OK;
}

static const AdmCommands commands{{"HTML", htmlCommand}};

#include "web/htpage.h"

#include <algorithm>

#include "accounts/settings.h"
#include "messages/web.h"
#include "output/outmsg.h"
#include "web/id.h"

// Red is only for what needs attention or care.
static constexpr char style[] =
    "<style>"
    ":root{--ink:#1d2733;--quiet:#5b6876;--faint:#9aa5b1;--line:#e4e8ed;--ground:#f4f6f8;--brand:#1f3a55;"
    "--link:#0b5394;--bad:#b3261e}"
    "body{margin:0;font:15px/1.45 system-ui,Segoe UI,Helvetica,Arial,sans-serif;color:var(--ink);"
    "background:var(--ground)}"
    "a{color:var(--link);text-decoration:none}a:hover{text-decoration:underline}"
    ":focus-visible{outline:2px solid #4a90d9;outline-offset:1px}"
    "header{background:var(--brand);color:#fff;padding:.6em 1.2em;display:flex;flex-wrap:wrap;gap:.2em 1.6em;"
    "align-items:baseline}"
    "header a{color:#fff}header .name{font-size:1.2em;font-weight:600}header .who{flex:1;color:#c9d6e3}"
    ".columns{display:flex;align-items:flex-start}"
    ".tree{flex:0 0 15em;padding:1em;box-sizing:border-box}.tree ul{list-style:none;margin:0;padding:0 0 0 1em}"
    ".tree>ul{padding:0}.tree li{margin:.3em 0}.tree summary{cursor:pointer;font-weight:600}"
    ".tree li li a{display:block;padding:.1em .5em;border-left:3px solid transparent}"
    ".tree .here{font-weight:600;color:var(--ink);background:#e3eaf1;border-color:var(--brand)}"
    "main{flex:1;min-width:0;background:#fff;border:1px solid var(--line);border-radius:6px;margin:1em 1em 1em 0;"
    "padding:.6em 1.4em 1.4em}"
    "main.alone{max-width:34em;margin:3em auto}"
    "h1{font-size:1.35em;margin:.5em 0 .7em}h2{font-size:1.05em;margin:1.6em 0 .5em}"
    ".trail{margin:.7em 1em -.5em 17.3em;font-size:.95em;color:var(--faint)}"
    ".wide{overflow-x:auto}table{border-collapse:collapse}"
    "th,td{text-align:left;vertical-align:top;padding:.3em 1.4em .3em 0;border-bottom:1px solid var(--line)}"
    "th,th a{font-weight:600;color:var(--quiet)}tr:hover td{background:#f6f9fc}"
    ".number{text-align:right;font-variant-numeric:tabular-nums}.time{white-space:nowrap}.none{color:var(--faint)}"
    ".share{white-space:nowrap}meter{width:5em;height:.8em;margin-left:.6em;vertical-align:baseline}"
    ".facts{columns:2 28em;column-gap:3em}.facts table{width:100%;border-collapse:separate;border-spacing:0}"
    ".facts th{width:45%;font-weight:400}"
    ".dashboard{columns:2 26em;column-gap:2.5em}.dashboard section{break-inside:avoid;padding:.8em 0 1em}"
    ".dashboard h2{margin:0 0 .5em}.dashboard p{color:var(--quiet);margin:0}.dashboard table{width:100%}"
    ".dashboard tr{border-bottom:1px solid var(--line)}.dashboard td{border:0}"
    ".dashboard td:nth-child(2){white-space:nowrap}"
    ".count{background:var(--bad);color:#fff;border-radius:1em;padding:.1em .6em;margin-left:.4em;font-size:.85em}"
    ".days{display:flex;gap:.4em}.days a{flex:0 1 6em;display:flex;flex-direction:column;white-space:nowrap;"
    "justify-content:flex-end;text-align:center;font-size:.85em;color:var(--quiet);height:8em}"
    ".days i{background:#a9c1d9;border-radius:3px 3px 0 0;min-height:2px}.days b{color:var(--bad)}"
    ".field{display:flex;flex-wrap:wrap;gap:.2em 1em;margin:.5em 0}.field>label{flex:0 0 13em;font-weight:600;"
    "color:var(--quiet);padding-top:.3em}form.search{display:flex;flex-wrap:wrap;gap:0 1em;align-items:center}"
    "form.search label{flex:none}form.search{margin-bottom:.8em}form.search button{margin:0}"
    "input,select,textarea{font:inherit;padding:.3em .5em;border:1px solid #b4bfca;border-radius:4px;background:#fff;"
    "max-width:100%;box-sizing:border-box}"
    "button,.button{font:inherit;display:inline-block;padding:.35em 1em;border:1px solid var(--brand);"
    "border-radius:4px;background:var(--brand);color:#fff;cursor:pointer;margin:0 .5em .5em 0}"
    "button.other,.button{background:#fff;color:var(--brand);border-color:#b4bfca}"
    "button:hover{background:#2c4f72}button.other:hover,.button:hover{background:#eef3f8;text-decoration:none}"
    ".button.ending{color:var(--bad);margin-left:1em}"
    "button.link,button.link:hover{border:0;background:none;color:var(--link);padding:0;margin:0}"
    "pre{background:var(--ground);border:1px solid var(--line);border-radius:4px;padding:.8em;overflow-x:auto;"
    "font:13px/1.4 ui-monospace,Consolas,monospace;white-space:pre-wrap;min-height:1.4em}"
    "iframe{width:100%;border:1px solid var(--line);border-radius:4px;background:var(--ground);box-sizing:border-box}"
    ".failed{color:var(--bad);font-weight:600}.line{display:flex;gap:.6em}.line input{flex:1}"
    "body.bare{background:var(--ground)}body.bare pre{border:0;margin:0}"
    ".bare #live{height:100vh;overflow-y:auto;display:flex;flex-direction:column-reverse}.bare #live pre{flex:none}"
    "@media(max-width:45em){.trail{margin:.6em 1em 0}.columns{display:block}.tree{padding:.6em 1em 0}main{margin:.6em "
    "0;padding:.4em 1em 1em;"
    "border-width:1px 0;border-radius:0}header{padding:.5em 1em;gap:.2em 1em}header .who{flex:1 0 100%;order:9;"
    "font-size:.85em}.tree>ul{display:flex;flex-wrap:wrap;gap:0 1.2em}.tree details[open]{flex:1 0 100%}"
    ".tree li:has(>[open]){flex:1 0 100%;order:9}.tree li ul{display:flex;flex-wrap:wrap;padding:0}"
    ".field>label{flex:1 0 100%}}"
    "</style>";

std::string idTitle(std::uint32_t message, std::string_view otherwise)
{
    if (message == 0 || message == idNoTitle) return std::string(otherwise);
    return outGetMsgText(Message<>{static_cast<std::uint16_t>(message)});
}

std::string HtPage::outTextOf(Message<> message) { return outGetMsgText(message); }

HtPage::HtPage(HtOutput& output, const HtVisitor& visitor, HtContext at)
    : html([&output](std::string_view text) { output.send(text); }), output(output), visitor(visitor), at(std::move(at))
{
}

HtPage::~HtPage()
{
    if (!isBegun) return;
    if (!isBare) html << "</main></div>";
    html << "</body></html>\n";
    html.flush();
    output.flush();
}

static std::string ownAddress() // for a web proxy
{
    const ServerIdentity server = admGetIdentity();
    return server.highAddress + ":" + server.port();
}

std::string HtPage::url(const std::string& path) const
{
    const std::string full = visitor.prefix + path;
    if (visitor.proxy.empty()) return full;
    return visitor.proxy + "?SERVER=" + ownAddress() + "&URL=" + full;
}

void HtPage::link(const std::string& to, const std::string& text)
{
    html << "<a href=\"" << to << "\">" << text << "</a>";
}

// A web proxy gets all forms itself, and finds the server and the path in hidden fields.
void HtPage::beginForm(const std::string& path, const std::string& frame)
{
    const std::string to = visitor.prefix + path;
    html << "<form method=\"post\" action=\"" << (visitor.proxy.empty() ? to : visitor.proxy) << "\" target=\"" << frame
         << "\">";
    if (!visitor.proxy.empty())
        html << "<input type=\"hidden\" name=\"SERVER\" value=\"" << ownAddress()
             << "\"><input type=\"hidden\" name=\"URL\" value=\"" << to << "\">";
    if (!visitor.formKey.empty()) html << "<input type=\"hidden\" name=\"$KEY\" value=\"" << visitor.formKey << "\">";
}

// ---- The frame -----------------------------------------------------------------------------------------------------

void HtPage::head(const std::string& title)
{
    html << "<!DOCTYPE html>\n<html lang=\"en\"><head><meta charset=\"utf-8\">"
            "<meta name=\"viewport\" content=\"width=device-width,initial-scale=1\"><link rel=\"icon\" "
            "href=\"data:,\"><title>"
         << title << "</title>" << style << "</head>";
}

void HtPage::beginBare()
{
    isBegun = isBare = true;
    output.begin({});
    head(outGetMsgText(ID_MAIN_GROUP));
    html << "<body class=\"bare\">";
}

void HtPage::beginField(const std::string& label)
{
    fieldCount++;
    html << "<div class=\"field\"><label for=\"" << fieldId() << "\">" << label << "</label>";
}

void HtPage::share(const std::string& percent)
{
    html << "<span class=\"share\">" << percent
         << " %<meter max=\"100\" low=\"79.9\" high=\"90\" optimum=\"0\" value=\"" << percent << "\"></meter></span>";
}

void HtPage::endLive()
{
    html << "</div>";
    if (visitor.proxy.empty()) html << "<iframe hidden src=\"" << url("/RENEWAL") << "\"></iframe>";
}

void HtPage::begin(const std::string& title, const HtAnswer& answer)
{
    if (std::exchange(isBegun, true)) {
        html << "<h2>" << title << "</h2>";
        return;
    }
    output.begin(answer);
    head(title + " - " + admGetServerName());
    html << "<body>";
    banner();
    const bool isAlone = visitor.administrator().empty() || visitor.mustChangePassword();
    if (!isAlone) trail();
    html << "<div class=\"columns\">";
    if (isAlone)
        html << "<main class=\"alone\">";
    else {
        tree();
        html << "<main>";
    }
    html << "<h1>" << title << "</h1>";
}

// Writes links to the places above the page.
void HtPage::trail()
{
    TmTxn txn(HERE);
    if (at.path.size() < 2) return;
    html << "<nav class=\"trail\">";
    for (std::size_t left = at.path.size() - 1; left > 0; left--) {
        const HtContext above = at.without(left);
        std::string title = above.last()->name;
        IdGroup group;
        IdClass ofClass;
        if (above.endsIn(HtType::group) && idGetGroup(txn, title, group) == tbOk) title = idTitle(group.title, title);
        if (above.endsIn(HtType::ofClass) && idClassQuery(txn, title, ofClass) == tbOk)
            title = idTitle(ofClass.title, title);
        link(above, title);
        if (left > 1) html << " / ";
    }
    html << "</nav>";
}

void HtPage::banner()
{
    html << "<header><a class=\"name\" href=\"" << url("/") << "\">" << ID_MAIN_GROUP << "</a><span class=\"who\">";
    if (visitor.administrator().empty()) {
        html << admGetServerName() << "</span></header>";
        return;
    }
    html << outGetMsgText(HT_BANNER_MESSAGE, admGetServerName(), visitor.administrator()) << "</span>";
    if (!visitor.mustChangePassword()) {
        link(url("/COMMAND"), outGetMsgText(HT_COMMAND));
        link(url("/HELP"), outGetMsgText(HT_HELP));
        link(url("/PWCHANGEFORM"), outGetMsgText(HT_PASSWORD));
        link(url("/about"), outGetMsgText(HT_ABOUT));
    }
    link(url("/LOGOFF"), outGetMsgText(HT_LOGOFF));
    html << "</header>";
}

// ---- The navigation tree -------------------------------------------------------------------------------------------

namespace
{
class Tree
{
public:
    Tree(HtPage& page, TmTxnDesc* txn) : page(page), txn(txn) {}
    void write(const HtContext& above, std::string_view group, std::size_t depth);

private:
    bool isOnPath(const HtContext& place, const IdEntry& entry) const;
    void writeEntry(const HtContext& above, const IdEntry& entry, std::size_t depth);

    HtPage& page;
    TmTxnDesc* const txn;
};
} // namespace

// Whether the page is at this entry of the tree, or below it. Paths can begin with a class, without its group.
bool Tree::isOnPath(const HtContext& place, const IdEntry& entry) const
{
    const std::string here = htContextToUrl(page.at) + "/";
    if (here.starts_with(htContextToUrl(place) + "/")) return true;
    const auto isFirst = [this](const IdEntry& one) {
        return one.type == IdMember::ofClass && !page.at.path.empty() && page.at.path.front().name == one.name &&
               page.at.path.front().type == HtType::ofClass;
    };
    std::vector<IdEntry> members;
    if (entry.type == IdMember::group && idGetGroupMembers(txn, entry.name, members) != tbOk) return false;
    return isFirst(entry) || std::any_of(members.begin(), members.end(), isFirst);
}

void Tree::writeEntry(const HtContext& above, const IdEntry& entry, std::size_t depth)
{
    static constexpr HtType types[] = {HtType::group, HtType::ofClass, HtType::task};
    const HtContext place = above.with(types[static_cast<int>(entry.type)], entry.name);
    const std::string title = idTitle(entry.title, entry.name);
    page.html << "<li>";
    if (entry.type == IdMember::group) {
        if (isOnPath(place, entry))
            page.html << "<details open><summary>";
        else
            page.html << "<details><summary>";
        page.html << title << "</summary>";
        write(place, entry.name, depth + 1);
        page.html << "</details>";
    } else if (isOnPath(place, entry))
        page.html << "<a class=\"here\" href=\"" << page.url(place) << "\">" << title << "</a>";
    else
        page.link(place, title);
    page.html << "</li>";
}

// A group can be defined to contain itself.
void Tree::write(const HtContext& above, std::string_view group, std::size_t depth)
{
    constexpr std::size_t deepest = 5;
    std::vector<IdEntry> members;
    if (depth > deepest || idGetGroupMembers(txn, group, members) != tbOk) return;
    page.html << "<ul>";
    for (const IdEntry& member : members) writeEntry(above, member, depth);
    page.html << "</ul>";
}

void HtPage::tree()
{
    TmTxn txn(HERE);
    html << "<nav class=\"tree\">";
    Tree(*this, txn).write({}, idMainGroup, 0);
    html << "</nav>";
}

// ---- Pages with a few words ----------------------------------------------------------------------------------------

void htMessagePage(HtPage& page, Message<> title, Message<> text, const char* status)
{
    page.begin(outGetMsgText(title), {status});
    page.paragraph(text);
    page.html << "<p><a class=\"button\" href=\"" << page.url("/") << "\">"
              << (page.visitor.administrator().empty() ? HT_SIGNON_HEADER : HT_MAIN) << "</a></p>";
}

void ht404Page(HtPage& page) { htMessagePage(page, HT_NOT_FOUND, HT_NOT_FOUND_INFO, "404 Not Found"); }

void htErrorPage(HtPage& page, bool isMissing)
{
    if (isMissing) return ht404Page(page);
    if (page.hasBegun())
        page.html << "<p class=\"failed\">" << HT_ERROR_INFO << "</p>";
    else
        htMessagePage(page, HT_SERVER_ERROR, HT_ERROR_INFO, "500 Internal Server Error");
}

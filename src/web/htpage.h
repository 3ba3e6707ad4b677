// The frame of pages: what stands above and beside their contents.
//
//     HtPage page(output, visitor, context);
//     page.begin(outGetMsgText(HT_OUTPUT));
//     page.html << "<p>" << text << "</p>";
//
// The destructor ends the page.
#pragma once

#include "db/tm.h"
#include "web/htauth.h"
#include "web/htcontext.h"
#include "web/html.h"

struct SmSession;

struct HtAnswer { // for the headers that precede the page
    const char* status = "200 OK";
    std::string location{};
    std::string cookie{};
    bool leadsToServers = false; // forms of the page can lead to other servers
    bool hasScript = false;      // the page has a script, and therefore no text from users
};

class HtOutput // to a browser, a web proxy, or the output of a command
{
public:
    virtual ~HtOutput() = default;
    virtual void begin(const HtAnswer& answer) = 0;
    virtual void send(std::string_view text) = 0;
    virtual void flush() {}
    virtual bool isEnciphered() const { return false; }
    virtual SmSession* session() { return nullptr; } // commands that the page runs end with this session
};

class HtPage
{
public:
    HtPage(HtOutput& output, const HtVisitor& visitor, HtContext at = {});
    ~HtPage();
    HtPage(const HtPage&) = delete;
    HtPage& operator=(const HtPage&) = delete;

    void begin(const std::string& title, const HtAnswer& answer = {}); // on a page that has begun: a new section
    void begin(Message<> title) { begin(outTextOf(title)); }
    void beginBare(); // for a frame within another page
    bool hasBegun() const { return isBegun; }

    std::string url(const HtContext& to, const HtView& view = {}) const { return url(htContextToUrl(to, view)); }
    std::string url(const std::string& path) const;
    void link(const std::string& to, const std::string& text); // `to`: from url(), or of another site
    void link(const HtContext& to, const std::string& text) { link(url(to), text); }
    // Begins a form, which "</form>" ends. `frame`: where the browser shows the answer.
    void beginForm(const std::string& path, const std::string& frame = "_self");
    void beginField(const std::string& label); // the caller writes the field, with fieldId() as its id
    std::string fieldId() const { return "f" + std::to_string(fieldCount); }
    void endField() { html << "</div>\n"; }
    void paragraph(Message<> text) { html << "<p>" << text << "</p>"; }
    void share(const std::string& percent);           // a percentage of used space, with a bar
    void beginLive() { html << "<div id=\"live\">"; } // a part that can update itself; at most one on a page
    void endLive();

    Html html;
    HtOutput& output;
    const HtVisitor& visitor;
    const HtContext at;
    const HtForm* typed = nullptr;

private:
    static std::string outTextOf(Message<> message);
    void head(const std::string& title);
    void banner();
    void trail();
    void tree();

    bool isBegun = false, isBare = false;
    int fieldCount = 0;
};

// Pages with a short text and a button to go on. On a page that has begun, htErrorPage only adds its text.
void htMessagePage(HtPage& page, Message<> title, Message<> text, const char* status = "200 OK");
void ht404Page(HtPage& page);
void htErrorPage(HtPage& page, bool isMissing = false);

std::string idTitle(std::uint32_t message, std::string_view otherwise);

// The frame of all pages: what is above, beside and below that of which a page tells.
//
//     HtPage page(output, visitor, context);
//     page.begin(outGetMsgText(HT_OUTPUT));
//     page.html << "<p>" << text << "</p>";
//
// A page ends when it goes. It has no scripts and needs nothing from elsewhere.
#pragma once

#include "db/tm.h"
#include "web/htauth.h"
#include "web/htcontext.h"
#include "web/html.h"

struct SESSDESC;

struct HtAnswer { // what a browser is told besides the page
    const char* status = "200 OK";
    std::string location{}; // where it shall go
    std::string cookie{};
    bool leadsToServers = false; // forms of the page do; browsers are told where those may lead
    bool hasScript = false;      // and no text of anybody
};

class HtOutput // where the page goes: to a browser, or into the output of a command
{
public:
    virtual ~HtOutput() = default;
    virtual void begin(const HtAnswer& answer) = 0;
    virtual void send(std::string_view text) = 0;
    virtual void flush() {}
    virtual bool isEnciphered() const { return false; }
    virtual SESSDESC* session() { return nullptr; } // whose end ends what is done for the page
};

class HtPage
{
public:
    HtPage(HtOutput& output, const HtVisitor& visitor, HtContext at = {});
    ~HtPage();
    HtPage(const HtPage&) = delete;
    HtPage& operator=(const HtPage&) = delete;

    void begin(const std::string& title, const HtAnswer& answer = {}); // of one that has begun: a part of it
    void begin(Message<> title) { begin(outTextOf(title)); }
    void beginBare(const HtAnswer& answer = {}); // inside another page
    bool hasBegun() const { return isBegun; }

    std::string url(const HtContext& context) const { return url(HtContextToUrl(context)); }
    std::string url(const std::string& path) const;
    void link(const std::string& to, const std::string& text); // as it stands
    void link(const HtContext& to, const std::string& text) { link(url(to), text); }
    // For this path; "</form>" ends it. The answer comes in place of this page, or into a frame of it.
    void beginForm(const std::string& path, const std::string& frame = "_self");
    void beginField(const std::string& label); // the field itself has fieldId()
    std::string fieldId() const { return "f" + std::to_string(fieldCount); }
    void endField() { html << "</div>\n"; }
    void paragraph(Message<> text) { html << "<p>" << text << "</p>"; }
    void share(const std::string& percent);           // how full something is, which is bad when it is full
    void beginLive() { html << "<div id=\"live\">"; } // what changes by itself, once a page
    void endLive();

    Html html;
    HtOutput& output;
    const HtVisitor& visitor;
    const HtContext at;
    const HtForm* typed = nullptr; // what somebody has put into the page's form before

private:
    static std::string outTextOf(Message<> message);
    void head(const std::string& title);
    void banner();
    void trail();
    void tree();

    bool isBegun = false, isBare = false;
    int fieldCount = 0;
};

// Pages that only say something, with a button to go on.
void HtMessagePage(HtPage& page, Message<> title, Message<> text, const char* status = "200 OK");
void Ht404Page(HtPage& page);
void HtErrorPage(HtPage& page); // the cause has been told to the log

std::string idTitle(std::uint32_t message, std::string_view otherwise); // when there is none

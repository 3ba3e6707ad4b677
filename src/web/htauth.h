// The administrator who asks for a page. After a sign-on a browser shows a random cookie. Web proxies show a token made
// from the administrator's name and password instead.
#pragma once

#include <string>
#include <string_view>

#include "accounts/admin.h"

enum HtRc : int { // fixed
    htOk = 0,
    htSignedOff = 232, // a sign-on is needed
    htLocked = 233,
    htInternal = 235,
    htRefused = 236, // unknown administrator, or wrong password
    htTimedOut = 237,
    htNoLogSpace = 238,
    htNoDbSpace = 239,
    htNotNow = 240, // the administrator cannot sign on at present
    htTooManyTries = 241,
};

class HtVisitor
{
public:
    HtVisitor() = default;
    ~HtVisitor();
    HtVisitor(const HtVisitor&) = delete;
    HtVisitor& operator=(const HtVisitor&) = delete;

    static bool isKnown(std::string_view cookie); // there was a sign-on with the cookie, which may have ended
    [[nodiscard]] HtRc signOn(std::string_view name, std::string_view password);
    [[nodiscard]] HtRc admitCookie(std::string_view cookie);
    // Takes "/ADMIN/name/token" off the URL; htSignedOff: the token is missing or not valid.
    [[nodiscard]] HtRc admitToken(std::string& url);
    [[nodiscard]] HtRc changePassword(std::string_view password);
    void logOff();
    bool isCurrent() const; // the sign-on has not ended

    const std::string& administrator() const { return name; } // empty: there was no sign-on
    const std::string& managedBy() const { return manager; }  // the administrator's configuration manager; empty: none
    bool mustChangePassword() const { return isExpired; }
    bool isNew() const { return isAnnounced; } // the first request after a pause
    std::string makeCookie();                  // for a new sign-on; empty: it cannot be made
    [[nodiscard]] bool makeToken();            // sets `prefix` and `formKey`
    // "/ADMIN/name/token", which admits the administrator to a server with the same password. Empty: it cannot be made.
    std::string passTo(const std::string& server) const;

    std::string formKey; // in all forms of the pages; forms of other sites lack it
    std::string prefix;  // "/ADMIN/name/token", before all URLs on the pages; empty with a cookie
    std::string proxy;   // the URL of the web proxy, to which forms are sent; empty: there is none

private:
    [[nodiscard]] HtRc open(std::string_view administrator, AdminOpen& admin);
    void close();

    std::string name, manager, secret; // secret: the cookie
    Date since;
    bool isOpen = false, isExpired = false, isAnnounced = false;
};

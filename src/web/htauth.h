// Who asks for a page. A browser in which somebody has signed on shows a cookie that nobody can guess; what it stands
// for is known here alone, and ends after WEBAUTHTIMEOUT, at a log-off and with the administrator's password. Web
// proxies and other programs of the system show a token of his name and password instead.
#pragma once

#include <string>
#include <string_view>

#include "command/admadmin.h"

enum HtRc : int { // fixed
    htOk = 0,
    htSignedOff = 232, // he must sign on
    htLocked = 233,
    htExpired = 234, // his password, which he must change first
    htInternal = 235,
    htRefused = 236, // no such administrator, or not his password
    htTimedOut = 237,
    htNoLogSpace = 238,
    htNoDbSpace = 239,
    htNotNow = 240, // nobody can sign on
    htTooManyTries = 241,
};

class HtVisitor
{
public:
    HtVisitor() = default;
    ~HtVisitor();
    HtVisitor(const HtVisitor&) = delete;
    HtVisitor& operator=(const HtVisitor&) = delete;

    static bool isKnown(std::string_view cookie); // somebody has signed on with it, whatever has become of that
    [[nodiscard]] HtRc signOn(std::string_view name, std::string_view password);
    [[nodiscard]] HtRc admitCookie(std::string_view cookie);
    // Takes "/ADMIN/name/token" off the URL; htSignedOff when there is none, or none that is good.
    [[nodiscard]] HtRc admitToken(std::string& url);
    [[nodiscard]] HtRc changePassword(std::string_view password);
    void logOff();
    bool isCurrent() const; // asked while a page lasts: nothing has ended the sign-on

    const std::string& administrator() const { return name; } // empty: nobody
    const std::string& managedBy() const { return manager; }  // the server on which he changes his password
    bool mustChangePassword() const { return isExpired; }
    bool isNew() const { return isAnnounced; } // asks for the first page since a while
    std::string makeCookie();                  // of a new sign-on; empty: the crypto library refuses
    [[nodiscard]] bool makeToken();            // the same for all URLs of a page
    // "/ADMIN/name/token", with which this server or another one admits him when he has the same password there. Empty:
    // none can be made.
    std::string passTo(const std::string& server) const;

    std::string formKey; // which the forms on his pages hold, and those of other sites lack
    std::string prefix;  // of all URLs on his pages: "/ADMIN/name/token"
    std::string proxy;   // the URL of the web proxy, which gets all his requests; empty: there is none

private:
    [[nodiscard]] HtRc open(std::string_view administrator, AdminOpen& admin);
    void close();

    std::string name, manager, secret; // the cookie's
    Date since;
    bool isOpen = false, isExpired = false, isAnnounced = false;
};

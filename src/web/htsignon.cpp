// The pages on which somebody says who he is.
#include "command/admsettings.h"
#include "kernel/strings.h"
#include "messages/output.h"
#include "messages/web.h"
#include "output/outmsg.h"
#include "web/htpages.h"

static Message<> reasonText(HtRc reason)
{
    switch (reason) {
    case htLocked:
        return HT_LOCKED_INFO;
    case htRefused:
        return HT_BADPASS_MESSAGE;
    case htTimedOut:
        return HT_TIMED_OUT;
    case htNoLogSpace:
        return HT_NOLOGSPACE_MESSAGE;
    case htNoDbSpace:
        return HT_NODBSPACE_MESSAGE;
    case htNotNow:
        return HT_NOT_NOW;
    default:
        return HT_ERROR_INFO;
    }
}

static void passwordRow(HtPage& page, Message<> title, const std::string& name, const std::string& use)
{
    page.html << "<tr><th>" << title << "</th><td><input type=\"password\" name=\"" << name
              << "\" size=\"24\" maxlength=\"64\" required autocomplete=\"" << use << "\"></td></tr>";
}

void HtSignOnPage(HtOutput& output, const HtVisitor& visitor, HtRc reason, const std::string& returnTo)
{
    HtPage page(output, visitor);
    page.begin(HT_SIGNON_HEADER);
    if (reason != htOk && reason != htSignedOff) page.html << "<p class=\"failed\">" << reasonText(reason) << "</p>";
    page.beginForm("/SignOnPost", "_top"); // also from a frame
    page.html << "<input type=\"hidden\" name=\"$RETURN\" value=\"" << returnTo << "\"><table><tr><th>" << HT_USERID
              << "</th><td><input name=\"USERID\" size=\"24\" maxlength=\"64\" autofocus required "
                 "autocomplete=\"username\"></td></tr>";
    passwordRow(page, HT_PASSWORD, "PASSWORD", "current-password");
    page.html << "</table><p><button>" << HT_SIGNON_HEADER << "</button></p></form>";
}

static void signOnForProxy(HtOutput& output, HtVisitor& visitor, const HtForm& form)
{
    const HtRc rc = visitor.signOn(form.get("USERID"), form.get("PASSWORD"));
    if (rc != htOk || !visitor.makeToken()) return HtSignOnPage(output, visitor, rc ? rc : htInternal, "/");
    htProcessGetUrl(output, visitor, "/");
}

void HtServeProxy(HtOutput& output, HtVisitor& visitor, std::string url, const std::optional<std::string>& sent)
{
    const HtForm form(sent.value_or(""));
    if (sent && url == "/SignOnPost") return signOnForProxy(output, visitor, form);
    if (const HtRc rc = visitor.admitToken(url)) return HtSignOnPage(output, visitor, rc, "/");
    if (strUpper(url) == "/LOGOFF") {
        visitor.logOff();
        return HtSignOnPage(output, visitor, htOk, "/");
    }
    if (sent) return htProcessPost(output, visitor, url, form);
    htProcessGetUrl(output, visitor, url);
}

void HtNewPasswordForm(HtOutput& output, const HtVisitor& visitor, const std::string& fault)
{
    HtPage page(output, visitor);
    page.begin(HT_NEW_PW);
    if (!fault.empty()) page.html << "<p class=\"failed\">" << fault << "</p>";
    page.paragraph(visitor.mustChangePassword() ? HT_PASSWORD_EXPIRED_MSG : HT_PW_CHANGE_MESSAGE);
    page.beginForm("/NEWPASSWORD");
    page.html << "<table>";
    passwordRow(page, HT_NEW_PW, "NEWPW", "new-password");
    passwordRow(page, HT_NEW_PW1, "NEWPW1", "new-password");
    page.html << "</table><p><button>" << HT_SUBMIT << "</button></p></form>";
}

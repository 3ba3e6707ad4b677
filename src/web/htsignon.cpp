#include "kernel/strings.h"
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
    case htTooManyTries:
        return HT_TOO_MANY_TRIES;
    default:
        return HT_ERROR_INFO;
    }
}

static void passwordField(HtPage& page, Message<> title, const std::string& name, const std::string& use)
{
    page.beginField(outGetMsgText(title));
    page.html << "<input id=\"" << page.fieldId() << "\" type=\"password\" name=\"" << name
              << "\" size=\"24\" maxlength=\"64\" required autocomplete=\"" << use << "\">";
    page.endField();
}

void htSignOnPage(HtOutput& output, const HtVisitor& visitor, HtRc reason, const std::string& returnTo,
                  const std::string& sent)
{
    HtPage page(output, visitor);
    page.begin(HT_SIGNON_HEADER);
    if (reason != htOk && reason != htSignedOff) page.html << "<p class=\"failed\">" << reasonText(reason) << "</p>";
    page.beginForm("/SignOnPost", "_top");
    page.html << "<input type=\"hidden\" name=\"$RETURN\" value=\"" << returnTo
              << "\"><input type=\"hidden\" name=\"$SENT\" value=\"" << sent << "\">";
    page.beginField(outGetMsgText(HT_USERID));
    page.html << "<input id=\"" << page.fieldId()
              << "\" name=\"USERID\" size=\"24\" maxlength=\"64\" autofocus required autocomplete=\"username\">";
    page.endField();
    passwordField(page, HT_PASSWORD, "PASSWORD", "current-password");
    page.html << "<p><button>" << HT_SIGNON_HEADER << "</button></p></form>";
}

static void signOnForProxy(HtOutput& output, HtVisitor& visitor, const HtForm& form)
{
    const HtRc rc = visitor.signOn(form.get("USERID"), form.get("PASSWORD"));
    const std::string waiting(form.get("$SENT"));
    if (rc != htOk || !visitor.makeToken()) return htSignOnPage(output, visitor, rc ? rc : htInternal, "/", waiting);
    if (!waiting.empty() && !visitor.mustChangePassword()) return htResumeForm(output, visitor, HtForm(waiting));
    htProcessGetUrl(output, visitor, "/");
}

void htServeProxy(HtOutput& output, HtVisitor& visitor, std::string url, const std::optional<std::string>& sent)
{
    const HtForm form(sent.value_or(""));
    if (sent && url == "/SignOnPost") return signOnForProxy(output, visitor, form);
    if (const HtRc rc = visitor.admitToken(url)) return htSignOnPage(output, visitor, rc, "/", form.kept());
    if (strUpper(url) == "/LOGOFF") {
        visitor.logOff();
        return htSignOnPage(output, visitor, htOk, "/");
    }
    if (sent) return htProcessPost(output, visitor, url, form);
    htProcessGetUrl(output, visitor, url);
}

void htNewPasswordForm(HtOutput& output, const HtVisitor& visitor, const std::string& fault)
{
    HtPage page(output, visitor);
    page.begin(HT_NEW_PW);
    if (!fault.empty()) page.html << "<p class=\"failed\">" << fault << "</p>";
    page.paragraph(visitor.mustChangePassword() ? HT_PASSWORD_EXPIRED_MSG : HT_PW_CHANGE_MESSAGE);
    page.beginForm("/NEWPASSWORD");
    passwordField(page, HT_NEW_PW, "NEWPW", "new-password");
    passwordField(page, HT_NEW_PW1, "NEWPW1", "new-password");
    page.html << "<p><button>" << HT_SUBMIT << "</button></p></form>";
}

// The pages of the web interface. Each writes itself, also when it fails.
#pragma once

#include "web/htpage.h"
#include "web/id.h"

// With the name of the object, as people know it: "Delete: /home".
std::string HtTitleFor(std::string title, const std::string& object);

// What the path names last: a group, a class, an object, an operation or a task.
void HtElementPage(HtPage& page);
void HtOperationPage(HtPage& page, tmTxnDesc* txn);
void HtTaskPage(HtPage& page, tmTxnDesc* txn);
// Of a table. It shows when there is no value, or one that needs a person. The kind is for the style sheet.
void HtBeginCell(HtPage& page, std::string_view value, std::string_view kind = "text");
void HtDashboard(HtPage& page, tmTxnDesc* txn); // a part of the first page

// The form of one or several commands. Its fields are what HtBuildCommands makes them of.
void GenerateForm(HtPage& page, const std::vector<IdField>& fields, const HtContext& returnTo,
                  const std::string& button);

struct HtCommands {
    std::vector<std::string> lines;
    std::string returnTo; // the path of a page
    bool isCancelled = false;
};
HtCommands HtBuildCommands(const HtForm& form);
// What they say comes into the page while they run. Several are one change: all of them count, or none. False: failed.
bool HtRunCommands(HtPage& page, const std::vector<std::string>& commands);
void HtShowQuery(HtPage& page, const std::string& command); // of the page itself, which nobody has typed
void HtWriteSaid(HtPage& page, std::string_view text);      // with links to the explanations of its messages

// What a browser asks for once it is known who asks. The path has lost the proof of that.
void htProcessGetUrl(HtOutput& output, const HtVisitor& visitor, const std::string& path);
void htProcessPost(HtOutput& output, HtVisitor& visitor, const std::string& path, const HtForm& form);

// Before that.
void HtSignOnPage(HtOutput& output, const HtVisitor& visitor, HtRc reason, const std::string& returnTo,
                  const std::string& sent = {}); // a form that has to wait for that
// Then he gets it back, to send it again.
void HtResumeForm(HtOutput& output, const HtVisitor& visitor, const HtForm& form, const std::string& cookie = {});
void HtNewPasswordForm(HtOutput& output, const HtVisitor& visitor, const std::string& fault = {});

// For a web proxy, whose URLs prove who asks, and not its own sign-on. `sent`: what a form has sent.
void HtServeProxy(HtOutput& output, HtVisitor& visitor, std::string url, const std::optional<std::string>& sent);

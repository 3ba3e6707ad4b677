// The pages of the web interface.
#pragma once

#include "web/htpage.h"
#include "web/id.h"

// A title with the object's name: "Delete: /home".
std::string HtTitleFor(std::string title, const std::string& object);

// Write the page for the last element of `page.at`.
void HtElementPage(HtPage& page);
void HtOperationPage(HtPage& page, tmTxnDesc* txn);
void HtTaskPage(HtPage& page, tmTxnDesc* txn);
// Begins a cell. Its style marks values that are missing or need attention.
void HtBeginCell(HtPage& page, std::string_view value, std::string_view kind = "text");
void HtWriteHelp(HtPage& page, std::string file); // a link to it; empty: none
void HtWriteEntries(HtPage& page, const HtContext& above, const std::vector<IdEntry>& entries);
void HtWriteSearch(HtPage& page, const IdObjects& objects);
// On the page of a task, each object leads to the task for it.
void HtListObjects(HtPage& page, const std::string& ofClass, const IdObjects& objects,
                   const std::optional<IdClassOp>& operation = {});
void HtDashboard(HtPage& page, tmTxnDesc* txn); // a part of the first page

// The form of one or several commands, which HtBuildCommands makes from its fields.
void GenerateForm(HtPage& page, const std::vector<IdField>& fields, const HtContext& returnTo,
                  const std::string& button);

struct HtCommands {
    std::vector<std::string> lines;
    std::string returnTo;
    bool isCancelled = false;
};
HtCommands HtBuildCommands(const HtForm& form);
// Runs commands, and writes their output into the page. Several commands are one transaction. False: failed.
bool HtRunCommands(HtPage& page, const std::vector<std::string>& commands);
void HtShowQuery(HtPage& page, const std::string& command); // a query that belongs to the page, not typed by a user
void HtWriteMessages(HtPage& page, std::string_view text);

// Answer requests of an administrator who has signed on. "/ADMIN/name/token" is no longer part of `path`.
void htProcessGetUrl(HtOutput& output, const HtVisitor& visitor, const std::string& path);
void htProcessPost(HtOutput& output, HtVisitor& visitor, const std::string& path, const HtForm& form);

void HtSignOnPage(HtOutput& output, const HtVisitor& visitor, HtRc reason, const std::string& returnTo,
                  const std::string& sent = {}); // a form that was sent without a sign-on
// Shows a form again whose commands were not run.
void HtResumeForm(HtOutput& output, const HtVisitor& visitor, const HtForm& form, const std::string& cookie = {});
void HtNewPasswordForm(HtOutput& output, const HtVisitor& visitor, const std::string& fault = {});

// Serves a web proxy. The token in the URL identifies the administrator. `sent`: form fields.
void HtServeProxy(HtOutput& output, HtVisitor& visitor, std::string url, const std::optional<std::string>& sent);

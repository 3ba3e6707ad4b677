// The pages of the web interface.
#pragma once

#include "web/htpage.h"
#include "web/id.h"

// A title with the object's name: "Delete: /home".
std::string htTitleFor(std::string title, const std::string& object);

// Write the page for the last element of `page.at`.
void htElementPage(HtPage& page);
void htOperationPage(HtPage& page, TmTxnDesc* txn);
void htTaskPage(HtPage& page, TmTxnDesc* txn);
// Begins a cell. Its style marks values that are missing or need attention.
void htBeginCell(HtPage& page, std::string_view value, std::string_view kind = "text");
void htWriteHelp(HtPage& page, std::string file); // a link to it; empty: none
void htWriteEntries(HtPage& page, const HtContext& above, const std::vector<IdEntry>& entries);
void htWriteSearch(HtPage& page, const IdObjects& objects);
// On the page of a task, each object leads to the task for it.
void htListObjects(HtPage& page, const std::string& ofClass, const IdObjects& objects,
                   const std::optional<IdClassOp>& operation = {});
void htDashboard(HtPage& page, TmTxnDesc* txn); // a part of the first page

// The form of one or several commands, which htBuildCommands makes from its fields.
void generateForm(HtPage& page, const std::vector<IdField>& fields, const HtContext& returnTo,
                  const std::string& button);

struct HtCommands {
    std::vector<std::string> lines;
    std::string returnTo;
    bool isCancelled = false;
};
HtCommands htBuildCommands(const HtForm& form);
void htShowQuery(HtPage& page, const std::string& command); // a query that belongs to the page, not typed by a user
void htWriteMessages(HtPage& page, std::string_view text);

// Answer requests of an administrator who has signed on. "/ADMIN/name/token" is no longer part of `path`.
void htProcessGetUrl(HtOutput& output, const HtVisitor& visitor, const std::string& path);
void htProcessPost(HtOutput& output, HtVisitor& visitor, const std::string& path, const HtForm& form);

void htSignOnPage(HtOutput& output, const HtVisitor& visitor, HtRc reason, const std::string& returnTo,
                  const std::string& sent = {}); // a form that was sent without a sign-on
// Shows a form again whose commands were not run.
void htResumeForm(HtOutput& output, const HtVisitor& visitor, const HtForm& form, const std::string& cookie = {});
void htNewPasswordForm(HtOutput& output, const HtVisitor& visitor, const std::string& fault = {});

// Serves a web proxy. The token in the URL identifies the administrator. `sent`: form fields.
void htServeProxy(HtOutput& output, HtVisitor& visitor, std::string url, const std::optional<std::string>& sent);

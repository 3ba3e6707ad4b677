// PREPARE as a whole: the stanzas in their order, and the file.
#include "drm/drmprepare.h"

#include <algorithm>
#include <cerrno>

#include "accounts/serverdate.h"
#include "accounts/settings.h"
#include "drm/drmplan.h"
#include "drm/drmremote.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "messages/drm.h"
#include "messages/export.h"
#include "platform/file.h"

// ---- Progress ------------------------------------------------------------------------------------------------------

std::string DrmPrParms::text()
{
    if (isCancelled()) return outGetMsgText(DRM_CANCEL_IN_PROGRESS);
    const Locked lock(mutex);
    // The count rises with each call of setStanza, so 0 means that no stanza has begun. An empty
    // name with a count above 0 is the state that writeStanzas leaves behind after its last
    // stanza, while the plan is being stored.
    if (stanzaCount == 0) return outGetMsgText(DRM_PREPARE_PROC_STATUS1, 0);
    if (stanza.empty()) return outGetMsgText(DRM_PREPARE_PROC_STATUS3);
    return outGetMsgText(DRM_PREPARE_PROC_STATUS2, stanzaCount, stanza);
}

// The result is false once the process is cancelled, so a caller that tests it stops at the border
// between two stanzas. The closing call with an empty name is counted too.
bool DrmPrParms::setStanza(const std::string& name)
{
    const Locked lock(mutex);
    stanza = name;
    stanzaCount++;
    return !isCancelled();
}

// ---- Names ---------------------------------------------------------------------------------------------------------

static std::string join(const std::string& prefix, const std::string& name)
{
    // A prefix that ends with a slash is a folder and takes the name as it is; otherwise the
    // prefix is the start of a file name: "/a/" and "x" give "/a/x", but "/a/b" and "x" give
    // "/a/b.x".
    return prefix + (prefix.ends_with('/') ? "" : ".") + name;
}

// The absolute path of a prefix. An empty prefix means the server's folder.
static std::string qualify(const std::string& prefix)
{
    const bool isFolder = prefix.empty() || prefix == "." || prefix.ends_with('/');
    const bool isQualified = prefix == "." || pkIsQualifiedPath(prefix);
    const std::string path = pkFullPathName(isQualified ? prefix : psGetInstancePath() + prefix);
    // join and the search for old plans tell a folder from the start of a file name by the last
    // slash, so it is put back if the full path has come without it.
    return path + (isFolder && !path.ends_with('/') ? "/" : "");
}

// The fields have fixed widths with leading zeros, 15 characters in all, so comparing two stamps
// as text compares their times. removeOld depends on both the length and this order.
std::string drmPrStamp(const Date& date)
{
    return strFormat("%04d%02d%02d.%02d%02d%02d", date.fullYear(), date.month, date.day, date.hour, date.minute,
                     date.second);
}

// ---- Stanzas -------------------------------------------------------------------------------------------------------

template <const Message<>& name> static DrmPrRc copyInstructions(DrmPlan& plan, TmTxnDesc*, std::string& body)
{
    // The text comes from a file that is named after the stanza itself, behind the prefix for
    // instructions. Being a template lets one function serve several rows of the table, each with
    // its own message.
    const std::string file = join(plan.instructionsPrefix, outGetMsgText(name));
    const int error = fileReadAll(file, body);
    if (!error) return drmPrOk;
    const bool isExpected = name.number == DRM_REC_INST_000.number; // people need no further files
    // A missing file is reported for DRM_REC_INST_000 alone; any other error, such as a refused
    // access, is reported for every one of these stanzas. In both cases the stanza is left out and
    // the plan goes on.
    if (isExpected || error != ENOENT) plan.parms.tell(DRM_INSTR_FILE_NOT_FOUND, file, fileErrorText(error));
    return drmPrNothing;
}

namespace
{
enum class StanzaKind { text, macro, script };
// The values are bits, so gaps is gapBefore and gapAfter together, and framed tests each side by
// itself.
enum Frame : unsigned { tight = 0, gapBefore = 1, gapAfter = 2, gaps = 3 }; // empty lines around the body

// The kind decides the suffix of the stanza's name, and through it the file extension that the
// split command gives to the stanza.
struct StanzaRow {
    Message<> name;
    StanzaKind kind;
    Frame frame;
    DrmStanzaWriter* write; // null: the table of contents
};
// The stanzas in the order of the plan.
constexpr StanzaRow stanzas[] = {
    {DRM_PLAN_DESC_000, StanzaKind::text, gapBefore, drmPrDescription},
    {DRM_TABLE_CONT_000, StanzaKind::text, gaps, nullptr},
    {DRM_SVREQ_000, StanzaKind::text, gapBefore, drmPrRequirements},
    {DRM_REC_INST_000, StanzaKind::text, gaps, copyInstructions<DRM_REC_INST_000>},
    {DRM_REC_INST_001, StanzaKind::text, gaps, copyInstructions<DRM_REC_INST_001>},
    {DRM_REC_INST_002, StanzaKind::text, gaps, copyInstructions<DRM_REC_INST_002>},
    {DRM_REC_INST_003, StanzaKind::text, gaps, copyInstructions<DRM_REC_INST_003>},
    {DRM_REC_INST_004, StanzaKind::text, gaps, copyInstructions<DRM_REC_INST_004>},
    {DRM_REC_VOLS_REQ_000, StanzaKind::text, gapBefore, drmPrRequiredVolumes},
    {DRM_REC_DEVS_REQ_000, StanzaKind::text, gapBefore, drmPrRequiredDevices},
    {DRM_SCR_DISASTER_MODE_000, StanzaKind::script, gapBefore, drmPrDisasterScript},
    {DRM_SCR_NORMAL_MODE_000, StanzaKind::script, gapBefore, drmPrNormalScript},
    {DRM_LOG_VOLS_000, StanzaKind::text, tight, drmPrLogVolumes},
    {DRM_DB_VOLS_000, StanzaKind::text, tight, drmPrDbVolumes},
    {DRM_LOG_DB_VOLS_001, StanzaKind::script, gaps, drmPrInstallScript},
    {DRM_CPY_STGPOOL_000, StanzaKind::macro, gaps, drmPrCopiesAvailable},
    {DRM_CPY_STGPOOL_001, StanzaKind::macro, gaps, drmPrCopiesDestroyed},
    {DRM_PRVOLS_DEST_000, StanzaKind::macro, gapBefore, drmPrPrimaryDestroyed},
    {DRM_PRVOLS_REPL_001, StanzaKind::script, gaps, drmPrReplacementFiles},
    {DRM_PRVOLS_REPL_000, StanzaKind::macro, gaps, drmPrReplacements},
    {DRM_STGPOOL_REST_000, StanzaKind::macro, gaps, drmPrRestorePools},
    {DRM_VOLHIST_FILE_000, StanzaKind::text, gaps, drmPrVolHistory},
    {DRM_DEVCONF_FILE_000, StanzaKind::text, gaps, drmPrDevConfig},
    {DRM_ZORUZEV_OPT_000, StanzaKind::text, gapBefore, drmPrOptions},
    {DRM_MACH_GEN_INFO_000, StanzaKind::text, gaps, drmPrMachine},
    {DRM_MACH_REC_INST_000, StanzaKind::text, gaps, drmPrMachineInstructions},
    {DRM_MACH_CHAR_000, StanzaKind::text, gaps, drmPrMachineCharacteristics},
    {DRM_MACH_REC_MEDIA_000, StanzaKind::text, gapBefore, drmPrMachineMedia},
};

struct Stanza {
    const StanzaRow* row;
    std::string body{};
};
} // namespace

static std::string nameOf(const StanzaRow& row)
{
    std::string name = outGetMsgText(row.name);
    if (row.kind == StanzaKind::macro) name += outGetMsgText(DRM_PlStType_000);
    if (row.kind == StanzaKind::script) name += outGetMsgText(DRM_PlStType_001);
    return name;
}

static std::string framed(const Stanza& stanza)
{
    const std::string name = nameOf(*stanza.row);
    std::string text = outGetMsgText(DRM_Start_Stanza, name) + "\n";
    if (stanza.row->frame & gapBefore) text += "\n";
    text += stanza.body;
    // Without this line break, the end line would be glued to the last line of a body that lacks
    // one. An empty body needs none, as the text then ends with the start line's own break.
    if (!text.ends_with('\n')) text += "\n";
    if (stanza.row->frame & gapAfter) text += "\n";
    return text + outGetMsgText(DRM_End_Stanza, name) + "\n\n" + drmSeparator() + "\n\n";
}

// The command that makes a file of each stanza, named as the scripts expect. umask protects the passwords in the files.
static std::string splitPlanCommand(const DrmPlan& plan, const std::string& file)
{
    // A "begin" line counts only while no file is open, and an "end" line only if its name fits,
    // so similar lines inside a body are copied as text. Neither border line gets into the file:
    // "begin X macro" sends what follows to the base plus "X.MAC", until "end X". The plan is
    // named without its folder, so the command has to run where the plan lies.
    return "umask 077; awk -v p=" + drmPrQuote(plan.fileBase()) +
           R"( '!f && $1 == "begin" {n = $2; f = p n ($3 == "macro" ? ".MAC" : $3 == "script" ? ".CMD" : ""); next} )"
           R"($1 == "end" && $2 == n {f = ""} f {print >f}' )" +
           drmPrQuote(file.substr(file.rfind('/') + 1));
}

// Runs after all other stanzas are made, because it lists just those that have made it into the
// plan. It takes for granted that the description is at index 0 and the table itself at index 1,
// so the first two rows must keep their places and the description must not be left out.
static void psDrmWriteTableOfContents(const DrmPlan& plan, std::vector<Stanza>& all, const std::string& file)
{
    std::string text = nameOf(*all[0].row) + "\n" + nameOf(*all[1].row) + "\n\n" +
                       outGetMsgText(DRM_TABLE_CONT_001, splitPlanCommand(plan, file)) + "\n";
    for (std::size_t i = 2; i < all.size(); i++) {
        // The heading belongs to the stanza that drmPrMachine writes; if that stanza was left out,
        // the heading is missing too.
        if (all[i].row->write == drmPrMachine) text += "\n" + outGetMsgText(DRM_TABLE_CONT_002) + "\n";
        text += "  " + nameOf(*all[i].row) + "\n";
    }
    all[1].body = text;
}

// ---- The run -------------------------------------------------------------------------------------------------------

static DrmPrRc findMachine(DrmPlan& plan)
{
    TmTxn txn(HERE);
    if (drmLockUniverse(txn, LockMode::shared) != lockGranted) return drmPrLockConflict;
    TbRc rc;
    for (const Machine& machine : machines.scan(txn, rc)) {
        if (!machine.holdsServer) continue;
        // The scan goes on after the first hit in order to find a second one, which makes the
        // whole run fail instead of picking a machine by chance.
        if (plan.machine) {
            outDiagf(HERE, "Only one machine can be defined as containing this server.~");
            return drmPrFailed;
        }
        plan.machine = machine;
    }
    // The scan reports its errors through rc after the loop. Having no machine for this server is
    // no failure, and it is mentioned only if other machines are defined.
    if (rc)
        plan.parms.tell(DRM_QUERY_MACHINE_FAILED);
    else if (Machine any; !plan.machine && machines.first(txn, any) == tbOk)
        plan.parms.tell(DRM_MACH_NOT_DEFINED, admGetSettings().serverName);
    return rc ? drmPrTold : drmPrOk;
}

static DrmPrRc writeStanzas(DrmPlan& plan, const std::string& file, std::string& text)
{
    std::vector<Stanza> all;
    for (const StanzaRow& row : stanzas) {
        // Cancelling takes effect here, before the next stanza starts; a stanza that is being
        // written is not interrupted by this loop.
        if (!plan.parms.setStanza(outGetMsgText(row.name))) return drmPrCancelled;
        Stanza stanza{&row};
        // Every stanza has its own transaction, which goes out of scope before the next stanza
        // begins, so none spans the whole plan.
        TmTxn txn(HERE);
        const DrmPrRc rc = row.write ? row.write(plan, txn, stanza.body) : drmPrOk;
        // This test has to come before the next one, which would take a stanza without content for
        // a failure and end the plan.
        if (rc == drmPrNothing) continue;
        if (rc) return rc;
        all.push_back(std::move(stanza));
    }
    psDrmWriteTableOfContents(plan, all, file);
    for (const Stanza& stanza : all) text += framed(stanza);
    return plan.parms.setStanza("") ? drmPrOk : drmPrCancelled;
}

static DrmPrRc write(const DrmPrParms& parms, const std::string& file, const std::string& text)
{
    // fileReplace would overwrite a plan of the same name, which two runs within one second would
    // produce, so an existing file ends the run instead.
    if (fileExists(file)) {
        parms.tell(DRM_FILE_NAME_ALREADY_EXISTS, file);
        return drmPrTold;
    }
    const int error = fileReplace(file, text, filePrivate);
    if (!error) return drmPrOk;
    // These errors mean that the data could not be written; tellFailure has a message for them.
    // Other errors are told here with their reason, and drmPrTold keeps tellFailure from adding a
    // second cause.
    if (error == ENOSPC || error == EDQUOT || error == EIO || error == EFBIG) return drmPrWriteFailed;
    parms.tell(DRM_FILE_OPEN_ERROR, fileErrorText(error));
    return drmPrTold;
}

// Gives the cause, if it has not been told yet, and then the plan that could not be made.
// drmPrTold is not in the table, so it leads to the second message alone.
static void tellFailure(const DrmPrParms& parms, DrmPrRc rc, const std::string& file)
{
    static constexpr std::pair<DrmPrRc, Message<Text>> messages[] = {{drmPrLockConflict, ADM_CMD_LOCK_CONFLICT},
                                                                     {drmPrWriteFailed, DRM_FILE_WRITE_ERROR},
                                                                     {drmPrFailed, ADM_CMD_FAILED},
                                                                     {drmPrCancelled, XI_OP_CANCELLED}};
    for (const auto& [code, message] : messages)
        if (code == rc) parms.tell(message);
    if (parms.devClass)
        parms.tell(DRM_RPF_VV_CANNOT_BE_CREATED, parms.devClass->name);
    else
        parms.tell(DRM_PLAN_FILE_CANNOT_BE_CREATED, file);
}

// Reads the plan back from the other server into a file.
static void test(const DrmPrParms& parms, const std::string& name)
{
    std::string text;
    DrmPlanText plan([&text](std::string_view lines) { text += lines; }, {});
    SsRc rc = drmReadPlanThere(parms.devClass, name, plan);
    plan.end();
    if (!rc && fileReplace(psInInstance("testrest"), text, filePrivate)) rc = ssWriteFailed;
    // A failed test leaves a diagnostic message and nothing more: the plan is already stored, and
    // keep still reports success.
    if (rc) outDiagf(HERE, "Recovery plan %s could not be read again (%d).~", name.c_str(), rc);
}

// Deletes this server's old plans with the same prefix.
static void removeOld(const DrmPlan& plan)
{
    if (!admCheckServerDate()) return; // with a clock that is ahead, all other plans would seem old
    // The line break at the end makes the server's name match as a whole; otherwise server "A"
    // would also claim the plans of server "AB".
    const std::string ours = outGetMsgText(DRM_PLAN_DESC_001, admGetSettings().serverName) + "\n";
    // The earlier of the two dates counts, so a plan date ahead of the local date cannot make more
    // plans look old.
    const Date since = addDays(std::min(plan.date, localDate()), -static_cast<int>(plan.parms.settings.planDays));
    const std::string base = plan.fileBase(), oldest = base + drmPrStamp(since);
    std::vector<std::string> names;
    (void)folderList(folderOf(plan.prefix), names);
    for (const std::string& found : names) {
        // The name is cut to the length of a full plan name. If something was cut off, as with a
        // plan name plus a suffix, the entry is treated as the remainder of an unfinished write.
        const std::string name = found.substr(0, oldest.size()), file = folderOf(plan.prefix) + "/" + name;
        // A plan's name is the base plus exactly 15 digits and dots. Because of this fixed form,
        // the text comparison with the oldest stamp below is a comparison of times.
        const bool isPlan = name.starts_with(base) && name.size() == oldest.size() &&
                            name.find_first_not_of("0123456789.", base.size()) == name.npos;
        std::string start;
        if (!isPlan || name >= oldest) continue;
        if (found != name)
            fileRemoveUnfinished(file);
        else if (fileReadStart(file, start) == 0 && start.find(ours) != start.npos)
            (void)fileRemove(file);
    }
}

// Stores the plan on another server or in a file.
static DrmPrRc keep(const DrmPlan& plan, const std::string& file, const std::string& text)
{
    const DrmPrParms& parms = plan.parms;
    if (!parms.devClass || parms.keepsFile) {
        if (const DrmPrRc rc = write(parms, file, text)) return rc;
        parms.tell(DRM_PLANFILE_CREATED, file);
        // Old plans are removed only after the new one is in its file, so a failed run costs no
        // earlier plan.
        removeOld(plan);
    }
    if (!parms.devClass) return drmPrOk;
    std::string name;
    // When both copies are wanted, the file comes first and stays even if storing on the other
    // server fails, though the run then counts as failed.
    if (const DrmPrRc rc = drmPrStoreRPFInVirtualVol(plan, text, name)) return rc;
    parms.tell(DRM_RPF_CREATED_ON_TARGET, name, parms.devClass->name);
    if (parms.isTested) test(parms, name);
    return drmPrOk;
}

bool drmPrCreatePlanFile(DrmPrParms& parms)
{
    DrmPlan plan{parms, qualify(parms.settings.planPrefix), qualify(parms.settings.instructionsPrefix)};
    // The name is fixed before any stanza is written, because the table of contents quotes it in
    // the split command. The text grows in memory and reaches keep only if all stanzas succeeded.
    const std::string file = join(plan.prefix, drmPrStamp(plan.date));
    std::string text;
    DrmPrRc rc = findMachine(plan);
    if (!rc) rc = writeStanzas(plan, file, text);
    if (!rc) rc = keep(plan, file, text);
    if (rc) tellFailure(parms, rc, file);
    return !rc;
}

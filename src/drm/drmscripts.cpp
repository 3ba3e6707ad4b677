// The stanzas that bring the server itself back: the files that it starts with, its log and database, and the scripts.
#include "db/icvolhist.h"
#include "device/pvrclass.h"
#include "drm/drmplan.h"
#include "kernel/optionfile.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "log/lvm.h"
#include "messages/drm.h"
#include "platform/file.h"
#include "platform/filesystem.h"

std::string drmPrQuote(std::string_view text)
{
    std::string word = "'";
    for (const char one : text) word += one == '\'' ? std::string("'\\''") : std::string(1, one);
    return word + "'";
}

static std::string echo(std::string_view text) { return "echo " + drmPrQuote(strTrim(text)); }

// ---- Files ---------------------------------------------------------------------------------------------------------

static std::string firstOf(const std::vector<std::string>& files, const char* otherwise)
{
    return psInInstance(files.empty() ? otherwise : files.front());
}
static std::string historyFile() { return firstOf(options.volumeHistoryFiles.get(), "drmvolh.txt"); }
static std::string deviceFile() { return firstOf(options.deviceConfigFiles.get(), "drmdevc.txt"); }

DrmPrRc drmPrVolHistory(DrmPlan& plan, TmTxnDesc* txn, std::string& body)
{
    if (icMakeHistory(txn, body) == tbOk) return drmPrOk;
    plan.parms.tell(DRM_QUERY_VOLHIST_FAILED);
    return drmPrTold;
}

DrmPrRc drmPrDevConfig(DrmPlan& plan, TmTxnDesc*, std::string& body)
{
    body = plan.parms.deviceConfig();
    return drmPrOk;
}

// Options with which the server begins no work by itself until the second script has restored the storage pools.
static constexpr const char* restingOptions[] = {"DISABLESCHEDS YES", "EXPINTERVAL 0", "NOMIGRRECL"};

DrmPrRc drmPrOptions(DrmPlan& plan, TmTxnDesc*, std::string& body)
{
    if (fileReadAll(optFileName(), body)) plan.parms.tell(DRM_SERVOPT_FILE_NOT_FOUND, optFileName());
    if (!body.empty() && !body.ends_with('\n')) body += "\n";
    const std::string title = outGetMsgText(DRM_QVTERV_OPT_FILE_002);
    if (options.volumeHistoryFiles.get().empty()) body += title + "VOLHIST \"" + historyFile() + "\"\n";
    if (options.deviceConfigFiles.get().empty()) body += title + "DEVCONF \"" + deviceFile() + "\"\n";
    for (const char* const line : restingOptions) body += title + line + "\n";
    return drmPrOk;
}

// ---- Log and database ----------------------------------------------------------------------------------------------

// The volumes with their sizes in megabytes. Devices have the size 0.
static std::map<std::string, std::uint32_t> volumesOf(LvId logical)
{
    std::map<std::string, std::uint32_t> volumes;
    for (const LvmVolumeInfo& volume : lvmQueryVolumes(logical))
        for (const LvmVolumeInfo::Copy& copy : volume.copies) {
            if (copy.state != LvmCopyState::synced) continue;
            volumes[copy.name] = fileIsSpecial(copy.name) ? 0 : volume.definedPages / lvmPagesPerMB + 1;
            break;
        }
    return volumes;
}

static DrmPrRc list(LvId logical, std::string& body)
{
    for (const auto& [name, megabytes] : volumesOf(logical))
        body += "\"" + name + "\"" + (megabytes ? " " + std::to_string(megabytes) : "") + "\n";
    return drmPrOk;
}
DrmPrRc drmPrLogVolumes(DrmPlan&, TmTxnDesc*, std::string& body) { return list(lvLog, body); }
DrmPrRc drmPrDbVolumes(DrmPlan&, TmTxnDesc*, std::string& body) { return list(lvDb, body); }

// ---- Scripts -------------------------------------------------------------------------------------------------------

static std::string serverCommand()
{
    return drmPrQuote(psGetInstallPath() + "korbserver") + " -r " + drmPrQuote(psRegFileName()) + " -k " +
           drmPrQuote(psInstanceName());
}

static std::string fileOf(Message<> stanza, const char* ending = "")
{
    return "\"$plan\"" + outGetMsgText(stanza) + ending;
}

static std::string makeHead(const DrmPlan& plan)
{
    return "umask 077\n"
           "plan=$(cd \"$(dirname \"$0\")\" && pwd)/" +
           drmPrQuote(plan.fileBase()) +
           "\n"
           "home=" +
           drmPrQuote(psGetInstancePath()) +
           "\n"
           "korb() { " +
           serverCommand() + " \"$@\"; }\n";
}

static std::string endIf(const std::string& condition, std::string_view message)
{
    return "if " + condition + "; then\n    " + echo(message) + "\n    exit 1\nfi\n\n";
}

// The script ends if another process works with the server's files.
static std::string checkIdle()
{
    return endIf("[ -e \"$home\"korb.lock ] && ! flock -n \"$home\"korb.lock true",
                 outGetMsgText(DRM_SCR_DISASTER_MODE_016));
}

// Shell functions that run other stanzas as steps. Unknown volumes (2401, 2422) are no failure, nor are disks that are
// lost or away (1311, 8971), a configuration manager that was not heard (3166) or ports that another program uses (the
// others). rc is 1 after a failure, and 2 when only files were left that have no copy: then 1893 comes alone, without a
// copy that cannot be had (1255) or a restore that was cancelled (1236), got no drive (1243) or met another (1250).
static constexpr const char* steps =
    "rc=0\n"
    "step() {\n"
    "    log=$plan$1.LOG; shift\n"
    "    echo \"tail -f '$log' shows how far this step is.\"\n"
    "    \"$@\" >\"$log\" 2>&1; ended=$?; cat \"$log\"; return $ended\n"
    "}\n"
    "call() { step \"$1\" sh \"$plan$1.CMD\"; }\n"
    "errors() {\n"
    "    grep -oE '^KVQ([0-9]*[ES]|12(36|43|50|55)W)' \"$log\" |\n"
    "        grep -vE 'KVQ(1311|2422|3166|5434|8208|8224|8277|8281|8971)E' | sort -u\n"
    "}\n"
    "run() {\n"
    "    step \"$1\" korb RUNFILE \"$plan$1.MAC\"\n"
    "    case \"$? $(errors)\" in '0 '* | '1 KVQ2401E') ;; '1 KVQ1893E') rc=$((rc ? rc : 2)) ;; *) rc=1 ;; esac\n"
    "}\n";

static std::string run(Message<> title, Message<> macro)
{
    return outGetMsgText(title) + "run " + outGetMsgText(macro) + "\n\n";
}

// Takes these options out of the options file when all is restored that has copies. Only the comment before the options
// tells them from the site's own lines.
static std::string endRestCommands()
{
    const std::string title(strTrim(outGetMsgText(DRM_QVTERV_OPT_FILE_002)));
    std::string commands = "if [ $rc = 1 ]; then\n    " + echo(outGetMsgText(DRM_SCR_NORMAL_MODE_007)) + "\nelse\n";
    for (const char* const line : restingOptions)
        commands += "    sed -zi 's/" + title + "\\n" + line + "\\n//g' " + drmPrQuote(optFileName()) + "\n";
    return commands + "fi\n";
}

static std::string end(const std::string& success)
{
    return "[ $rc = 0 ] || " + echo(outGetMsgText(DRM_SCR_DISASTER_MODE_009)) + "\n" + success + "exit $rc\n";
}

DrmPrRc drmPrInstallScript(DrmPlan& plan, TmTxnDesc*, std::string& body)
{
    body = outGetMsgText(DRM_LOG_DB_VOLS_006) + makeHead(plan) + checkIdle() + outGetMsgText(DRM_LOG_DB_VOLS_007) +
           "aside() { [ ! -e \"$1\" ] || mv --backup=numbered \"$1\" \"$1.old\"; }\n"
           "aside \"$home\"zoruzev.dsk\n"
           "aside \"$home\"zoruzev.dsk.copy\n";
    std::string counts[2];
    for (const LvId logical : {lvLog, lvDb}) {
        const auto volumes = volumesOf(logical);
        counts[logical == lvDb] = std::to_string(volumes.size());
        for (const auto& [name, megabytes] : volumes) {
            if (megabytes) body += "aside " + drmPrQuote(name) + "\n";
            if (!fileExists(name)) plan.parms.tell(DRM_FILE_NOT_FOUND, name, DRM_LOG_DB_VOLS_001);
        }
    }
    body += outGetMsgText(DRM_LOG_DB_VOLS_008) + "korb FORMAT " + counts[0] + " FILE:" + fileOf(DRM_LOG_VOLS_000) +
            " " + counts[1] + " FILE:" + fileOf(DRM_DB_VOLS_000) + "\n";
    return drmPrOk;
}

static std::string putFiles()
{
    const auto put = [](Message<> stanza, const std::string& file) {
        return "put " + fileOf(stanza) + " " + drmPrQuote(file) + "\n";
    };
    return outGetMsgText(DRM_SCR_DISASTER_MODE_004) +
           "put() { folder \"$(dirname \"$2\")\" && cp --backup=numbered \"$1\" \"$2\" || exit 1; }\n" +
           put(DRM_ZORUZEV_OPT_000, optFileName()) + put(DRM_VOLHIST_FILE_000, historyFile()) +
           put(DRM_DEVCONF_FILE_000, deviceFile()) + "\n";
}

static std::string makeDirectories(const DrmPlan& plan)
{
    std::set<std::uint32_t> away; // classes on disks that are elsewhere: the server must not write in their places
    for (const DrmPrPool& pool : plan.copyPools)
        if (!pool.offsite.empty()) away.insert(pool.classId);
    for (const DrmPrPool& pool : plan.primaryPools) away.erase(pool.classId);
    std::string text = outGetMsgText(DRM_SCR_DISASTER_MODE_019);
    for (const DevClassPointer& one : pvrAllDevClasses())
        for (const std::string& directory : one->directories)
            if (!away.contains(one->id)) text += "folder " + drmPrQuote(directory) + "\n";
    for (const auto& files : {options.volumeHistoryFiles.get(), options.deviceConfigFiles.get()})
        for (const std::string& file : files) text += "folder \"$(dirname " + drmPrQuote(psInInstance(file)) + ")\"\n";
    return text + "folder \"$(dirname " + drmPrQuote(plan.prefix + "x") + ")\"\n\n";
}

// The command that restores the database. On disks it finds the newest backup, even if that was made after the plan.
static std::string restoreDatabase(const DrmPlan& plan)
{
    const std::string command =
        "korb RESTORE DB TODATE=TODAY SOURCE=" + std::string(plan.parms.isSnapshot ? "DBSNAPSHOT" : "DBBACKUP") +
        " DEVCLASS=" + plan.backupClass;
    if (!plan.backupClass.empty())
        return command + " || {\n    " + echo(outGetMsgText(DRM_SCR_DISASTER_MODE_014)) + "\n    exit 1\n}\n";
    return "# " + command + "\n" + echo(outGetMsgText(DRM_REC_VOLS_REQ_007)) + "\nexit 1\n";
}

DrmPrRc drmPrDisasterScript(DrmPlan& plan, TmTxnDesc*, std::string& body)
{
    const std::string key = drmPrQuote("[Server/" + psInstanceName() + "]"), registry = drmPrQuote(psRegFileName());
    body = outGetMsgText(DRM_SCR_DISASTER_MODE_001) + outGetMsgText(DRM_SCR_DISASTER_MODE_002) +
           outGetMsgText(DRM_SCR_DISASTER_MODE_003) + makeHead(plan) + steps + checkIdle() +
           outGetMsgText(DRM_SCR_DISASTER_MODE_020) +
           "folder() { (umask 022 && mkdir -pm 700 \"$1\"); } # the server's account must pass those above it\n"
           "folder \"$home\"\n"
           "grep -qsxF " +
           key + " " + registry + " || korb INSTALL PATH=\"$home\" || exit 1\n\n" + putFiles() + makeDirectories(plan) +
           outGetMsgText(DRM_SCR_DISASTER_MODE_006) + "if [ ! -e \"$home\"recovery.begun ]; then\n    call " +
           outGetMsgText(DRM_LOG_DB_VOLS_001) + " || exit 1\n    touch \"$home\"recovery.begun\nfi\n\n" +
           outGetMsgText(DRM_SCR_DISASTER_MODE_007) + restoreDatabase(plan) + "rm -f \"$home\"recovery.begun\n\n" +
           run(DRM_SCR_DISASTER_MODE_010, DRM_CPY_STGPOOL_000) + run(DRM_SCR_DISASTER_MODE_011, DRM_CPY_STGPOOL_001) +
           end(echo(outGetMsgText(DRM_SCR_DISASTER_MODE_008, serverCommand())) + "\n");
    return drmPrOk;
}

DrmPrRc drmPrNormalScript(DrmPlan& plan, TmTxnDesc*, std::string& body)
{
    std::string known; // these pools are not newer than the plan, even if people have taken out their lines
    for (const DrmPrPool& pool : plan.primaryPools) known += drmPrMarkLost(pool.name) + "\n";
    body = outGetMsgText(DRM_SCR_NORMAL_MODE_001) + outGetMsgText(DRM_SCR_NORMAL_MODE_002) +
           outGetMsgText(DRM_SCR_NORMAL_MODE_003) + makeHead(plan) + steps + checkIdle() +
           endIf("[ -e \"$home\"recovery.begun ]", // this file exists until the database is restored
                 outGetMsgText(DRM_SCR_NORMAL_MODE_009, psGetInstancePath() + "recovery.begun")) +
           outGetMsgText(DRM_SCR_NORMAL_MODE_004) + outGetMsgText(DRM_SCR_NORMAL_MODE_005) +
           "for round in 1 2 3 4 5 6 7 8 9; do\n    call " + outGetMsgText(DRM_PRVOLS_REPL_001) + "\n    run " +
           outGetMsgText(DRM_PRVOLS_REPL_000) +
           // 2019 and 7822 refuse such files. Other failures are ignored: some volumes are there already or not needed.
           "\n    grep -qE '^KVQ(2019W|7822E) .*/' \"$log\" || break\n"
           "    sed -Ei '/\\//s/.( [0-9]+ \\|\\| rc=1$| acc=READW)/@&/' " +
           fileOf(DRM_PRVOLS_REPL_001, ".CMD") + " " + fileOf(DRM_PRVOLS_REPL_000, ".MAC") + "\ndone\nrc=0\n\n" +
           run(DRM_SCR_DISASTER_MODE_012, DRM_PRVOLS_DEST_000) + outGetMsgText(DRM_SCR_NORMAL_MODE_006) +
           "{\n    cat " + fileOf(DRM_STGPOOL_REST_000, ".MAC") + "\n    grep '^ upd ' " +
           fileOf(DRM_PRVOLS_DEST_000, ".LOG") + " | grep -vxF " + drmPrQuote(known) +
           " |\n        sed 's/.* wherestg=\\([^ ]*\\) .*/&\\n restore stgp \\1 wait=yes/'\n} >\"$plan\"POOLS.MAC\n"
           "run POOLS\n"
           // Not after a failure: the next start of the script can take all versions from the copy pools.
           "if [ $rc = 2 ]; then\n    rc=0\n"
           "    sed 's/^ restore .*/& activedataonly=yes/' \"$plan\"POOLS.MAC >\"$plan\"ACTIVE.MAC\n"
           "    run ACTIVE\nfi\n\n" +
           end(echo(outGetMsgText(DRM_SCR_NORMAL_MODE_008, serverCommand())) + "\n" + endRestCommands());
    return drmPrOk;
}

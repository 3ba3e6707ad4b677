// PREPARE: creates the recovery plan in a process.
#include <atomic>

#include "admin/admoperand.h"
#include "admin/deviceconfig/devconfig.h"
#include "admin/storage/classoperands.h"
#include "device/pvrclass.h"
#include "drm/drmplan.h"
#include "drm/drmprepare.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/drm.h"

// Handles PREPARE, which collects its parameters from operands and stored settings and starts a
// process that writes the recovery plan. The stored settings are read first and the operands laid
// over them, so an operand counts for this run only. One flag admits a single run at a time:
// prepare sets it as its last check, and the process clears it when its work ends.
static constexpr std::size_t longestPrefix = 200;

static std::atomic<bool> isRunning{false};

namespace
{
// Clears the flag on every way out of the process's work, an exception included.
struct Running {
    ~Running() { isRunning = false; }
};
} // namespace

static AdmRc takePrefix(const AdmCmdDesc& cmd, const char* keyword, const std::optional<std::string>& given,
                        std::string& prefix)
{
    // Without the operand the stored prefix stays in force. A given prefix of 200 characters is
    // accepted, one of 201 refused.
    if (!given) return RC_OK;
    if (given->size() > longestPrefix) return admRefuse(cmd, RC_SYNTAX, DRM_PREFIX_TOO_LONG, keyword, longestPrefix);
    prefix = *given;
    return RC_OK;
}

static AdmValue aPoolList(std::vector<std::string>& to)
{
    // The returned parser keeps a reference to the list, which must outlive it. One name that is
    // too long makes the whole operand invalid.
    return [&to, take = aPatternList(to)](std::string_view text) {
        return take(text) &&
               std::all_of(to.begin(), to.end(), [](const std::string& name) { return name.size() <= ssLongestName; });
    };
}

// Only device classes of type SERVER are accepted.
static AdmRc findDevClass(const AdmCmdDesc& cmd, const std::string& name, DevClassPointer& devClass)
{
    // No DEVCLASS operand: devClass stays null and the command goes on.
    if (name.empty()) return RC_OK;
    if (name.size() > ssLongestName) return admRefuse(cmd, RC_SYNTAX, DRM_DEVCL_TOO_LONG, name, ssLongestName);
    devClass = pvrFindDevClass(name);
    // DISK may have no entry to find, yet it is a known name, so it is refused below as an invalid
    // class rather than as an undefined one.
    if (!devClass && name != "DISK") return admRefuse(cmd, RC_NOTFOUND, ADM_DEVCLASS_NOT_DEFINED, name);
    const bool leadsAway = devClass && devClass->type == DeviceType::server;
    return leadsAway ? RC_OK : admRefuse(cmd, RC_SYNTAX, DRM_INVALID_DEVCL, name);
}

static AdmRc readSettings(const AdmCmdDesc& cmd, DrmSettings& settings)
{
    TmTxn txn(HERE);
    return admReadDrmSettings(txn, settings) != tbOk ? admRefuse(cmd, RC_ERROR, ADM_CMD_FAILED) : RC_OK;
}

static std::string describeClass(const DevClass& one)
{
    // A type without a row in the device table gives an empty description.
    const DeviceTypeRow* const type = admDeviceType(one.type);
    return type ? std::string("DEVTYPE=") + type->device.name + " " + type->describe(one) : "";
}

static AdmRc prepare(AdmCmdDesc& cmd)
{
    // Shared ownership, because the process may still use the parameters after this command has
    // returned.
    const auto parms = std::make_shared<DrmPrParms>();
    std::optional<std::string> planPrefix, instructionsPrefix;
    std::vector<std::string> primaryPools, copyPools;
    std::string className;
    bool waits = false;
    // Invalid values of SAVERPF and RESTORERPF are ignored.
    const auto orNothing = [](AdmValue take) -> AdmValue {
        // The inner parser still runs, so a valid value takes effect; only its verdict is
        // discarded.
        return [take = std::move(take)](std::string_view text) { return take(text) || true; };
    };
    const AdmValue aSource = aWord<bool>(parms->isSnapshot, {{"DBBACKUP", 3, false}, {"DBSNAPSHOT", 3, true}});
    if (const AdmRc rc = admOperands(cmd, 0, {},
                                     {{"COPYSTGPOOL", aPoolList(copyPools), ADM_INV_STGPOOL_NAME},
                                      {"PRIMSTGPOOL", aPoolList(primaryPools), ADM_INV_STGPOOL_NAME},
                                      {"PLANPREFIX", aText(planPrefix, SIZE_MAX)},
                                      {"INSTRPREFIX", aText(instructionsPrefix, SIZE_MAX)},
                                      {"DEVCLASS", aPattern(className)},
                                      {"SAVERPF", orNothing(aYesNo(parms->keepsFile))},
                                      {"RESTORERPF", orNothing(aYesNo(parms->isTested))},
                                      {"FOREGROUND", aYesNo(waits)},
                                      {"WAIT", aYesNo(waits)},
                                      {"SOURCE", aSource}}))
        return rc;
    if (const AdmRc rc = admMayWait(cmd, waits)) return rc;
    if (const AdmRc rc = findDevClass(cmd, className, parms->devClass)) return rc;
    // This has to precede takePrefix and the pool lists, or the stored values would overwrite the
    // operands.
    if (const AdmRc rc = readSettings(cmd, parms->settings)) return rc;
    if (const AdmRc rc = takePrefix(cmd, "PLANPREFIX", planPrefix, parms->settings.planPrefix)) return rc;
    if (const AdmRc rc = takePrefix(cmd, "INSTRPREFIX", instructionsPrefix, parms->settings.instructionsPrefix))
        return rc;
    if (!primaryPools.empty()) parms->settings.primaryPools = primaryPools;
    if (!copyPools.empty()) parms->settings.copyPools = copyPools;
    parms->command = cmd.name;
    parms->deviceConfig = ssMakeDevConfig;
    parms->describeClass = describeClass;

    // The exchange tests and sets in one step, so of two simultaneous commands only one gets
    // through. It follows all the checks, so no refusal above can leave the flag set.
    if (isRunning.exchange(true)) return admRefuse(cmd, RC_INUSE, DRM_PREPARE_ALREADY_RUNNING);
    const auto work = [](ProcStatus& status) {
        const Running running;
        // The status handed to the work is the parms object given to procBeginProcess, which makes
        // the cast valid.
        return drmPrCreatePlanFile(static_cast<DrmPrParms&>(status));
    };
    ProcessNumber process = 0;
    const ProcRc rc = procBeginProcess(cmd.name, parms, work, &process, waits ? cmd.out : nullptr);
    // Without a thread the work never ran, so no Running object existed to clear the flag.
    if (rc == procNoThread) isRunning = false;
    return admReplyProcess(cmd, rc, process);
}

static const AdmCommands commands{{"PREPARE", prepare}};

// QUERY REQUEST, REPLY and CANCEL REQUEST: the server's requests to operators.
#include "accounts/admin.h"
#include "command/change.h"
#include "device/mms/mmsrequest.h"
#include "kernel/strings.h"
#include "messages/device.h"

static AdmRc takeNumber(const AdmCmdDesc& cmd, const std::string& text, int& number)
{
    static constexpr std::uint64_t highest = 999;
    std::uint64_t taken = 0;
    if (!admTakeNumber(text, 1, highest, taken)) return admRefuse(cmd, RC_SYNTAX, OPER_INV_REQ_NUM, text);
    number = static_cast<int>(taken);
    return RC_OK;
}

static AdmRc isMissing(const AdmCmdDesc& cmd)
{
    return mmsHasOpRequests() ? admRefuse(cmd, RC_NOTFOUND, OPER_REQ_NOT_FOUND)
                              : admRefuse(cmd, RC_NOTFOUND, OPER_NO_MOUNT_REQS);
}

static AdmRc queryRequest(AdmCmdDesc& cmd)
{
    std::string text;
    int number = 0;
    if (const AdmRc rc = admOperands(cmd, 0, {aText(text, SIZE_MAX)})) return rc;
    if (!text.empty())
        if (const AdmRc rc = takeNumber(cmd, text, number)) return rc;
    return mmsQueryOpRequests(cmd.out, number) ? RC_OK : isMissing(cmd);
}

static AdmRc reply(AdmCmdDesc& cmd)
{
    static constexpr std::size_t longest = 1024;
    std::string text;
    std::optional<std::string> label;
    int number = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(text, SIZE_MAX)}, {{"LABEL", aText(label, SIZE_MAX)}})) return rc;
    if (const AdmRc rc = takeNumber(cmd, text, number)) return rc;
    const std::string name = strUpper(label.value_or(""));
    if (label && !admIsObjectName(name, longest)) return admTell(cmd, RC_SYNTAX, PVR_BAD_VOLUME_NAME, *label);
    if (const AdmRc rc = admDemand(cmd, admAuthOperator)) return rc;
    if (!mmsReplyOpRequest(number, name)) return admRefuse(cmd, RC_NOTFOUND, OPER_REQ_NOT_FOUND);
    return admTell(cmd, RC_OK, OPER_CMD_ACCEPTED);
}

static AdmRc cancelRequest(AdmCmdDesc& cmd)
{
    std::string text;
    bool isPermanent = false;
    int number = 0;
    if (const AdmRc rc =
            admOperands(cmd, 1, {aText(text, SIZE_MAX), aWord<bool>(isPermanent, {{"PERMANENT", 4, true}})}))
        return rc;
    if (!admFits(text, "ALL", 2))
        if (const AdmRc rc = takeNumber(cmd, text, number)) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthOperator)) return rc;
    const std::vector<OpCancelled> cancelled = mmsCancelOpRequest(number, isPermanent);
    if (cancelled.empty()) return isMissing(cmd);
    AdmRc rc = RC_ERROR;
    for (const OpCancelled& one : cancelled) {
        if (one.isRefused) {
            outTextf(cmd.out, OPER_CANNOT_CANCEL, cmd.name, one.number);
            continue;
        }
        const auto message = isPermanent ? OPER_CANCEL_PERM : OPER_CANCEL_NORM;
        outMsgf(message, one.number, one.volume, cmd.administrator);
        if (cmd.administrator != serverConsole) // the console has shown the message already
            outTextf(cmd.out, message, one.number, one.volume, cmd.administrator);
        rc = RC_OK;
    }
    return rc;
}

static const AdmCommands commands{{"QUERY REQUEST", queryRequest}, {"REPLY", reply}, {"CANCEL REQUEST", cancelRequest}};

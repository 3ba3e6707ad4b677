// SETOPT changes an option, usually in the options file, too. SETDIAG changes only the running server.
#include "command/change.h"
#include "kernel/optionchange.h"
#include "kernel/optionfile.h"
#include "kernel/optiontable.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "messages/start.h"
#include "movement/shredding.h"

// ---- SETOPT --------------------------------------------------------------------------------------------------------

static AdmRc explain(const AdmCmdDesc& cmd, OptChange result, const std::string& option, const std::string& value)
{
    switch (result) {
    case OptChange::unknown:
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, option);
    case OptChange::noEffect:
        return admRefuse(cmd, RC_NOTAVAILABLE, OPT_WITHOUT_EFFECT, strUpper(option));
    case OptChange::fixed:
        return admRefuse(cmd, RC_NOTAVAILABLE, ADM_OPT_FIXED, option);
    case OptChange::badValue:
    case OptChange::refused:
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_OPT_VALUE, value);
    case OptChange::notInFile: // changed in the running server only
        return admRefuse(cmd, RC_OK, ADM_OPT_FILE_ERROR, optFileName());
    case OptChange::done:
    case OptChange::doneForNow:
        return RC_OK;
    }
    return RC_ERROR;
}

static void tellValue(const AdmCmdDesc& cmd, const std::string& option)
{
    struct Told {
        std::string_view option;
        Message<Int> message;
        const NumberOption& value;
    };
    static const Told told[] = {{"MOVEBATCHSIZE", ADM_MOVEBATCHSIZE_SET, options.moveBatchSizeFiles},
                                {"MOVESIZETHRESH", ADM_MOVESIZETHRESH_SET, options.moveSizeThresholdMB},
                                {"TXNGROUPMAX", ADM_TXNGROUPMAX_SET, options.txnGroupMax}};
    for (const Told& each : told)
        if (each.option == option) outTextf(cmd.out, each.message, each.value.load());
}

static std::string fullName(const std::string& typed)
{
    std::string_view rest = typed;
    const OptionRow* const row = optFindRow(rest);
    return row ? std::string(row->keyword) : typed;
}

// The result of SETOPT SHREDDING if the option cannot be changed or has the value already. Null: change it.
static std::optional<AdmRc> keepsShredding(const AdmCmdDesc& cmd, std::string_view option, std::string_view value)
{
    if (option != "SHREDDING") return {};
    const BfRc rc = bfCheckShredMode(cmd.out, optParseNumber(*optFindRow(option), value) == 1);
    if (!rc) return {};
    return rc == bfNotRequired ? RC_OK : RC_INUSE;
}

static AdmRc setOption(AdmCmdDesc& cmd)
{
    std::string option, value;
    if (const AdmRc rc = admOperands(cmd, 2, {aText(option, 64), aText(value, 1024)})) return rc;
    option = fullName(option);
    if (const AdmRc rc = explain(cmd, optCheckValue(option, value), option, value)) return rc;
    if (const auto answer = keepsShredding(cmd, option, value)) return *answer;
    if (const AdmRc rc = admConfirm(cmd, ADM_OPT_CONF, option, value)) return rc;
    const OptChange result = optSetInFile(option, value);
    if (const AdmRc rc = explain(cmd, result, option, value)) return rc;
    tellValue(cmd, option);
    if (result == OptChange::done) outTextf(cmd.out, ADM_OPT_CHANGED, option);
    if (result == OptChange::doneForNow) outTextf(cmd.out, ADM_OPT_CHANGED_FOR_NOW, option);
    return RC_OK;
}

// ---- SETDIAG -------------------------------------------------------------------------------------------------------

static AdmRc setConsoleTime(AdmCmdDesc& cmd)
{
    bool isOn = false;
    if (const AdmRc rc = admOperands(cmd, 1, {aWord<bool>(isOn, {{"ON", 2, true}, {"OFF", 3, false}})})) return rc;
    options.consoleMessageTime = isOn;
    return RC_OK;
}

static const AdmCommands commands{{"SETOPT", setOption}, {"SETDIAG CONMSGTIME", setConsoleTime}};

// DEFINE, UPDATE, DELETE and INSERT MACHINE, and what the commands for disaster recovery share.
#include "admin/recovery/recoverycommands.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/drm.h"
#include "messages/schedule.h"

// ---- Common steps --------------------------------------------------------------------------------------------------

AdmRc drmReply(const AdmCmdDesc& cmd, int tbRc) { return admReply(cmd, admAnswerOfTable(tbRc)); }

AdmRc drmLock(const AdmCmdDesc& cmd, TmTxnDesc* txn, LockMode mode)
{
    return drmLockUniverse(txn, mode) != lockGranted ? admReply(cmd, admLockConflict) : RC_OK;
}

AdmRc drmCheckLimits(const AdmCmdDesc& cmd, std::initializer_list<DrmLimit> limits)
{
    for (const DrmLimit& limit : limits)
        if (limit.text.size() > limit.most) return admRefuse(cmd, RC_SYNTAX, limit.isTooLong, limit.most);
    return RC_OK;
}

AdmRc drmLockMachine(const AdmCmdDesc& cmd, TmTxnDesc* txn, Machine& machine)
{
    if (const AdmRc rc = drmLock(cmd, txn)) return rc;
    const TbRc rc = drmFindMachine(txn, machine.name, machine);
    return rc == tbNotFound ? admRefuse(cmd, RC_NOTFOUND, DRM_MACHINE_NOT_DEFINED, machine.name) : drmReply(cmd, rc);
}

// ---- DEFINE and UPDATE ---------------------------------------------------------------------------------------------

static AdmValue aPlace(std::string& to)
{
    return [&to](std::string_view text) {
        to = text.empty() ? "NONE" : strUpper(text);
        return true;
    };
}

// Takes the name of the file with one of the machine's texts.
static AdmValue aFile(std::string& to, bool& isCleared)
{
    return [&](std::string_view text) {
        to = text;
        isCleared = text.empty();
        return true;
    };
}

namespace
{
struct ClearedTexts {
    bool instructions = false, characteristics = false;
};
} // namespace

static AdmRc readOperands(AdmCmdDesc& cmd, Machine& machine, ClearedTexts& cleared)
{
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(machine.name)},
                                     {{"DESCRIPTION", aText(machine.description, SIZE_MAX)},
                                      {"RECOVERYINSTRUCTIONS", aFile(machine.instructionsFile, cleared.instructions)},
                                      {"CHARACTERISTICS", aFile(machine.characteristicsFile, cleared.characteristics)},
                                      {"PRIORITY", aNumber(machine.priority, 1, 99), CS_INV_PRIORITY},
                                      {"BUILDING", aPlace(machine.building)},
                                      {"FLOOR", aPlace(machine.floor)},
                                      {"ROOM", aPlace(machine.room)},
                                      {"KORBSERVER", aYesNo(machine.holdsServer), DRM_INV_PARAMETER_VALUE}}))
        return rc;
    if (!admIsObjectName(machine.name, drmLongestMachine))
        return admRefuse(cmd, RC_SYNTAX, DRM_INV_MACHINE_NAME, machine.name);
    return drmCheckLimits(cmd, {{machine.description, 255, DRM_DESCRIPTION_TOO_LONG},
                                {machine.instructionsFile, 512, DRM_RECOV_INSTFN_TOO_LONG},
                                {machine.characteristicsFile, 512, DRM_CHARFN_TOO_LONG},
                                {machine.building, 16, DRM_BUILDING_TOO_LONG},
                                {machine.floor, 16, DRM_FLOOR_TOO_LONG},
                                {machine.room, 16, DRM_ROOM_TOO_LONG}});
}

static AdmRc refuseSecondServer(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Machine& machine)
{
    if (!machine.holdsServer) return RC_OK;
    TbRc rc;
    for (const Machine& other : machines.scan(txn, rc))
        if (other.holdsServer && other.name != machine.name)
            return admRefuse(cmd, RC_EXISTS, DRM_KORBSERVER_ALREADY_DEFINED, machine.name);
    return drmReply(cmd, rc);
}

static AdmRc defineMachine(AdmCmdDesc& cmd)
{
    Machine machine;
    ClearedTexts cleared;
    if (const AdmRc rc = readOperands(cmd, machine, cleared)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        MachineName name{machine.name};
        if (const AdmRc rc = drmLock(cmd, change)) return rc;
        TbRc rc = machineNames.fetch(change, name);
        if (rc == tbOk) return admRefuse(cmd, RC_EXISTS, DRM_MACHINE_ALREADY_DEFINED, machine.name);
        if (rc != tbNotFound) return drmReply(cmd, rc);
        if (const AdmRc refused = refuseSecondServer(cmd, change, machine)) return refused;
        rc = drmNextMachineId(change, machine.id);
        if (!rc) rc = machines.insert(change, machine);
        if (!rc) rc = machineNames.insert(change, {machine.name, machine.id});
        change.tell(DRM_MACHINE_DEFINED, machine.name);
        return drmReply(cmd, rc);
    });
}

// Reads the operands twice: first to check them, then to apply them to the stored machine.
static AdmRc updateMachine(AdmCmdDesc& cmd)
{
    Machine machine;
    ClearedTexts cleared;
    if (const AdmRc rc = readOperands(cmd, machine, cleared)) return rc;
    if (!cmd.tokens.back().isKeyword) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = drmLockMachine(cmd, change, machine)) return rc;
        const Machine old = machine;
        if (const AdmRc rc = readOperands(cmd, machine, cleared)) return rc;
        if (const AdmRc rc = refuseSecondServer(cmd, change, machine)) return rc;
        int rc = machines.remove(change, old); // the machine's key may have changed
        if (!rc) rc = machines.insert(change, machine);
        if (!rc && cleared.instructions) rc = machineInstructions.removeAll(change, machine.id);
        if (!rc && cleared.characteristics) rc = machineCharacteristics.removeAll(change, machine.id);
        change.tell(DRM_MACHINE_UPDATED, machine.name);
        return drmReply(cmd, rc);
    });
}

// ---- INSERT --------------------------------------------------------------------------------------------------------

namespace
{
struct TextRow { // one of a machine's two texts
    const Table<MachineLine>& lines;
    Message<Text, Text, Int> lineIsTooLong;
    Message<Text, Text> lineExists;
    Message<Text> isDeleted;
    Message<Text, Text> hasNone;
};
const TextRow characteristics{machineCharacteristics, DRM_MACH_CHAR_LINE_TOO_LONG, DRM_MACH_CHAR_ALREADY_DEFINED,
                              DRM_MACHINE_CHAR_DELETED, DRM_MACHINE_CHAR_NOT_DEFINED};
const TextRow instructions{machineInstructions, DRM_MACH_INST_LINE_TOO_LONG, DRM_MACH_INST_ALREADY_DEFINED,
                           DRM_MACHINE_RECOV_INST_DELETED, DRM_MACHINE_RECOV_INST_NOT_DEFINED};
} // namespace

static AdmRc insertLine(AdmCmdDesc& cmd)
{
    static constexpr std::size_t longest = 1024;
    Machine machine;
    MachineLine line;
    std::string number;
    std::optional<std::string> characteristic, instruction;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(machine.name), aText(number, SIZE_MAX)},
                                     {{"CHARACTERISTICS", aText(characteristic, SIZE_MAX)},
                                      {"RECOVERYINSTRUCTIONS", aText(instruction, SIZE_MAX)}}))
        return rc;
    if (!aNumber(line.number, 0, UINT32_MAX)(number)) return admRefuse(cmd, RC_SYNTAX, DRM_INV_SEQUENCE, number);
    if (!characteristic && !instruction) return admRefuse(cmd, RC_SYNTAX, DRM_NO_INSERT_STRING);
    if (characteristic && instruction) return admRefuse(cmd, RC_SYNTAX, DRM_BOTH_INSERT_STRINGS);
    const TextRow& text = characteristic ? characteristics : instructions;
    line.text = characteristic ? *characteristic : *instruction;
    if (line.text.size() > longest) return admRefuse(cmd, RC_SYNTAX, text.lineIsTooLong, machine.name, longest);
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = drmLockMachine(cmd, change, machine)) return rc;
        line.machine = machine.id;
        const TbRc rc = text.lines.insert(change, line);
        return rc == tbExists ? admRefuse(cmd, RC_EXISTS, text.lineExists, machine.name) : drmReply(cmd, rc);
    });
}

// ---- DELETE --------------------------------------------------------------------------------------------------------

static AdmRc deleteText(const AdmCmdDesc& cmd, AdmChange& change, const Machine& machine, const TextRow& text)
{
    MachineLine first;
    if (text.lines.first(change, first, machine.id) == tbNotFound)
        change.tell(text.hasNone, cmd.name, machine.name);
    else
        change.tell(text.isDeleted, machine.name);
    return drmReply(cmd, text.lines.removeAll(change, machine.id));
}

static AdmRc deleteAll(const AdmCmdDesc& cmd, AdmChange& change, const Machine& machine)
{
    int rc = machineCharacteristics.removeAll(change, machine.id);
    if (!rc) rc = machineInstructions.removeAll(change, machine.id);
    if (!rc) rc = machineNodes.removeAll(change, machine.id);
    if (!rc) rc = machineMedia.removeAll(change, machine.id);
    if (!rc) rc = machineNames.remove(change, {machine.name});
    if (!rc) rc = machines.remove(change, machine);
    change.tell(DRM_MACHINE_DELETED, machine.name);
    return drmReply(cmd, rc);
}

static AdmRc deleteMachine(AdmCmdDesc& cmd)
{
    Machine machine;
    const TextRow* text = nullptr;
    const auto aPart = aWord<const TextRow*>(
        text,
        {{"ALL", 1, nullptr}, {"RECOVERYINSTRUCTIONS", 9, &instructions}, {"CHARACTERISTICS", 2, &characteristics}});
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(machine.name)}, {{"TYPE", aPart, DRM_INV_PARAMETER_VALUE}}))
        return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = drmLockMachine(cmd, change, machine)) return rc;
        return text ? deleteText(cmd, change, machine, *text) : deleteAll(cmd, change, machine);
    });
}

static const AdmCommands commands{{"DEFINE MACHINE", defineMachine},
                                  {"UPDATE MACHINE", updateMachine},
                                  {"DELETE MACHINE", deleteMachine},
                                  {"INSERT MACHINE", insertLine}};

// Audits the tables for disaster recovery.
#include "drm/drmaudit.h"

#include <map>

#include "accounts/accounts.h"
#include "accounts/drmsettings.h"
#include "db/audittables.h"
#include "drm/drm.h"
#include "messages/drm.h"

namespace
{
// Checks the tables in one pass and corrects a row only where control.found returns true.
// checkMachine and checkMedia also fill machineIds and mediaIds, and the checks of names,
// references and next ids compare against these maps, so both must be complete before those checks
// run.
class RecoveryAudit
{
public:
    explicit RecoveryAudit(AuditControl& control) : control(control) {}
    int run();

private:
    void checkMachine(const Machine& machine);
    bool correctValues(Machine& machine);
    void checkNames();
    void checkMedia(const RecoveryMedia& media);
    void checkMachineReferences();
    void checkSettings();
    void checkSetting(const DrmAttribute& row);
    void checkNextId(const char* name, std::uint32_t highest, Message<Text> isLow, Message<Text> isLowFix);
    // Rows whose machine id is not a key of machineIds belong to no machine. A declined correction
    // leaves the row in the table.
    template <typename Row>
    void checkOwner(const Table<Row>& table, Message<Text, Int> fault, Message<Text, Int> corrected)
    {
        tables.each(table, [&](const Row& row) {
            if (!machineIds.contains(row.machine) && control.found(fault, corrected, row.machine))
                tables.remove(table, row);
        });
    }

    AuditControl& control;
    AuditTables tables;
    // From id to name. The maps must stay ordered by id, because checkSettings takes the last key
    // as the highest id.
    std::map<std::uint32_t, std::string> machineIds, mediaIds;
    int serverMachines = 0;
};
} // namespace

int RecoveryAudit::run()
{
    control.tell(DRM_AUDIT_BEGIN);
    for (const Machine& machine : tables.all(machines)) checkMachine(machine);
    // Several machines marked as the server are reported without a correction, since nothing in
    // the rows tells which mark is the right one.
    if (serverMachines > 1) control.found(DRM_AUD_MULT_KORBSERVER);
    for (const RecoveryMedia& media : tables.all(recoveryMedia)) checkMedia(media);
    checkNames();
    checkMachineReferences();
    checkSettings();
    return tables.end();
}

// ---- Machines and media --------------------------------------------------------------------------------------------

bool RecoveryAudit::correctValues(Machine& machine)
{
    static constexpr std::size_t longestPlace = 16;
    // A default Machine supplies the replacement values, so a change of its defaults also changes
    // what the audit writes.
    const Machine standard;
    bool isChanged = false;
    // Taking a pointer to the member lets one lambda handle fields of different types. The fault
    // is raised only for a bad value, and one changed field is enough for the caller to replace
    // the row.
    const auto check = [&](auto Machine::*field, bool isGood, Message<Text, Text> fault,
                           Message<Text, Text> corrected) {
        if (!isGood && control.found(fault, corrected, machine.name))
            isChanged |= correct(machine.*field, false, standard.*field);
    };
    // A priority of 120, for example, lies outside 1 to 99 and is replaced by the default priority
    // if the correction is accepted.
    check(&Machine::priority, isIn(machine.priority, 1, 99), DRM_AUD_INV_PRIORITY, DRM_AUD_INV_PRIORITY_FIX);
    check(&Machine::building, machine.building.size() <= longestPlace, DRM_AUD_INV_BUILDING, DRM_AUD_INV_BUILDING_FIX);
    check(&Machine::floor, machine.floor.size() <= longestPlace, DRM_AUD_INV_FLOOR, DRM_AUD_INV_FLOOR_FIX);
    check(&Machine::room, machine.room.size() <= longestPlace, DRM_AUD_INV_ROOM, DRM_AUD_INV_ROOM_FIX);
    check(&Machine::holdsServer, machine.holdsServer <= 1, DRM_AUD_INV_KORBSERVER, DRM_AUD_INV_KORBSERVER_FIX);
    return isChanged;
}

void RecoveryAudit::checkMachine(const Machine& machine)
{
    // The corrections go into a copy, because the replacement below needs both the old row and the
    // new one.
    Machine corrected = machine;
    MachineName name{machine.name};
    MachineLine line;
    // Recorded before any check and also without detail, so that a machine with bad values still
    // counts as the owner of its rows.
    machineIds[machine.id] = machine.name;
    if (control.detail && correctValues(corrected)) tables.replace(machines, machine, corrected);
    // Counts the corrected value, so a mark that was just reset no longer counts. A bad value such
    // as 2 that was left in place does not count either.
    serverMachines += corrected.holdsServer == 1;
    const bool isNamed = tables.find(machineNames, name);
    // A failed read also leaves isNamed false. Without the test of hasFailed, it would be taken
    // for a missing name and a second row would be inserted.
    if (!isNamed && !tables.hasFailed() &&
        control.found(DRM_AUD_INV_INTERNAL_DATABASE_ATT, DRM_AUD_INV_INTERNAL_DATABASE_ATT_FIX, machine.name))
        tables.insert(machineNames, {machine.name, machine.id});
    // The machine names a file but has no lines of text in the table. The lines cannot be made up
    // here, so this is told and not corrected; the same holds for the instructions.
    if (!machine.characteristicsFile.empty() && !tables.findFirst(machineCharacteristics, line, machine.id))
        control.tell(DRM_AUD_NO_MACHCHAR, machine.name);
    if (!machine.instructionsFile.empty() && !tables.findFirst(machineInstructions, line, machine.id))
        control.tell(DRM_AUD_NO_RECOVINST, machine.name);
}

// Corrects names that have no machine, or the id of another machine.
void RecoveryAudit::checkNames()
{
    std::map<std::string, std::uint32_t> ids;
    // Turns the map round to look up by name. Ids come in ascending order, so if machines 3 and 7
    // had the same name, 7 would stay.
    for (const auto& [id, name] : machineIds) ids[name] = id;
    tables.each(machineNames, [&](const MachineName& row) {
        const auto machine = ids.find(row.name);
        if (machine != ids.end() && machine->second == row.id) return;
        if (!control.found(DRM_AUD_INV_INTERNAL_DATABASE_ATT, DRM_AUD_INV_INTERNAL_DATABASE_ATT_FIX, row.name)) return;
        // A name without a machine goes away, while a name with a wrong id is kept and repaired:
        // if the row says 5 and the machine has id 7, the row gets 7.
        if (machine == ids.end())
            tables.remove(machineNames, row);
        else
            tables.replace(machineNames, {row.name, machine->second});
    });
}

void RecoveryAudit::checkMedia(const RecoveryMedia& media)
{
    RecoveryMedia corrected = media;
    // Must come before the return below, since the references and the next id are checked without
    // detail too.
    mediaIds[media.id] = media.name;
    if (!control.detail) return;
    if (media.isOnsite > 1 && control.found(DRM_AUD_INV_ACCESS, DRM_AUD_INV_ACCESS_FIX, media.name))
        corrected.isOnsite = 1;
    if (media.isBoot > 1 && control.found(DRM_AUD_INV_TYPE, DRM_AUD_INV_TYPE_FIX, media.name)) corrected.isBoot = 0;
    // Values above 1 differ from their replacements, so a difference here means that a correction
    // was accepted and the row has to be written.
    if (corrected.isOnsite != media.isOnsite || corrected.isBoot != media.isBoot)
        tables.replace(recoveryMedia, corrected);
}

// ---- References to machines and media ------------------------------------------------------------------------------

void RecoveryAudit::checkMachineReferences()
{
    // These four calls deal with rows that have no machine. The two loops below then look at the
    // other end of the remaining rows.
    checkOwner(machineNodes, DRM_AUD_NO_MACHINE_CN_ASSOC, DRM_AUD_NO_MACHINE_CN_ASSOC_FIX);
    checkOwner(machineCharacteristics, DRM_AUD_NO_MACHINE_MACHCHAR, DRM_AUD_NO_MACHINE_MACHCHAR_FIX);
    checkOwner(machineInstructions, DRM_AUD_NO_MACHINE_RECOVINST, DRM_AUD_NO_MACHINE_RECOVINST_FIX);
    checkOwner(machineMedia, DRM_AUD_NO_MACHINE_RM_ASSOC, DRM_AUD_NO_MACHINE_RM_ASSOC_FIX);
    // Rows without a machine were already reported by checkOwner. Testing the machine again keeps
    // a row whose removal was declined from being reported twice.
    tables.each(machineNodes, [&](const MachineNode& row) {
        if (machineIds.contains(row.machine) && !nodeDirectory.find(row.node) &&
            control.found(DRM_AUD_NO_NODE_ASSOC, DRM_AUD_NO_NODE_ASSOC_FIX, row.node))
            tables.remove(machineNodes, row);
    });
    tables.each(machineMedia, [&](const MachineMedia& row) {
        if (machineIds.contains(row.machine) && !mediaIds.contains(row.media) &&
            control.found(DRM_AUD_NO_RECOV_MEDIA_ASSOC, DRM_AUD_NO_RECOV_MEDIA_ASSOC_FIX, row.media))
            tables.remove(machineMedia, row);
    });
}

// ---- Settings ------------------------------------------------------------------------------------------------------

void RecoveryAudit::checkNextId(const char* name, std::uint32_t highest, Message<Text> isLow, Message<Text> isLowFix)
{
    DrmAttribute next{name};
    const bool isFound = tables.find(drmAttributes, next);
    // The next id must be above the highest id in use: with 7 as the highest, a stored 8 passes
    // and a stored 7 is a fault. A missing row is no fault while no id is in use, and a failed
    // read decides nothing.
    if (tables.hasFailed() || next.value.number() > highest || (!isFound && highest == 0)) return;
    if (!control.found(isLow, isLowFix)) return;
    // Widened before the addition, because 4294967295 + 1 would wrap to 0 in 32 bits.
    next.value = std::uint64_t{highest} + 1;
    if (isFound)
        tables.replace(drmAttributes, next);
    else
        tables.insert(drmAttributes, next);
}

namespace
{
// The value most is still allowed, and standard replaces anything above it. There is no lower
// limit.
struct SettingLimit {
    const char* name; // fixed: stored
    std::uint64_t most, standard;
    Message<Text> fault, corrected;
};
} // namespace
// With these rows, a DRM.DBBEXPD of 9999 stays and 10000 becomes 60.
static constexpr SettingLimit limits[] = {
    {"DRM.DBBEXPD", 9999, 60, DRM_AUD_INV_DBBK_EXPDAYS, DRM_AUD_INV_DBBK_EXPDAYS_FIX},
    {"DRM.RPFEXPD", 9999, 60, DRM_AUD_INV_RPF_EXPDAYS, DRM_AUD_INV_RPF_EXPDAYS_FIX},
    {"DRM.CHKLABL", 1, 1, DRM_AUD_INV_CHECKLABEL, DRM_AUD_INV_CHECKLABEL_FIX},
    {"DRM.FILPROC", 1, 0, DRM_AUD_INV_FILE_PROCESS, DRM_AUD_INV_FILE_PROCESS_FIX},
};

void RecoveryAudit::checkSetting(const DrmAttribute& row)
{
    if (!control.detail) return;
    for (const SettingLimit& limit : limits) {
        if (row.name != limit.name || row.value.number() <= limit.most) continue;
        if (!control.found(limit.fault, limit.corrected)) return;
        DrmAttribute standard = row;
        standard.value = limit.standard;
        tables.replace(drmAttributes, standard);
    }
}

void RecoveryAudit::checkSettings()
{
    // The last key of the ordered map is the highest id. An empty map gives 0, which checkNextId
    // takes as no id in use.
    const auto highest = [](const auto& ids) { return ids.empty() ? 0 : ids.rbegin()->first; };
    checkNextId(drmNextMachine, highest(machineIds), DRM_AUD_INV_HWM_MACHID, DRM_AUD_INV_HWM_MACHID_FIX);
    checkNextId(drmNextMedia, highest(mediaIds), DRM_AUD_INV_HWM_RECOVMEDIAID, DRM_AUD_INV_HWM_RECOVMEDIAID_FIX);
    // An unknown setting whose removal was declined also reaches checkSetting, which ignores names
    // that are not in limits.
    tables.each(drmAttributes, [&](const DrmAttribute& row) {
        if (!admIsDrmSetting(row.name) &&
            control.found(DRM_AUD_EXTRA_GLOBAL_ATTR, DRM_AUD_EXTRA_GLOBAL_ATTR_FIX, row.name))
            tables.remove(drmAttributes, row);
        else
            checkSetting(row);
    });
}

// The auditor lives for one call, so each audit starts with empty maps and a count of zero.
int drmAudit(AuditControl& control) { return RecoveryAudit(control).run(); }

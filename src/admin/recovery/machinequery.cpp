// QUERY MACHINE, and the SQL tables of machines, their nodes, recovery media and texts.
#include "admin/admquery.h"
#include "admin/recovery/recoverycommands.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "command/names.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "messages/drm.h"
#include "messages/output.h"
#include "messages/schedule.h"
#include "output/stream.h"

namespace
{
struct MachineView : Machine {
    std::vector<std::string> nodes{}, media{};
    bool hasCharacteristics = false, hasInstructions = false;
};
using View = const MachineView&;
} // namespace

static TbRc hasLines(TmTxnDesc* txn, const Table<MachineLine>& lines, std::uint32_t machine, bool& has)
{
    MachineLine line;
    const TbRc rc = lines.first(txn, line, machine);
    has = rc == tbOk;
    return rc == tbNotFound ? tbOk : rc;
}

static TbRc readMachines(TmTxnDesc* txn, std::vector<MachineView>& views)
{
    TbRc rc;
    for (const Machine& row : machines.scan(txn, rc)) views.push_back({row});
    for (MachineView& view : views) {
        if (!rc) rc = drmNodesOf(txn, view.id, view.nodes);
        if (!rc) rc = drmMediaOf(txn, view.id, view.media);
        if (!rc) rc = hasLines(txn, machineCharacteristics, view.id, view.hasCharacteristics);
        if (!rc) rc = hasLines(txn, machineInstructions, view.id, view.hasInstructions);
    }
    return rc;
}

// ---- Tables --------------------------------------------------------------------------------------------------------

static std::string placeOf(const std::string& stored) { return stored == "NONE" ? "" : stored; }
static Cell placeCell(const std::string& stored) { return admTextOrNone(placeOf(stored)); }

static constexpr AdmColumn<MachineView> columns[] = {
    {{HD_MACH_NAME, 20, alignLeft, 1100}, inAll, [](View v) -> Cell { return v.name; }},
    {{HD_MACH_PRIORITY, 8, alignRight, 1107}, inAll, [](View v) -> Cell { return int{v.priority}; }},
    {{HD_BUILDING, 15, alignLeft, 1101}, inAll, [](View v) { return placeCell(v.building); }},
    {{HD_FLOOR, 15, alignLeft, 1102}, inAll, [](View v) { return placeCell(v.floor); }},
    {{HD_ROOM, 15, alignLeft, 1103}, inAll, [](View v) { return placeCell(v.room); }},
    {{HD_MACH_KORBSERVER, 20, alignLeft, 1104}, inDetailed, [](View v) { return admYesNo(v.holdsServer); }},
    {{HD_MACH_KORBSERVER_GUI, 20, alignLeft, 1105}, inGui, [](View v) -> Cell { return int{v.holdsServer}; }},
    {{HD_MACH_DESCRIPTION, 30, alignLeft, 1106}, inLong, [](View v) { return admTextOrNone(v.description); }},
    {{HD_NODE_NAME, 12, alignLeft, 814}, inAll, [](View v) { return admNameList(v.nodes); }},
    {{HD_RECOV_MEDIA_NAME, 12, alignLeft, 1114}, inAll, [](View v) { return admNameList(v.media); }},
    {{HD_CHAR, 25, alignLeft, 1109}, inDetailed, [](View v) { return admYesNo(v.hasCharacteristics); }},
    {{HD_CHAR_GUI, 25, alignLeft, 1110}, inGui, [](View v) -> Cell { return int{v.hasCharacteristics}; }},
    {{HD_RECOVERY_INST, 30, alignLeft, 1112}, inDetailed, [](View v) { return admYesNo(v.hasInstructions); }},
    {{HD_RECOVERY_INST_GUI, 30, alignLeft, 1113}, inGui, [](View v) -> Cell { return int{v.hasInstructions}; }},
};

// ---- Other forms ---------------------------------------------------------------------------------------------------

static std::string macroOf(View machine)
{
    std::string text =
        "DEFINE MACHINE " + machine.name + " \\\n     KORBSERVER=" + (machine.holdsServer ? "YES" : "NO");
    const auto add = [&text](const char* keyword, const std::string& value) {
        if (!value.empty()) text += std::string(" \\\n     ") + keyword + "=" + pkQuote(value, '\'');
    };
    add("DESCRIPTION", machine.description);
    add("BUILDING", placeOf(machine.building));
    add("FLOOR", placeOf(machine.floor));
    add("ROOM", placeOf(machine.room));
    return text + " \\\n     PRIORITY=" + std::to_string(machine.priority) + "\n\n";
}

static AdmRc showMacros(AdmCmdDesc& cmd, const std::vector<MachineView>& views)
{
    for (View view : views) outWriteText(cmd.out, macroOf(view));
    return RC_OK;
}

template <const Table<MachineLine>& lines>
static AdmRc showLines(AdmCmdDesc& cmd, const std::vector<MachineView>& views)
{
    TmTxn txn(HERE);
    TbRc rc = tbOk;
    for (View view : views) {
        if (rc) break;
        for (const MachineLine& line : lines.scan(txn, rc, view.id)) outWriteText(cmd.out, line.text + "\n");
    }
    return drmReply(cmd, rc);
}

// ---- The command ---------------------------------------------------------------------------------------------------

namespace
{
struct MachineFilter {
    std::string name = "*";
    std::optional<std::string> building{}, floor{}, room{};
    std::optional<std::uint16_t> priority{};
    std::optional<bool> holdsServer{};

    bool fits(const AdmNames& names, View machine) const
    {
        const auto agrees = [](const auto& wanted, const auto& value) { return !wanted || *wanted == value; };
        return names.fits(machine.name) && agrees(building, machine.building) && agrees(floor, machine.floor) &&
               agrees(room, machine.room) && agrees(priority, machine.priority) &&
               agrees(holdsServer, machine.holdsServer != 0);
    }
};
struct Form {
    AdmRc (*show)(AdmCmdDesc& cmd, const std::vector<MachineView>& views);
    bool isOfOne = false; // shows the text of a single machine
};
} // namespace

template <AdmFormat format> static AdmRc showAs(AdmCmdDesc& cmd, const std::vector<MachineView>& views)
{
    return admShowAll(cmd, columns, format, views);
}

static AdmValue aPlace(std::optional<std::string>& to)
{
    return [&to](std::string_view text) {
        to = strUpper(text);
        return true;
    };
}

static AdmRc readQuery(AdmCmdDesc& cmd, MachineFilter& to, Form& form)
{
    const auto aForm = aWord<Form>(form, {{"STANDARD", 1, {showAs<AdmFormat::standard>}},
                                          {"DETAILED", 1, {showAs<AdmFormat::detailed>}},
                                          {"MACRO", 1, {showMacros}},
                                          {"GUI", 1, {showAs<AdmFormat::gui>}},
                                          {"RECOVERYINSTRUCTIONS", 9, {showLines<machineInstructions>, true}},
                                          {"CHARACTERISTICS", 2, {showLines<machineCharacteristics>, true}}});
    return admOperands(cmd, 0, {aPattern(to.name)},
                       {{"BUILDING", aPlace(to.building)},
                        {"FLOOR", aPlace(to.floor)},
                        {"ROOM", aPlace(to.room)},
                        {"PRIORITY", aNumber(to.priority, 1, 99), CS_INV_PRIORITY},
                        {"KORBSERVER", aYesNo(to.holdsServer), DRM_INV_PARAMETER_VALUE},
                        {"FORMAT", aForm, DRM_INV_PARAMETER_VALUE}});
}

static AdmRc queryMachine(AdmCmdDesc& cmd)
{
    MachineFilter filter;
    Form form{showAs<AdmFormat::standard>};
    std::vector<MachineView> views;
    if (const AdmRc rc = readQuery(cmd, filter, form)) return rc;
    const AdmNames names = admNames(filter.name);
    if (form.isOfOne && names.names.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, filter.name);
    {
        TmTxn txn(HERE);
        if (const AdmRc rc = drmLock(cmd, txn, LockMode::shared)) return rc;
        if (const TbRc rc = readMachines(txn, views)) return drmReply(cmd, rc);
    }
    std::erase_if(views, [&](View view) { return !filter.fits(names, view); });
    return views.empty() ? admNothingFits(cmd) : form.show(cmd, views);
}

static const AdmCommands commands{{"QUERY MACHINE", queryMachine}};

// ---- SQL -----------------------------------------------------------------------------------------------------------

namespace
{
struct Belonging {
    std::string machine, other; // other: the name of a node or medium, or a line of text
};
} // namespace

template <std::vector<std::string> MachineView::*names>
static TbRc listBelongings(TmTxnDesc* txn, std::vector<Belonging>& rows)
{
    std::vector<MachineView> views;
    const TbRc rc = readMachines(txn, views);
    for (View view : views)
        for (const std::string& name : view.*names) rows.push_back({view.name, name});
    return rc;
}

template <const Table<MachineLine>& lines> static TbRc listLines(TmTxnDesc* txn, std::vector<Belonging>& rows)
{
    std::vector<Machine> all;
    TbRc rc = machines.list(txn, all);
    for (const Machine& machine : all) {
        if (rc) break;
        for (const MachineLine& line : lines.scan(txn, rc, machine.id)) rows.push_back({machine.name, line.text});
    }
    return rc;
}

int sqlDeclareMachines(SqlDb& db)
{
    const auto yesNo = [](bool value) { return value ? "YES" : "NO"; };
    static const SqlRecords<MachineView> all{
        "DRMMACHINE",
        readMachines,
        {{"MACHINE_NAME", &Machine::name},
         {"PRIORITY", &Machine::priority},
         {"BUILDING", [](View v) { return placeOf(v.building); }},
         {"FLOOR", [](View v) { return placeOf(v.floor); }},
         {"ROOM", [](View v) { return placeOf(v.room); }},
         {"KORB_SERVER", [yesNo](View v) { return yesNo(v.holdsServer); }},
         {"DESCRIPTION", &Machine::description},
         {"CHARACTERISTICS", [yesNo](View v) { return yesNo(v.hasCharacteristics); }},
         {"RECINSTRUCTIONS", [yesNo](View v) { return yesNo(v.hasInstructions); }}}};
    static const SqlRecords<Belonging> nodes{"DRMMACHINENODE",
                                             listBelongings<&MachineView::nodes>,
                                             {{"MACHINE_NAME", &Belonging::machine}, {"NODE_NAME", &Belonging::other}}};
    static const SqlRecords<Belonging> media{
        "DRMMACHINERECMEDIA",
        listBelongings<&MachineView::media>,
        {{"MACHINE_NAME", &Belonging::machine}, {"RECMEDIA_NAME", &Belonging::other}}};
    static const SqlRecords<Belonging> characteristics{
        "DRMMACHINECHARS",
        listLines<machineCharacteristics>,
        {{"MACHINE_NAME", &Belonging::machine}, {"CHARACTERISTICS", &Belonging::other}}};
    static const SqlRecords<Belonging> instructions{
        "DRMMACHINERECINST",
        listLines<machineInstructions>,
        {{"MACHINE_NAME", &Belonging::machine}, {"RECINSTRUCTIONS", &Belonging::other}}};
    return sqlDeclareAll(db, all, nodes, media, characteristics, instructions);
}

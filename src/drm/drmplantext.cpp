// Finds a plan's stanzas, from the line "begin NAME" to "end NAME". A word for the stanza's kind can follow the name.
#include "drm/drmplantext.h"

#include <algorithm>

#include "kernel/strings.h"

// Cuts a plan that arrives in pieces into lines and passes on the lines of the wanted stanzas, or
// the whole text if no stanza was named. A caller finds stanzas in this table, builds a reader
// from them, may tell it the platform, feeds it the pieces and then calls end(). Between calls the
// reader keeps the unfinished line and a pointer to the open stanza. The platform has to come
// first, because it changes both the line end and the names that are looked for.
static constexpr DrmStanzaName names[] = {
    {"Plan.File.Description", "PLANFILE.DESCRIPTION", "PLANFILE.DESCRIP"},
    {"Plan.File.Table.of.Contents", "PLANFILE.TABLE.OF.CONTENTS", "PLANFILE.CONTENTS"},
    {"Server.Requirements", "SERVER.REQUIREMENTS", "SERVER.REQUIRE"},
    {"General.Recovery.Instructions", "RECOVERY.INSTRUCTIONS.GENERAL", "INSTR.GENERAL"},
    {"Offsite.Instructions", "RECOVERY.INSTRUCTIONS.OFFSITE", "INSTR.OFFSITE"},
    {"Installation.Instructions", "RECOVERY.INSTRUCTIONS.INSTALL", "INSTR.INSTALL"},
    {"Database.Recovery.Instructions", "RECOVERY.INSTRUCTIONS.DATABASE", "INSTR.DATABASE"},
    {"Copy.Stgpool.Instructions", "RECOVERY.INSTRUCTIONS.STGPOOL", "INSTR.STGPOOL"},
    {"Required.Recovery.Volumes", "RECOVERY.VOLUMES.REQUIRED", "VOLUMES.REQUIRED"},
    {"Required.Recovery.Devices", "RECOVERY.DEVICES.REQUIRED", "DEVICES.REQUIRED"},
    {"Recovery.Script.for.Disaster.Mode", "RECOVERY.SCRIPT.DISASTER.RECOVERY.MODE", "RECOVERY.DRMODE"},
    {"Recovery.Script.for.Normal.Mode", "RECOVERY.SCRIPT.NORMAL.MODE", "RECOVERY.NMODE"},
    {"Create.Log.and.Database.Volumes", "LOGANDDB.VOLUMES.CREATE", "LOGDBVOL.CREATE"},
    {"Log.volumes", "LOG.VOLUMES", ""},
    {"Database.Volumes", "DB.VOLUMES", ""},
    {"Install.Log.and.Database.Volumes", "LOGANDDB.VOLUMES.INSTALL", "LOGDBVOL.INSTALL"},
    {"Update.Copy.Stgpool.Volumes.Available", "COPYSTGPOOL.VOLUMES.AVAILABLE", "COPYVOL.AVAIL"},
    {"Update.Copy.Stgpool.Volumes.Destroyed", "COPYSTGPOOL.VOLUMES.DESTROYED", "COPYVOL.DESTR"},
    {"Update.Primary.Stgpool.Volumes.Destroyed", "PRIMARY.VOLUMES.DESTROYED", "PRIMVOL.DESTR"},
    {"Recreate.Disk.Primary.Stgpool.Volumes", "PRIMARY.VOLUMES.REPLACEMENT.CREATE", "PRIMVOL.REPLACEC"},
    {"Define.Primary.Stgpool.Volumes", "PRIMARY.VOLUMES.REPLACEMENT", "PRIMVOL.REPLACE"},
    {"Restore.Primary.Stgpool", "STGPOOLS.RESTORE", "STGPOOL.RESTORE"},
    {"Volume.History.File", "VOLUME.HISTORY.FILE", "VOLHIST.FILE"},
    {"Device.Configuration.File", "DEVICE.CONFIGURATION.FILE", "DEVCONF.FILE"},
    {"Server.Option.File", "ZORUZEV.OPT.FILE", "SERVOPT.FILE"},
    {"Machine.General.Instructions", "MACHINE.GENERAL.INFORMATION", "MACHINE.GENINFO"},
    {"Machine.Recovery.Instructions", "MACHINE.RECOVERY.INSTRUCTIONS", "MACHINE.RECINSTR"},
    {"Machine.Characteristics", "MACHINE.CHARACTERISTICS", "MACHINE.CHARACTR"},
    {"Machine.Recovery.Media", "MACHINE.RECOVERY.MEDIA.REQUIRED", "MACHINE.RECMEDIA"},
};

std::span<const DrmStanzaName> drmStanzaNames() { return names; }

// An empty name has to be refused: it would match the empty short name of LOG.VOLUMES.
const DrmStanzaName* drmFindStanza(std::string_view name)
{
    const auto found = std::find_if(std::begin(names), std::end(names), [name](const DrmStanzaName& one) {
        return !name.empty() && (strUpper(one.title) == name || one.name == name || one.hlxName == name);
    });
    return found == std::end(names) ? nullptr : found;
}

// Pairs are added until there are 72 characters; the last star makes it 73, so that the line
// begins and ends with one.
std::string drmSeparator()
{
    std::string line;
    while (line.size() < 72) line += "*-";
    return line + "*";
}

// ---- Reading -------------------------------------------------------------------------------------------------------

DrmPlanText::DrmPlanText(Show show, std::vector<const DrmStanzaName*> stanzas)
    : show(std::move(show)), showsAll(stanzas.empty())
{
    for (const DrmStanzaName* const one : stanzas) wanted.push_back({one, one->name});
}

void DrmPlanText::setPlatform(std::string_view platform)
{
    static constexpr char otherLineEnd = '\xB4';
    if (platform == "HLX" || platform == "ZELRA") lineEnd = otherLineEnd;
    if (platform != "HLX") return;
    bool hasScript = false;
    for (Wanted& one : wanted) {
        // An empty short name matches no line in isFrame(), so end() reports such a stanza as
        // missing.
        one.name = one.stanza->hlxName;
        hasScript = hasScript || one.name == "RECOVERY.DRMODE";
    }
    if (!hasScript) return; // on the platform HLX this script consists of several stanzas
    // The null stanza keeps end() from reporting these parts. Growing the vector can move its
    // elements, so `current` must not point into it yet.
    for (const char* const part : {"CFGFILES.CREATE", "RESTORE.DB", "START.SERVER"}) wanted.push_back({nullptr, part});
}

static bool isFrame(std::string_view line, std::string_view word, std::string_view name)
{
    // For a line of spaces the search gives npos; the minimum turns that into the line's length,
    // and the line becomes empty.
    const auto trim = [&line] { line.remove_prefix(std::min(line.find_first_not_of(' '), line.size())); };
    trim();
    if (name.empty() || !line.starts_with(word)) return false;
    line.remove_prefix(word.size());
    trim();
    // The first comparison ignores spaces and a carriage return at the end, the second cuts off
    // one further word. With the name LOG.VOLUMES, both "begin LOG.VOLUMES" and "begin LOG.VOLUMES
    // macro" match, but "begin LOG.VOLUMES a b" does not.
    return line.substr(0, line.find_last_not_of(" \r") + 1) == name || line.substr(0, line.rfind(' ')) == name;
}

void DrmPlanText::takeLine(std::string_view line, std::string& shown)
{
    const auto add = [&] { shown.append(line).push_back('\n'); };
    if (showsAll) return add();
    // While a stanza is open, its lines are copied without a search for other beginnings, up to
    // and including its end line.
    if (current) {
        add();
        if (!isFrame(line, "end ", current->name)) return;
        current->isDone = true;
        current = nullptr;
        return;
    }
    // Worked out before isFound is set below, so that the separator stands between stanzas and not
    // above the first one.
    const bool isFirst = std::none_of(wanted.begin(), wanted.end(), [](const Wanted& one) { return one.isFound; });
    for (Wanted& one : wanted) {
        // A stanza that is done is skipped, so a second one of the same name is not shown.
        if (one.isDone || !isFrame(line, "begin ", one.name)) continue;
        one.isFound = true;
        current = &one;
        if (!isFirst) shown += "\n" + drmSeparator() + "\n\n";
        return add();
    }
}

void DrmPlanText::take(std::string_view piece)
{
    std::string shown;
    // The pieces "ab\ncd" and "ef\n" give the lines "ab" and "cdef": what follows the last line
    // end waits in `rest` for the next piece.
    for (std::size_t end; (end = piece.find(lineEnd)) != piece.npos; piece.remove_prefix(end + 1)) {
        rest += piece.substr(0, end);
        takeLine(rest, shown);
        rest.clear();
    }
    rest += piece;
    if (!shown.empty()) show(shown);
}

std::vector<std::string> DrmPlanText::end()
{
    std::vector<std::string> missing;
    // A last line without a line end is completed here, so that it is shown and can still close or
    // open a stanza.
    if (!rest.empty()) take(std::string(1, lineEnd));
    for (const Wanted& one : wanted)
        if (one.stanza && !one.isFound) missing.emplace_back(one.stanza->title);
    return missing;
}

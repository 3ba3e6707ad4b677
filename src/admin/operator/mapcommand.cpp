// MAP: finds the server's routine at an address.
#include <algorithm>
#include <charconv>

#include "command/operands.h"
#include "kernel/paths.h"
#include "messages/command.h"
#include "output/stream.h"
#include "platform/file.h"
#include "platform/stack.h"

using Routines = std::vector<ProgramRoutine>;

static void showRange(OutStreamDesc* out, const Routines& routines)
{
    const std::size_t low = routines.front().address, high = routines.back().address + routines.back().size - 1;
    outPrintf(out, "%zu Entries. Address range: %zu..%zu (dec), %zx..%zx (hex)~", routines.size(), low, high, low,
              high);
}

static void lookUp(OutStreamDesc* out, const Routines& routines, const std::string& typed)
{
    std::uintptr_t address = 0;
    const std::size_t prefix = typed.starts_with("0x") ? 2 : 0;
    const char* const end = typed.data() + typed.size();
    const auto read = std::from_chars(typed.data() + prefix, end, address, 16);
    if (typed.empty()) return outPrintf(out, "usage - map lookup address (hex)~");
    if (read.ec != std::errc() || read.ptr != end) return outPrintf(out, "Error - Invalid address: %s~", typed.c_str());
    const auto behind = std::upper_bound(routines.begin(), routines.end(), address,
                                         [](std::uintptr_t at, const ProgramRoutine& one) { return at < one.address; });
    if (behind == routines.begin() || address - behind[-1].address >= behind[-1].size)
        return outPrintf(out, "Address %zx is in no function.~", address);
    outPrintf(out, "Address %zx is in function: %s, offset: %zx~", address, behind[-1].name.c_str(),
              address - behind[-1].address);
}

static int write(const std::string& path, const Routines& routines)
{
    std::string text;
    for (const ProgramRoutine& routine : routines) {
        char address[20];
        *std::to_chars(address, address + sizeof address - 1, routine.address, 16).ptr = 0;
        text += address + (" " + routine.name) + "\n";
    }
    File file; // never overwrites a file: it could be a volume
    if (const int error = file.open(path, fileWrite | fileCreate | fileExclusive)) return error;
    if (const int error = file.write(std::as_bytes(std::span(text)))) return error;
    return file.close();
}

static void dump(OutStreamDesc* out, const Routines& routines, const std::string& name)
{
    if (name.empty()) return outPrintf(out, "usage - map dump filename~");
    const std::string path = psInInstance(name);
    if (const int error = write(path, routines))
        outPrintf(out, "Error - Could not dump table to %s: %s~", path.c_str(), fileErrorText(error).c_str());
    else
        outPrintf(out, "dumped %zu table entries to %s~", routines.size(), path.c_str());
}

static AdmRc map(AdmCmdDesc& cmd)
{
    std::string word, argument;
    if (const AdmRc rc = admOperands(cmd, 0, {aText(word, 40), aText(argument, 1024)})) return rc;
    const Routines routines = word.empty() ? Routines() : programRoutines();
    if (!word.empty() && routines.empty()) outPrintf(cmd.out, "Error - Map table is not loaded.~");
    if (routines.empty()) return admRefuse(cmd, RC_UNKNOWN, ADM_UNKNOWN_CMD);
    if (admFits(word, "RANGE", 4)) showRange(cmd.out, routines);
    if (admFits(word, "LOOKUP", 4)) lookUp(cmd.out, routines, argument);
    if (admFits(word, "DUMP", 4)) dump(cmd.out, routines, argument);
    return RC_OK;
}

static const AdmCommands commands{{"MAP", map}};

/*
 * Decides whether a file may be overwritten by a list, and writes the list. The start of the
 * present content is judged by a function of the caller, and the file is replaced only if it
 * passes. Names in use are kept in one set for the whole process, so a write holds its name from
 * before the check until after the replacement.
 */
#include "kernel/listfile.h"

#include <algorithm>
#include <cerrno>
#include <set>
#include <utility>

#include "platform/file.h"
#include "platform/mutex.h"

bool psIsText(std::string_view start)
{
    // Tab to carriage return, 9 to 13, count as text; other characters below the blank, such as
    // zero bytes, do not.
    const auto isControl = [](unsigned char one) { return one < ' ' && (one < '\t' || one > '\r'); };
    return std::none_of(start.begin(), start.end(), isControl);
}

int psCheckList(const std::string& path, PsListStart* isSuch)
{
    std::string start;
    if (const int error = fileReadStart(path, start)) return error;
    // Leading line ends are skipped, so `isSuch` sees the first real line, or an empty text if
    // there is none.
    const std::size_t first = std::min(start.find_first_not_of("\r\n"), start.size());
    return start.empty() || isSuch(std::string_view(start).substr(first)) ? 0 : EEXIST;
}

int psWriteList(const std::string& path, std::string_view text, PsListStart* isSuch, unsigned mode)
{
    const ProcVolumeName name(path); // refuses a name reserved for a new volume, whose file may still be empty
    if (!name) return EEXIST;
    const int error = psCheckList(path, isSuch);
    return error ? error : fileReplace(path, text, mode);
}

// ---- Names of volumes ----------------------------------------------------------------------------------------------

static PkMutex namesMutex{"names in list files"};
static std::set<std::string> names GUARDED_BY(namesMutex);

ProcVolumeName::ProcVolumeName(const std::string& path) : name(fileResolve(path))
{
    const Locked lock(namesMutex);
    // When the name is taken already, the own copy is cleared so that the destructor does not
    // release the other holder's reservation.
    if (!names.insert(name).second) name.clear();
}

void ProcVolumeName::release()
{
    const Locked lock(namesMutex);
    // Empties the name as well, so a second release, such as the destructor's after an explicit
    // one, removes nothing.
    names.erase(std::exchange(name, {}));
}

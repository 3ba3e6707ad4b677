#include "admin/storage/commandfile.h"

#include <algorithm>
#include <set>
#include <utility>

#include "kernel/listfile.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "messages/drm.h"
#include "output/stream.h"
#include "platform/mutex.h"

static constexpr std::size_t longestLine = 255, longestCommand = 1500;

// ---- Commands ------------------------------------------------------------------------------------------------------

static std::string replaceWords(std::string_view text, const AdmCommandVolume& volume)
{
    struct Word {
        std::string_view name;
        std::string value;
    };
    const std::string name = volume.name.find(' ') == std::string::npos ? volume.name : '"' + volume.name + '"';
    const Word words[] = {{"&VOLDSN", volume.dataSet.value_or("&VOLDSN")},
                          {"&VOL", name},
                          {"&NL", "\n"},
                          {"&LOC", volume.location.value_or("&LOC")}};
    std::string made;
    while (!text.empty()) {
        const auto word = std::find_if(std::begin(words), std::end(words), [text](const Word& one) {
            return text.starts_with(one.name) || text.starts_with(strLower(one.name));
        });
        const bool isNone = word == std::end(words);
        made += isNone ? std::string(1, text.front()) : word->value;
        text.remove_prefix(isNone ? 1 : word->name.size());
    }
    return made;
}

// Appends the command to `lines`. Returns 0, or the exceeded length limit.
static std::size_t breakLines(std::string_view made, std::string& lines)
{
    const bool hasLines = made.find('\n') != made.npos;
    if (made.size() > longestCommand) return longestCommand;
    for (std::string_view rest = made; !rest.empty();) {
        const std::size_t end = std::min(rest.find('\n'), rest.size());
        if (hasLines && end > longestLine) return longestLine;
        const bool goesOn = end > longestLine;
        const std::string_view line = rest.substr(0, goesOn ? longestLine - 1 : end);
        lines.append(line).append(goesOn ? "+\n" : "\n");
        rest.remove_prefix(line.size());
        if (rest.starts_with('\n')) rest.remove_prefix(1);
    }
    return 0;
}

AdmRc admAddCommand(const AdmCmdDesc& cmd, std::string_view text, const AdmCommandVolume& volume, std::string& lines)
{
    std::string added;
    if (const std::size_t limit = breakLines(replaceWords(text, volume), added)) {
        outTextLogf(cmd.out, DRM_ORM_CMD_TOO_LONG, cmd.name, limit, volume.name);
        return RC_SYNTAX;
    }
    lines += added;
    return RC_OK;
}

AdmRc admCheckCommandText(const AdmCmdDesc& cmd, const std::string& text, const std::optional<std::string>& file)
{
    static constexpr std::size_t longestFile = 1025;
    const auto isBlank = [](const std::string& value) {
        return !value.empty() && value.find_first_not_of(" \t") == value.npos;
    };
    if (text.size() > longestLine) return admRefuse(cmd, RC_SYNTAX, DRM_ORM_CMD_STRING_TOO_LONG, longestLine);
    if (isBlank(text)) return admRefuse(cmd, RC_SYNTAX, DRM_INV_PARAMETER_VALUE, "CMD", text);
    if (!file) return RC_OK;
    if (file->size() > longestFile) return admRefuse(cmd, RC_SYNTAX, DRM_ORM_CMD_FILE_NAME_TOO_LONG, longestFile);
    return isBlank(*file) ? admRefuse(cmd, RC_SYNTAX, DRM_INV_PARAMETER_VALUE, "CMDFILENAME", *file) : RC_OK;
}

AdmRc admDemandCommandFile(const AdmCmdDesc& cmd)
{
    const std::string& administrator = cmd.administrator;
    if (options.systemAuthorityForFiles || administrator == serverConsole) return admDemandFiles(cmd);
    return admAuthOperator(administrator) == admOk ? RC_OK : admReply(cmd, admAuthAnyStorage(administrator));
}

// ---- Files ---------------------------------------------------------------------------------------------------------

static PkMutex mutex("command files being written");
static std::set<std::string> beingWritten GUARDED_BY(mutex);

AdmCommandFile::~AdmCommandFile()
{
    const Locked lock(mutex);
    if (isOpen()) beingWritten.erase(name);
}

AdmRc AdmCommandFile::open(const AdmCmdDesc& cmd, const std::string& wanted, bool appends)
{
    const std::string path = psInInstance(wanted);
    const Locked lock(mutex);
    if (beingWritten.contains(path)) {
        outTextLogf(cmd.out, DRM_CMD_FILE_LOCK_FAILURE, cmd.name, path);
        return RC_INUSE;
    }
    if (psCheckList(path, psIsText) || file.open(path, fileWrite | fileCreate | fileAppend)) {
        outTextLogf(cmd.out, DRM_CMD_FILE_OPEN_ERROR, cmd.name, path);
        return RC_IOERROR;
    }
    std::uint64_t oldSize = 0;
    replaces = !appends && file.size(oldSize) == 0 && oldSize > 0;
    name = path;
    beingWritten.insert(name);
    return RC_OK;
}

AdmRc AdmCommandFile::write(const AdmCmdDesc& cmd, const std::string& lines, const std::string& volume)
{
    if ((std::exchange(replaces, false) && file.resize(0)) || file.write(std::as_bytes(std::span(lines)))) {
        outTextLogf(cmd.out, DRM_CMD_FILE_WRITE_ERROR, cmd.name, name, volume);
        return RC_IOERROR;
    }
    hasLines = true;
    return RC_OK;
}

void AdmCommandFile::tellWritten(const AdmCmdDesc& cmd) const
{
    if (hasLines) outTextLogf(cmd.out, DRM_ORM_CMD_WRITTEN, cmd.name, name);
}

AdmValue aMediaForm(AdmMediaForm& form)
{
    return aWord<AdmMediaForm>(form, {{"STANDARD", 1, AdmMediaForm::standard},
                                      {"DETAILED", 1, AdmMediaForm::detailed},
                                      {"GUI", 1, AdmMediaForm::gui},
                                      {"MACRO", 1, AdmMediaForm::macro},
                                      {"CMD", 1, AdmMediaForm::commands}});
}

AdmRc admWriteCommands(const AdmCmdDesc& cmd, std::string_view text, const std::vector<AdmCommandVolume>& volumes,
                       const std::string& file, bool appends)
{
    std::string lines;
    AdmCommandFile written;
    if (!file.empty())
        if (const AdmRc rc = written.open(cmd, file, appends)) return rc;
    for (const AdmCommandVolume& volume : volumes) {
        if (const AdmRc rc = admAddCommand(cmd, text, volume, lines)) return rc;
        if (file.empty()) continue;
        if (const AdmRc rc = written.write(cmd, lines, volume.name)) return rc;
        lines.clear();
    }
    if (file.empty()) outWriteText(cmd.out, lines);
    written.tellWritten(cmd);
    return RC_OK;
}

// The volume definition file, which every start reads first: a text file in the folder of this instance with one volume
// per line, but no offline copies, since these are older. The file and its copy are each replaced as a whole.
#include "kernel/date.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "log/lvm_private.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/file.h"

// Reads the volume names and the token from the definition file or its copy, and rebuilds both
// files from the table of volumes. A line with the comment mark is a comment or carries the token;
// other lines that are not empty are volume names. Writing first reads the old file, so that its
// comments survive, and takes the token and the volumes from LVMV. Both files get the same text,
// one after the other.
static constexpr std::string_view commentMark = "#dsk_comment#", tokenMark = "page_shadow_token:";
static constexpr std::size_t tokenLength = 13;

static std::string fileName() { return psGetInstancePath() + "zoruzev.dsk"; }
static std::string copyName() { return fileName() + ".copy"; }
std::vector<std::string> lvmDefinitionFiles() { return {fileName(), copyName()}; }

namespace
{
struct DiskDefinitions {
    std::vector<std::string> comments; // without the comment that has the token
    std::vector<std::string> volumes;
    std::string token;
};
} // namespace

static void addLine(DiskDefinitions& definitions, const std::string& line)
{
    if (line.empty()) return;
    std::vector<std::string>& volumes = definitions.volumes;
    const std::size_t token = line.find(tokenMark);
    // The mark counts wherever it stands in the line. A token mark without it does not make a
    // token.
    if (line.find(commentMark) == std::string::npos) {
        // Keeps the order of the file and drops a name that is there already.
        if (std::find(volumes.begin(), volumes.end(), line) == volumes.end()) volumes.push_back(line);
    } else if (token == std::string::npos) {
        definitions.comments.push_back(line);
    } else {
        definitions.token = line.substr(token + tokenMark.size(), tokenLength);
    }
}

static DiskDefinitions readDefinitions(const std::string& file)
{
    DiskDefinitions definitions;
    std::string text;
    // An unreadable file is treated like an empty one, so that the caller can turn to the copy.
    if (const int error = fileReadAll(file, text))
        TRACE(LVM, "%s cannot be read: %s.\n", file.c_str(), fileErrorText(error).c_str());
    for (std::size_t from = 0; from < text.size();) {
        // The last line needs no line feed: in a text of 3 characters with a line feed at 1, the
        // lines end at 1 and 3, and the loop stops with the position at 4.
        const std::size_t end = std::min(text.find('\n', from), text.size());
        addLine(definitions, std::string(strTrim(std::string_view(text).substr(from, end - from))));
        from = end + 1;
    }
    return definitions;
}

static bool namesAnyVolume(const DiskDefinitions& definitions)
{
    return std::any_of(definitions.volumes.begin(), definitions.volumes.end(), fileExists);
}

// Reads the file. If no volume that it names exists, tries its copy.
static DiskDefinitions readFileOrCopy(bool& isCopy)
{
    DiskDefinitions definitions = readDefinitions(fileName());
    isCopy = false;
    if (namesAnyVolume(definitions)) return definitions;
    DiskDefinitions copy = readDefinitions(copyName());
    // If the file names volumes, but neither it nor the copy names one that exists, the file is
    // preferred.
    isCopy = definitions.volumes.empty() || namesAnyVolume(copy);
    return isCopy ? copy : definitions;
}

LvmRc lvmReadDiskDefFile(std::vector<std::string>& names, std::string& token)
{
    bool isCopy = false;
    const DiskDefinitions definitions = readFileOrCopy(isCopy);
    if (definitions.volumes.empty()) {
        outMsgf(LVM_DISKDEF_READERR, fileName());
        return lvmReadFailed;
    }
    if (isCopy) outMsgf(LVM_DISKDEF_COPY_USED, fileName(), copyName());
    names = definitions.volumes;
    token = definitions.token;
    return lvmOk;
}

static std::string newToken()
{
    const Date now = localDate();
    std::string token;
    for (const int part : {now.year, now.month, now.day, now.hour, now.minute, now.second})
        token += (part < 10 ? "0" : "") + std::to_string(part);
    return token;
}

static std::string textOf(const DiskDefinitions& definitions)
{
    std::string text;
    for (const std::string& comment : definitions.comments) text += comment + "\n";
    // Written even when the token is empty. addLine keeps this line out of the comments, so
    // rewriting the file does not multiply it.
    text.append(commentMark).append(tokenMark).append(definitions.token).append("\n");
    for (const std::string& volume : definitions.volumes) text += volume + "\n";
    return text;
}

// A file with the right content is not written again, so that a full disk does no harm.
static int replaceFile(const std::string& file, const std::string& text)
{
    std::string present;
    return fileReadAll(file, present) == 0 && present == text ? 0 : fileReplace(file, text);
}

LvmRc lvmWriteDefFile()
{
    // Made only if there is none yet; later calls write the same token.
    if (LVMV->shadowTokenOut.empty()) LVMV->shadowTokenOut = newToken();
    bool isCopy = false;
    DiskDefinitions definitions = readFileOrCopy(isCopy); // keeps the file's comments
    definitions.token = LVMV->shadowTokenOut;
    definitions.volumes.clear();
    for (const auto& disk : LVMV->disks)
        if (disk && disk->state != LvmCopyState::offline) definitions.volumes.push_back(disk->name);

    const std::string text = textOf(definitions);
    for (const std::string& file : lvmDefinitionFiles()) {
        // If the first file fails, the loop ends before the copy is touched, which then still has
        // its earlier text.
        const int error = replaceFile(file, text);
        if (!error) continue;
        TRACE(LVM, "%s cannot be written: %s.\n", file.c_str(), fileErrorText(error).c_str());
        outMsgf(LVM_DISKDEF_WRITERR, file);
        return lvmWriteFailed;
    }
    return lvmOk;
}

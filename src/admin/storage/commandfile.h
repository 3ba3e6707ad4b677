// Writes a command for each volume to a file, by filling in a template:
//
//     AdmCommandFile file;
//     if (AdmRc rc = file.open(cmd, name, append)) return rc;
//     if (AdmRc rc = admAddCommand(cmd, "checkout libvolume lib &VOL", {.name = volume}, lines)) return rc;
//     if (AdmRc rc = file.write(cmd, lines, volume)) return rc;
//
// The template can contain &VOL for the volume, &LOC for its location, &VOLDSN for its data set and &NL for a line end.
#pragma once

#include <optional>

#include "admin/admoperand.h"
#include "command/change.h"
#include "platform/file.h"

struct AdmCommandVolume {
    std::string name{};
    std::optional<std::string> location{}, dataSet{}; // null: the word in the template stays
};
// Appends the command's lines to `lines`. A command that is too long is reported and not appended.
[[nodiscard]] AdmRc admAddCommand(const AdmCmdDesc& cmd, std::string_view text, const AdmCommandVolume& volume,
                                  std::string& lines);
[[nodiscard]] AdmRc admCheckCommandText(const AdmCmdDesc& cmd, const std::string& text,
                                        const std::optional<std::string>& file); // the operands CMD and CMDFILENAME

// The formats of queries that can write a command for each volume.
enum class AdmMediaForm { standard, detailed, gui, macro, commands };
AdmValue aMediaForm(AdmMediaForm& form);
[[nodiscard]] AdmRc admDemandCommandFile(const AdmCmdDesc& cmd);
// Writes the commands of all volumes to the file, or shows them if `file` is empty.
[[nodiscard]] AdmRc admWriteCommands(const AdmCmdDesc& cmd, std::string_view text,
                                     const std::vector<AdmCommandVolume>& volumes, const std::string& file,
                                     bool appends);

class AdmCommandFile // only one writer at a time can have the file open
{
public:
    AdmCommandFile() = default;
    ~AdmCommandFile();
    AdmCommandFile(const AdmCommandFile&) = delete;
    AdmCommandFile& operator=(const AdmCommandFile&) = delete;

    // open() and write() report errors. Unless `appends`, the first write() replaces what the file had.
    [[nodiscard]] AdmRc open(const AdmCmdDesc& cmd, const std::string& name, bool appends);
    [[nodiscard]] AdmRc write(const AdmCmdDesc& cmd, const std::string& lines, const std::string& volume);
    bool isOpen() const { return file.isOpen(); }
    void tellWritten(const AdmCmdDesc& cmd) const; // reports the file if commands were written

private:
    std::string name{};
    File file;
    bool hasLines = false, replaces = false;
};

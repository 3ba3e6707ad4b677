// Commands that are made out of a text, one for each of some volumes, and the files that they go to:
//
//     AdmCommandFile file;
//     if (AdmRc rc = file.open(cmd, name, append)) return rc;
//     if (AdmRc rc = file.write(cmd, "checkout libvolume lib &VOL", {.name = volume})) return rc;
//
// In the text &VOL stands for the volume, &LOC for its place, &VOLDSN for its data set and &NL for the end of a line.
#pragma once

#include <optional>

#include "admin/admoperand.h"
#include "command/admchange.h"
#include "platform/file.h"

struct AdmCommandVolume {
    std::string name{};
    std::optional<std::string> location{}, dataSet{}; // null: the text keeps the words for them
};
// Adds the command's lines; else says that it is too long: nothing is added.
[[nodiscard]] AdmRc admAddCommand(const admCmdDesc& cmd, std::string_view text, const AdmCommandVolume& volume,
                                  std::string& lines);
// What CMD and CMDFILENAME may hold; says what is wrong with them.
[[nodiscard]] AdmRc admCheckCommandText(const admCmdDesc& cmd, const std::string& text,
                                        const std::optional<std::string>& file);

// How queries of volumes answer that can write such commands.
enum class AdmMediaForm { standard, detailed, gui, macro, commands };
AdmValue aMediaForm(AdmMediaForm& form);
// Who may have such commands written by a query.
[[nodiscard]] AdmRc admDemandCommandFile(const admCmdDesc& cmd);
// Those of all the volumes, to the file; without a name they are shown.
[[nodiscard]] AdmRc admWriteCommands(const admCmdDesc& cmd, std::string_view text,
                                     const std::vector<AdmCommandVolume>& volumes, const std::string& file,
                                     bool appends);

class AdmCommandFile // that commands add to, one after the other; nobody else writes to it meanwhile
{
public:
    AdmCommandFile() = default;
    ~AdmCommandFile();
    AdmCommandFile(const AdmCommandFile&) = delete;
    AdmCommandFile& operator=(const AdmCommandFile&) = delete;

    // Both say what is wrong. What the file held before is lost, unless `appends`.
    [[nodiscard]] AdmRc open(const admCmdDesc& cmd, const std::string& name, bool appends);
    [[nodiscard]] AdmRc write(const admCmdDesc& cmd, std::string_view text, const AdmCommandVolume& volume);
    bool isOpen() const { return file.isOpen(); }
    void tellWritten(const admCmdDesc& cmd) const; // if anything was

private:
    std::string name{};
    File file;
    bool hasLines = false;
};

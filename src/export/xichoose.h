// The list of files that an export takes, in the order in which they lie on volumes. It stays in the database if the
// export can be restarted.
#pragma once

#include <set>
#include <unordered_set>

#include "export/xisessions.h"

class XiChosenFiles
{
public:
    XiChosenFiles(std::string identifier, bool lasts);
    ~XiChosenFiles();
    XiChosenFiles(const XiChosenFiles&) = delete;
    XiChosenFiles& operator=(const XiChosenFiles&) = delete;

    // isChosen: an earlier run has chosen the files.
    [[nodiscard]] XiRc open(bool isChosen);
    [[nodiscard]] XiRc add(const ExportObject& file); // does nothing if the list has the file already
    [[nodiscard]] XiRc endOfChoice();
    std::uint32_t size() const { return count; }

    // The next file in the order of reading. False: there are no more files, or `failure` has the error.
    [[nodiscard]] bool next(ExportObject& file, XiRc& failure);
    // Marks files as committed on the other server. Files in groups are not marked, and are sent again after a restart.
    [[nodiscard]] XiRc noteExported(const std::vector<ExportObject>& files);

    // Marks the files of these filespaces as not exported. Removes filespaces without exported files from `from`.
    [[nodiscard]] XiRc exportAgain(std::set<std::pair<std::uint32_t, std::uint32_t>>& from);

private:
    [[nodiscard]] XiRc readPiece();

    const std::string identifier;
    const bool lasts;
    std::unique_ptr<TbHandle> temporary;
    std::unique_ptr<TmTxn> txn;
    std::uint32_t count = 0, inTxn = 0;
    std::vector<ExportObject> piece;
    std::size_t given = 0; // files of `piece` that were returned
    ExportObject last{};   // the next piece begins behind it
    bool isAtEnd = false;
};

struct XiReplaced { // for exporting the successors of versions that expired during the export
    Date since{};   // the start of the export
    std::unordered_set<std::uint64_t> sent{};
    std::unordered_set<std::uint64_t> bases{}; // files exported as bases of deltas
};
// Chooses the export's files. With `replaced`: active files stored since the export's start that have not been sent.
[[nodiscard]] XiRc xiChooseFiles(const XiExport& run, XiChosenFiles& files, const XiReplaced* replaced = nullptr);

// Whether a file is exported without its data: it is older than FROMDATE, and the importing server only learns that it
// was deleted, is on hold, or has had its event.
bool xiGoesWithoutData(const XiParms& parms, const BackupObject& backup);
inline bool xiGoesWithoutData(const XiParms& parms, const ArchiveObject& row) { return row.inserted < parms.from; }
inline bool xiGoesWithoutData(const XiParms&, const SpaceManagedObject&) { return false; }

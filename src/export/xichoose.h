// Which files an export takes. All are chosen before the first one is read, so that each volume is read once, from its
// beginning to its end. The list of an export that can be taken up again lasts; any other one is gone with it.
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

    // An earlier run has chosen them already: what it has not exported is still to come.
    [[nodiscard]] XiRc open(bool isChosen);
    [[nodiscard]] XiRc add(const ExportObject& file); // one that is there already stays
    [[nodiscard]] XiRc endOfChoice();
    std::uint32_t size() const { return count; } // that were added

    // In the order in which they are read. False: there are no more, or `failure` tells why not.
    [[nodiscard]] bool next(ExportObject& file, XiRc& failure);
    // They have lasted where they were to go. Members of groups go again when the export is taken up again, for the
    // importing server gives up groups that have not become complete.
    [[nodiscard]] XiRc noteExported(const std::vector<ExportObject>& files);

    // The files of these filespaces; afterwards these are those from which some had been exported.
    [[nodiscard]] XiRc exportAgain(std::set<std::pair<std::uint32_t, std::uint32_t>>& from);

private:
    [[nodiscard]] XiRc readPiece();
    [[nodiscard]] XiRc beginTxn();

    const std::string identifier;
    const bool lasts;
    std::unique_ptr<tbHandle> temporary;
    std::unique_ptr<tmTxn> txn; // while files are added to a list that lasts
    std::uint32_t count = 0, inTxn = 0;
    std::vector<ExportObject> piece;
    std::size_t given = 0; // of the piece
    ExportObject last{};   // before the next piece
    bool isAtEnd = false;
};

struct XiReplaced {                            // what goes in place of versions that have gone before their turn
    Date since{};                              // when the export began: it was stored after that
    std::unordered_set<std::uint64_t> sent{};  // it has gone over already
    std::unordered_set<std::uint64_t> bases{}; // these, too, and the other server knows them as such
};
// From the filespaces of the run, as its parameters say; later only what takes the place of versions that have gone.
[[nodiscard]] XiRc XiChooseFiles(const XiExport& run, XiChosenFiles& files, const XiReplaced* replaced = nullptr);

// An old version that has gone from its client since the first date of the export. The importing server has it, and
// only has to be told that it is no longer the current one.
bool xiOnlyDeactivates(const XiParms& parms, const BackupObject& backup);

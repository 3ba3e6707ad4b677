// Exports to other servers, as the database remembers them: they can be interrupted, by a person or by a halt, and
// taken up again until everything has arrived. An export that cannot has no rows of its own.
#pragma once

#include <optional>
#include <string>

#include "command/command.h"
#include "db/table.h"
#include "export/xi.h"

enum class XiState : std::uint8_t { // fixed: stored
    defined = 1,                    // by its command; the process has not begun to work
    running = 2,
    suspended = 3,
    complete = 4,
    suspending = 5,
    deleted = 6 // its other rows go first
};
enum class XiPhase : std::uint8_t { definitions = 1, identify = 2, files = 3 }; // fixed: stored; identify: which files

struct ExportSession {
    std::string identifier{}; // the key
    XiState state = XiState::defined;
    std::uint32_t process = 0;
    Date started{};
    XiPhase phase = XiPhase::definitions;
    std::string command{};
    std::uint32_t totalMinutes = 0, lastMinutes = 0;
    std::uint16_t restarts = 0;
    Date lastStart{}, lastSuspend{};
    std::uint32_t domains = 0, policySets = 0, schedules = 0, mgmtClasses = 0, copyGroups = 0, admins = 0;
    std::uint32_t optionSets = 0, nodes = 0, filespaces = 0;
    std::uint32_t archives = 0, backups = 0, spaceManaged = 0;
    std::uint32_t failedArchives = 0, failedBackups = 0, failedSpaceManaged = 0;
    std::uint32_t unused = 0;
    std::uint64_t bytes = 0;
    std::uint32_t files = 0; // that are to go over
    std::uint32_t errors = 0;
    std::uint64_t filespaceMark = 0;
};
extern const Table<ExportSession> exportSessions;

struct ExportFilespace { // that the export has reached
    std::string identifier{}, node{}, name{};
    std::string nameOnTarget{}; // see xiNoteName
    std::uint64_t place = 0;    // see xiPlaceOf; 0: an earlier release has not noted it
};
// The numbers of a filespace and its node, by which it is known again: another one can have got these names since.
inline std::uint64_t xiPlaceOf(std::uint32_t node, std::uint32_t fs) { return std::uint64_t{node} << 32 | fs; }
extern const Table<ExportFilespace> exportFilespaces;
// Two long names have no room in a row. The tag in front, with which no name begins, stands for the same one; what
// differs at its end follows: how many bytes are left out there (one byte), and what takes their place. An empty one:
// refused.
std::string xiNoteName(const std::string& name, const std::string& onTarget);
std::string xiNotedName(const ExportFilespace& row);

struct ExportObject { // chosen for the export, in its order
    std::string identifier{};
    std::uint32_t volume = 0, position = 0;
    std::uint64_t id = 0;
    bool isExported = false;
    std::uint16_t copyType = 0; // 1 backup, 2 archive, 4 space-managed
    std::uint64_t size = 0;
    bool isGrouped = false;
    bool wasActive = false; // a backup, when it was chosen or at the last date
};
extern const Table<ExportObject> exportObjects;
struct ExportObjectId { // the same by its id
    std::string identifier{};
    std::uint64_t id = 0;
    std::uint32_t volume = 0, position = 0;
    bool isExported = false, isSkipped = false;
};
extern const Table<ExportObjectId> exportObjectIds;

// For whoever changes what an export has, until the transaction ends; nobody takes long. False: the wait was in vain.
[[nodiscard]] bool XiLockExport(tmTxnDesc* txn, const std::string& identifier);

// These two in a transaction of their own. TbRc.
[[nodiscard]] int xiUpdateExportSession(const std::string& identifier,
                                        const std::function<void(ExportSession&)>& change); // as it is now
[[nodiscard]] int xiDeleteExport(const std::string& identifier);                            // with all that it has

enum class XiWhichObjects { all, finished }; // finished: exported, and nobody asks for them as members of a group
// In transactions of its own, so that a long list never holds the log. TbRc.
[[nodiscard]] int imDelExportObjects(const std::string& identifier, XiWhichObjects which, std::uint64_t& count);

// Enters a new export to a server, whose process has this number. Without an identifier it gets one. RC_EXISTS: it has
// been taken, RC_ERROR: a table has failed.
[[nodiscard]] AdmRc xiRegisterExportSession(XiParms& parms, ProcessNumber process);
// What the process has done so far, when it begins with another phase; and what becomes of it in the end: one that can
// go on stays. The answer has what all its runs have done.
[[nodiscard]] XiRc xiNotePhase(const XiParms& parms, XiPhase phase);
ExportSession xiNoteEnd(const XiParms& parms, XiRc rc);

[[nodiscard]] bool XiSuspendExport(const std::string& identifier); // false: it does not run, or is being cancelled

// Start step: exports that a halt has interrupted are suspended, and what is left of others goes.
int xiInit();

// Built with the restart: takes up a suspended export, which the transaction has locked, and ends that. RC_OK, or after
// a message.
[[nodiscard]] AdmRc XiRestartOperation(admCmdDesc& cmd, tmTxn& txn, const ExportSession& session);

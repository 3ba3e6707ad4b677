// Restartable exports, which go to another server. Only these exports have rows in the database.
#pragma once

#include <string>

#include "command/command.h"
#include "db/table.h"
#include "export/xi.h"

enum class XiState : std::uint8_t { // fixed: stored
    defined = 1,                    // not begun
    running = 2,
    suspended = 3,
    complete = 4,
    suspending = 5,
    deleted = 6 // while its other rows are deleted
};
enum class XiPhase : std::uint8_t { definitions = 1, identify = 2, files = 3 }; // fixed: stored; identify chooses files

struct ExportSession {
    std::string identifier{};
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
    std::uint32_t files = 0;
    std::uint32_t errors = 0;
    std::uint64_t filespaceMark = 0;
};
extern const Table<ExportSession> exportSessions;

struct ExportFilespace { // a filespace that the export has reached
    std::string identifier{}, node{}, name{};
    std::string nameOnTarget{}; // see xiNoteName
    std::uint64_t place = 0;    // see xiPlaceOf; 0: an earlier release has not noted it
};
// Identifies a filespace by its own and its node's number.
inline std::uint64_t xiPlaceOf(std::uint32_t node, std::uint32_t fs) { return std::uint64_t{node} << 32 | fs; }
extern const Table<ExportFilespace> exportFilespaces;
// Encodes the name that the importing server gives a filespace. Empty: that server has refused the filespace.
// unicodeTag: the same name as here. unicodeTag, a byte n, text: the name here, with its last n bytes replaced by the
// text. Any other text: the whole name.
std::string xiNoteName(const std::string& name, const std::string& onTarget);
std::string xiNotedName(const ExportFilespace& row);

struct ExportObject { // a file chosen for the export
    std::string identifier{};
    std::uint32_t volume = 0, position = 0;
    std::uint64_t id = 0;
    bool isExported = false;
    std::uint16_t copyType = 0; // 1 backup, 2 archive, 4 space-managed
    std::uint64_t size = 0;
    bool isGrouped = false;
    bool wasActive = false; // for a backup: active when it was chosen, or at the command's TODATE
};
extern const Table<ExportObject> exportObjects;
struct ExportObjectId { // a chosen file, found by its id; this release only deletes such rows
    std::string identifier{};
    std::uint64_t id = 0;
    std::uint32_t volume = 0, position = 0;
    bool isExported = false, isSkipped = false;
};
extern const Table<ExportObjectId> exportObjectIds;

// Locks an export until the transaction ends.
[[nodiscard]] bool xiLockExport(TmTxnDesc* txn, const std::string& identifier);

// xiUpdateExportSession and xiDeleteExport have transactions of their own.
[[nodiscard]] TbRc xiUpdateExportSession(const std::string& identifier,
                                         const std::function<void(ExportSession&)>& change);
[[nodiscard]] TbRc xiDeleteExport(const std::string& identifier); // with all its rows

// Deletes an export's list of files in several transactions.
[[nodiscard]] TbRc xiDelExportObjects(const std::string& identifier, std::uint64_t& count);

// Registers a new export, and gives it an identifier if it has none. RC_EXISTS: the identifier is in use.
[[nodiscard]] AdmRc xiRegisterExportSession(XiParms& parms, ProcessNumber process);
// xiNotePhase records that a phase begins; xiNoteEnd that a run has ended, and returns the totals of all runs.
[[nodiscard]] XiRc xiNotePhase(const XiParms& parms, XiPhase phase);
ExportSession xiNoteEnd(const XiParms& parms, XiRc rc);

// Called at the start: exports that were running become suspended.
int xiInit();

// Restarts a suspended export that the transaction has locked. Failures are reported.
[[nodiscard]] AdmRc xiRestartOperation(AdmCmdDesc& cmd, TmTxn& txn, const ExportSession& session);

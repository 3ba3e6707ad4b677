// Exports and imports: what one of them was asked for and has done, where its records go to or come from, and the rows
// by which each type of record finds who reads it.
//
//     export command -> XiParms -> XiExport: header, definitions, file data, trailer -> XiOutput (volumes, a server)
//     import command -> XiParms -> XiImport: reads XiInput record by record          -> the handler of each type
#pragma once

#include <array>
#include <atomic>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "export/xirecord.h"
#include "inventory/imtables.h"
#include "platform/mutex.h"
#include "process/process.h"
#include "storage/sequential/assdstream.h"

enum XiRc : int { // fixed: trailers and the activity summary have them
    xiOk = 0,
    xiSuspended = 3,
    xiShreddable = 13, // the data may not leave its pool
    xiRefused = -2,    // after a message
    xiNoMemory = -3,
    xiProtocol = -5, // the other side does not make sense
    xiStreamFailed = -6,
    xiInternal = -7,
    xiSessionLost = -8,
    xiCancelled = -9,
    xiNotAuthorized = -10,
    xiTxnFailed = -12,
    xiTooNew = -14
};

enum class XiKind : std::uint8_t { admin = 0, node = 1, policy = 2, server = 3 }; // fixed: sent and stored
enum class XiFileData : std::uint8_t {                                            // fixed: sent
    none = 0,
    all = 1,
    archive = 2,
    backup = 3,
    spaceManaged = 4,
    activeBackup = 5,
    allActive = 6
};

// What is counted. The first ones and all failures are also columns of the table of exports.
enum XiCount {
    xiDomains,
    xiPolicySets,
    xiSchedules,
    xiMgmtClasses,
    xiCopyGroups,
    xiAdmins,
    xiOptionSets,
    xiNodes,
    xiFilespaces,
    xiArchives,
    xiBackups,
    xiSpaceManaged,
    xiFailedArchives,
    xiFailedBackups,
    xiFailedSpaceManaged,
    xiErrors, // definitions
    xiCountOf
};

struct XiRestartFs { // that an earlier run of the export has begun
    std::string node{}, name{}, nameOnTarget{};
    std::uint64_t place = 0; // see ExportFilespace
};

class XiWake;

// One export or import. The process shows it, and its threads share it: what the command has set does not change any
// more, the rest is atomic.
class XiParms : public procStatus
{
public:
    XiParms() { countsItems = countsBytes = true; }
    std::string text() override;
    void cancel() override;
    bool canCancel() const override { return !isSuspending(); }
    bool suspend(); // false: it is being cancelled already
    bool isSuspending() const { return suspending.load(std::memory_order_relaxed); }
    XiRc whyStop() const; // xiOk: go on

    void count(XiCount what, std::uint32_t by = 1)
    {
        counts[what] += by;
        if (what < xiFailedArchives) items += by;
    }

    // What was asked for. Patterns have their wildcards as they were typed; an empty list: all.
    bool isImport = false;
    XiKind kind = XiKind::server;
    XiKind streamKind = XiKind::server; // of an import: what was exported
    std::string administrator{};
    std::string command{};     // as messages call it: "EXPORT NODE"
    std::string commandText{}; // the whole line
    std::vector<std::string> nodes{}, domains{}, admins{};
    unsigned classes = 0;                                   // that the administrators hold, as bits; 0: any
    std::vector<std::string> filespaces{}, uniFilespaces{}; // names in this code page, and in UTF-8 without the tag
    std::vector<std::uint32_t> fsIds{};
    std::string fileList{};
    XiFileData fileData = XiFileData::none;
    Date from{}, to = foreverDate; // files stored meanwhile
    XiCipher cipher = XiCipher::aes;
    bool preview = false, replaceDefs = false, datesRelative = false, mergeFilespaces = false, proxyNodeAssoc = false;
    bool previewImport = false, allowShreddable = false, toc = false, noSpan = false;
    AsSdVolumes volumes{};         // without a server
    std::string usedVolumesFile{}; // gets their names; empty: none
    std::string server{};          // to which it goes, or from which it comes; empty: volumes

    // Of exports to a server.
    std::string identifier{};
    bool isRestartable = false; // with a server: files go over in transactions, and it can be suspended
    bool isRestarted = false;
    std::vector<XiRestartFs> restartFilespaces{};

    std::atomic<ProcessNumber> process{0}; // that it is

    // What became of it.
    std::array<std::atomic<std::uint32_t>, xiCountOf> counts{};
    std::atomic<bool> isIncomplete{false}; // files were left out, which has been told: that is no success
    int streamVersion = xiVersion;
    Date started = LatestDate(), streamDate{}; // of the export, for an import too
    std::vector<std::string> usedVolumes{};

private:
    friend class XiWake;
    pkMutex mutex{"&(parms->mutex)"};
    std::vector<const XiWake*> wakes GUARDED_BY(mutex);
    std::atomic<bool> suspending{false};
};

// As long as it lives, a cancel or a suspension calls its routine, from another thread: the work may be waiting.
class XiWake
{
public:
    XiWake(XiParms& parms, std::function<void()> routine);
    ~XiWake();
    XiWake(const XiWake&) = delete;
    XiWake& operator=(const XiWake&) = delete;

private:
    friend class XiParms;
    XiParms& parms;
    const std::function<void()> routine;
};

// ---- Exports -------------------------------------------------------------------------------------------------------

class XiOutput // where the records go
{
public:
    virtual ~XiOutput() = default;
    [[nodiscard]] virtual XiRc open() = 0; // these all after a message
    [[nodiscard]] virtual XiRc write(std::span<const std::byte> record) = 0;
    // A server answers under which name it keeps the filespace. xiRefused: it does not take it, nor its files.
    [[nodiscard]] virtual XiRc writeFilespace(std::span<const std::byte> record, const std::string& /*node*/,
                                              const Filespace& /*row*/)
    {
        return write(record);
    }
    // What another server gets between these lasts there together or not at all: xiTxnFailed.
    [[nodiscard]] virtual XiRc beginTxn() { return xiOk; }
    // `leftOut`: the ids of files that it has not taken all the same.
    [[nodiscard]] virtual XiRc endTxn(std::vector<std::uint64_t>& /*leftOut*/) { return xiOk; }
    std::uint32_t mostFiles = 0; // in one of these; 0: as many as usual, as with the next one
    std::uint64_t mostBytes = 0;
    bool takesData = true; // false: only what describes the objects

    // After a success all has arrived. What was written is given up else.
    [[nodiscard]] virtual XiRc close(XiRc result) = 0;
};

struct XiAnnounced { // the names of a filespace when its record went over; it may have others by now
    std::string node{}, filespace{};
    std::size_t number = 0; // of its record, from 1 on
};

struct XiExport {
    XiParms& parms;
    XiOutput* output = nullptr; // null: a preview, which counts all the same
    std::map<std::pair<std::uint32_t, std::uint32_t>, XiAnnounced> filespaces{}; // that are exported, by node and id
    bool isRepeated = false; // what is written now has been counted by an earlier run

    [[nodiscard]] XiRc write(std::span<const std::byte> record);
    const XiAnnounced* announced(std::uint32_t node, std::uint32_t filespace) const; // null: nobody awaits its files
};

// Built with the definitions: domains and what is in them, administrators, nodes, filespaces, access rules.
[[nodiscard]] XiRc XiExportDefinitions(XiExport& run);

// Built with the file data: the objects of these nodes, each with its data. Called when FILEDATA is not NONE.
[[nodiscard]] XiRc XiExportFileData(XiExport& run);
// Built with the export to servers: signs on at parms.server. Null after a message.
[[nodiscard]] std::unique_ptr<XiOutput> XiConnectTarget(XiParms& parms);
// Whether the names of the used volumes can go into this file: it is new, empty, or has had such names.
bool xiCanListVolumesIn(const std::string& file);

// Runs an export as a process: what its command, and a restart, call. It begins to work when `prepare` has done what
// needs the process's number, and not at all when that answers false, after a message.
[[nodiscard]] ProcRc XiBeginExport(const std::shared_ptr<XiParms>& parms, ProcessNumber& process,
                                   const std::function<bool(ProcessNumber)>& prepare = {});

// ---- Imports -------------------------------------------------------------------------------------------------------

struct XiAccepted { // where a new file goes
    std::uint32_t node = 0, fs = 0, managementClass = 0, copyGroup = 0;
    std::string pool{};
    std::uint64_t id = 0;
};

class XiInput // where the records come from
{
public:
    virtual ~XiInput() = default;
    [[nodiscard]] virtual XiRc open() = 0;                          // these after a message
    [[nodiscard]] virtual XiRc read(std::span<std::byte> data) = 0; // all of it
    // Definitions can be read to their end before the first one is taken, so that a stream without an end changes
    // nothing. Who waits for answers to his records does not send them so.
    virtual bool sendsAhead() const { return false; }
    [[nodiscard]] virtual XiRc reply(std::span<const std::byte> /*record*/) { return xiOk; } // to a server that sends
    [[nodiscard]] virtual XiRc accept(const XiAccepted& /*file*/) { return xiOk; }           // before its data is read
};

class XiRecords // read one by one
{
public:
    XiRecords(XiInput& input, const XiParms& parms) : input(input), parms(parms) {}
    virtual ~XiRecords() = default;

    // The next one; the data of an object that nobody has taken is passed over. Valid until the next call.
    [[nodiscard]] XiRc next();
    XiType type() const { return static_cast<XiType>(bytes[2]); }
    std::span<const std::byte> record() const { return bytes; }

    // After an object's record: its data, piece by piece, valid until the next call. An empty piece: that was all.
    [[nodiscard]] virtual XiRc nextData(std::span<const std::byte>& piece);

    [[nodiscard]] XiRc readDefinitions(); // all that stands before the first object, for next() to give

protected:
    std::vector<std::byte> bytes; // of the one that was read last

private:
    [[nodiscard]] XiRc readHeader();
    [[nodiscard]] XiRc readRest();
    [[nodiscard]] XiRc readNext();

    XiInput& input;
    const XiParms& parms;
    std::array<std::byte, xiRecordHeader> header{}; // of the next record, when it was read already
    bool hasHeader = false;
    std::deque<std::vector<std::byte>> ahead;
};

class XiImportPart // what a family of handlers keeps for the length of an import
{
public:
    virtual ~XiImportPart() = default;
    // After the last record, or the first failure: what is open lasts, or is undone. Gives the code that counts then.
    virtual XiRc end(XiRc result) = 0;
};

struct XiImport {
    XiParms& parms;
    XiRecords& records;
    XiInput& input;
    std::unique_ptr<XiImportPart> definitions{}, files{}; // made by the first handler that needs them

    // The other server says what belongs together, and waits for an answer at the end. After the first failure with a
    // file it is passed over until then.
    bool isInTxn = false;
    XiRc receiveFailure = xiOk;
    int refusal = 0; // why the last file or transaction was not taken, as clients learn it
};

// How the records of a type are read. Whoever has no business with a kind of import is not asked.
struct XiRecordRow {
    XiType type;
    const char* name;               // for the trace
    unsigned kinds;                 // see xiIn
    XiRc (*read)(XiImport& import); // import.records.record(); the data behind it is passed over unless it is taken
    bool isFileData = false;        // only when FILEDATA is not NONE
};
template <typename... Kind> constexpr unsigned xiIn(Kind... kinds)
{
    return (... | (1U << static_cast<unsigned>(kinds)));
}
inline constexpr unsigned xiInAll = xiIn(XiKind::admin, XiKind::node, XiKind::policy, XiKind::server);
void xiRegisterRecords(std::span<const XiRecordRow> rows); // when the program starts; the rows stay where they are

// Whether files of this node are to be taken. Not when it fits none of the patterns, or could not be registered.
[[nodiscard]] bool XiTakesNode(XiImport& import, const std::string& node);

// Reads a stream to its end, tells what came of it and notes it in the activity summary.
[[nodiscard]] XiRc XiImportStream(XiParms& parms, XiInput& input);
[[nodiscard]] bool XiImportVolumes(XiParms& parms); // the work of a process

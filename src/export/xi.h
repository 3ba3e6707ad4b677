// Exports and imports: parameters, results, where records go to or come from, and the handlers for types of records.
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
#include <set>
#include <string>
#include <vector>

#include "export/xirecord.h"
#include "inventory/imtables.h"
#include "platform/mutex.h"
#include "process/process.h"
#include "storage/sequential/assdstream.h"

enum XiRc : int { // fixed: stored in trailers
    xiOk = 0,
    xiSuspended = 3,
    xiShreddable = 13, // the data may not leave its pool
    xiRefused = -2,    // with a message
    xiNoMemory = -3,
    xiProtocol = -5,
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
    xiKnown,  // files of an import that were there already
    xiErrors, // in definitions
    xiCountOf
};

struct XiRestartFs { // a filespace that an earlier run of the export has reached
    std::string node{}, name{}, nameOnTarget{};
    std::uint64_t place = 0; // see xiPlaceOf
};

class XiCancelHook;

// One export or import, shown by its process and shared by its threads.
class XiParms : public ProcStatus
{
public:
    XiParms() { countsItems = countsBytes = true; }
    std::string text() override;
    void cancel() override;
    XiRc whyStop() const; // xiOk: go on
    bool choosesFilespaces() const { return !filespaces.empty() || !uniFilespaces.empty() || !fsIds.empty(); }

    bool lacksAny() const { return isIncomplete || counts[xiErrors]; } // files, or definitions

    void count(XiCount what, std::uint32_t by = 1)
    {
        counts[what] += by;
        if (what < xiFailedArchives) items += by;
    }

    // Parameters. Patterns have their wildcards as they were typed.
    bool isImport = false;
    XiKind kind = XiKind::server;
    XiKind streamKind = XiKind::server; // of an import: what was exported
    std::string administrator{};
    std::string command{}; // as messages call it: "EXPORT NODE"
    std::string commandText{};
    std::vector<std::string> nodes{}, domains{}, admins{}; // empty: all
    unsigned classes = 0; // classes of rights that the administrators hold, as bits; 0: any
    std::vector<std::string> filespaces{}, uniFilespaces{}; // in the server's code page; in Unicode
    std::vector<std::uint32_t> fsIds{};                     // no names and no ids: all filespaces
    std::string fileList{};
    XiFileData fileData = XiFileData::none;
    Date from{}, to = foreverDate;
    XiCipher cipher = XiCipher::aes;
    bool preview = false, replaceDefs = false, datesRelative = false, mergeFilespaces = false, proxyNodeAssoc = false;
    bool previewImport = false, allowShreddable = false, toc = false, noSpan = false;
    AsSdVolumes volumes{};
    std::string usedVolumesFile{}; // for the names of the volumes written; empty: none
    std::string server{};          // the other server; empty: the export or import uses volumes

    // For exports from one server to another.
    std::string identifier{};
    bool isRestartable = false; // files go in transactions, and the export can be suspended
    bool isRestarted = false;
    std::vector<XiRestartFs> restartFilespaces{};

    std::atomic<ProcessNumber> process{0};

    // Results.
    std::array<std::atomic<std::uint32_t>, xiCountOf> counts{};
    std::atomic<bool> isIncomplete{false}; // files were left out, after messages
    int streamVersion = xiVersion;
    Date started = latestDate(), streamDate{}; // streamDate: the date in the stream's header
    std::vector<std::string> usedVolumes{};
    std::vector<std::string> renamed{}; // filespaces of an import, with their new names

private:
    friend class XiCancelHook;
    PkMutex mutex{"&(parms->mutex)"};
    std::vector<const XiCancelHook*> wakes GUARDED_BY(mutex);
};

// While the hook exists, a cancel or a suspension calls its routine, on any thread.
class XiCancelHook
{
public:
    XiCancelHook(XiParms& parms, std::function<void()> routine);
    ~XiCancelHook();
    XiCancelHook(const XiCancelHook&) = delete;
    XiCancelHook& operator=(const XiCancelHook&) = delete;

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
    [[nodiscard]] virtual XiRc open() = 0;
    [[nodiscard]] virtual XiRc write(std::span<const std::byte> record) = 0;
    // Writes the record of a filespace. xiRefused: the other server takes neither the filespace nor its files.
    [[nodiscard]] virtual XiRc writeFilespace(std::span<const std::byte> record, const std::string& /*node*/,
                                              const Filespace& /*row*/)
    {
        return write(record);
    }
    // In an export that can be restarted, the other server commits all files between beginTxn() and endTxn() together.
    [[nodiscard]] virtual XiRc beginTxn() { return xiOk; }
    // xiTxnFailed: the other server has committed nothing. `leftOut`: the ids of files that it has not stored.
    [[nodiscard]] virtual XiRc endTxn(std::vector<std::uint64_t>& /*leftOut*/) { return xiOk; }
    std::uint32_t mostFiles = 0; // in a transaction; 0: the usual limit
    std::uint64_t mostBytes = 0; // in a transaction; 0: the usual limit
    bool takesData = true;       // false: only gets the descriptions of objects

    // Ends the output of an export with this result.
    [[nodiscard]] virtual XiRc close(XiRc result) = 0;
};

struct XiAnnounced { // the names of a filespace when its record was written
    std::string node{}, filespace{};
    std::size_t number = 0; // of the filespace's record in a restarted export, from 1 on
};

struct XiExport {
    XiParms& parms;
    XiOutput* output = nullptr;                                                  // null: a preview
    std::map<std::pair<std::uint32_t, std::uint32_t>, XiAnnounced> filespaces{}; // by node and id
    bool isRepeated = false; // an earlier run has counted the objects that are written now

    [[nodiscard]] XiRc write(std::span<const std::byte> record);
    const XiAnnounced* announced(std::uint32_t node, std::uint32_t filespace) const; // null: it is not exported
};

// Writes the definitions, filespaces and access rules.
[[nodiscard]] XiRc xiExportDefinitions(XiExport& run);

[[nodiscard]] XiRc xiExportFileData(XiExport& run);
// Signs on at parms.server. Null: an error was reported.
[[nodiscard]] std::unique_ptr<XiOutput> xiConnectTarget(XiParms& parms);
// Whether the names of the used volumes may be written to this file.
bool xiCanListVolumesIn(const std::string& file);

// Starts the process of an export. The work begins after `prepare`, which gets the process's number. If `prepare`
// answers false, the process ends without any work.
[[nodiscard]] ProcRc xiBeginExport(const std::shared_ptr<XiParms>& parms, ProcessNumber& process,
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
    [[nodiscard]] virtual XiRc open() = 0;
    [[nodiscard]] virtual XiRc read(std::span<std::byte> data) = 0; // fills all of `data`
    // Whether all definitions can be read before the first one is imported.
    virtual bool sendsAhead() const { return false; }
    [[nodiscard]] virtual XiRc reply(std::span<const std::byte> /*record*/) { return xiOk; } // to the exporting server
    [[nodiscard]] virtual XiRc accept(const XiAccepted& /*file*/) { return xiOk; } // before the file's data is read
};

class XiRecords
{
public:
    XiRecords(XiInput& input, const XiParms& parms) : input(input), parms(parms) {}
    virtual ~XiRecords() = default;

    // Reads the next record, which is valid until more is read. Skips an object's data that no handler has read.
    [[nodiscard]] XiRc next();
    XiType type() const { return static_cast<XiType>(bytes[2]); }
    std::span<const std::byte> record() const { return bytes; }

    // The next piece of the data behind an object's record, valid until the next call. Empty: the end.
    [[nodiscard]] virtual XiRc nextData(std::span<const std::byte>& piece);

    [[nodiscard]] XiRc readDefinitions(); // reads ahead all records up to the first object; next() returns them

protected:
    std::vector<std::byte> bytes; // of the last record

private:
    [[nodiscard]] XiRc readHeader();
    [[nodiscard]] XiRc readRest();
    [[nodiscard]] XiRc readNext();

    XiInput& input;
    const XiParms& parms;
    std::array<std::byte, xiRecordHeader> header{}; // of the next record, if that was read already
    bool hasHeader = false;
    std::deque<std::vector<std::byte>> ahead;
};

class XiImportPart // what a group of handlers keeps during an import
{
public:
    virtual ~XiImportPart() = default;
    // Called after the last record or the first failure: commits or undoes what is open. Returns the import's result.
    virtual XiRc end(XiRc result) = 0;
};

struct XiImport {
    XiParms& parms;
    XiRecords& records;
    XiInput& input;
    std::unique_ptr<XiImportPart> definitions{}, files{}; // made by the first handler that needs them
    bool hasFound = false;                                // a definition that was asked for
    std::set<std::string> missing{};                      // names that were asked for and have not come yet

    // True inside a transaction of the exporting server.
    bool isInTxn = false;
    XiRc receiveFailure = xiOk;
    int refusal = 0; // why the last file or transaction was not taken: a reason code for clients
};

// The handler for a type of records.
struct XiRecordRow {
    XiType type;
    const char* name;
    unsigned kinds;                 // bits of XiKind, made by xiIn()
    XiRc (*read)(XiImport& import); // imports import.records.record(); may leave its data unread
    bool isFileData = false;        // only when FILEDATA is not NONE
};
template <typename... Kind> constexpr unsigned xiIn(Kind... kinds)
{
    return (... | (1U << static_cast<unsigned>(kinds)));
}
void xiRegisterRecords(std::span<const XiRecordRow> rows); // when the program starts; the rows must stay valid

// Whether to import files of this node.
[[nodiscard]] bool xiTakesNode(XiImport& import, const std::string& node);

// Imports a stream, reports the result and adds it to the activity summary.
[[nodiscard]] XiRc xiImportStream(XiParms& parms, XiInput& input);
[[nodiscard]] bool xiImportVolumes(XiParms& parms);

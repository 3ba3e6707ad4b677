// The recovery plan: a text file that tells people how to bring this server back on an empty machine. It consists of
// stanzas, each between a line "begin NAME" and a line "end NAME".
#pragma once

#include <set>

#include "device/pvrclass.h"
#include "drm/drm.h"
#include "output/outmsg.h"
#include "platform/mutex.h"
#include "process/process.h"
#include "storage/sstables.h"

enum DrmPrRc : int {
    drmPrOk = 0,
    drmPrLockConflict = 5,
    drmPrNothing = 12, // the stanza is left out of the plan
    drmPrWriteFailed = 52,
    drmPrFailed = 53,
    drmPrCancelled = 58,
    drmPrTold = 61, // failed, and a message has said why
};

// The parameters of one PREPARE, and its progress.
class DrmPrParms final : public ProcStatus
{
public:
    std::string command{};
    DrmSettings settings{}; // the server's settings; the command's operands replace some
    bool isSnapshot = false;
    DevClassPointer devClass{}; // the class for a plan on another server; null: the plan becomes a file here
    bool keepsFile = false;     // the plan is also kept as a file here
    bool isTested = false;      // the plan is read back from the other server, as a test

    std::string (*deviceConfig)() = nullptr;
    std::string (*describeClass)(const DevClass& one) = nullptr; // the class's keywords; empty: its type is unknown

    std::string text() override;
    bool setStanza(const std::string& name); // false: cancelled

    template <typename... I> void tell(Message<Text, I...> message, const std::type_identity_t<I>&... inserts) const
    {
        outTextLogf(procListener(), message, command, inserts...);
    }

private:
    PkMutex mutex{"recovery plan"};
    int stanzaCount GUARDED_BY(mutex) = 0;
    std::string stanza GUARDED_BY(mutex);
};

struct DrmPrVolume {
    std::string name, location;
    double megabytes = 0;
    bool isScratch = false, isEmpty = false;
};
struct DrmPrPool {
    std::string name, className;
    std::int32_t id = 0;
    std::uint32_t classId = 0, maxScratch = 0; // classId 0: the class DISK
    bool isForRecovery = false;                // a copy pool from which primary pools are restored
    bool isRemote = false;
    bool hasFiles = false;
    bool isSeen = false; // the server itself finds out which of its volumes are there
    std::vector<DrmPrVolume> onsite{}, offsite{}, remote{};
};

struct DrmPlan { // the recovery plan being written; its stanzas share these data
    DrmPrParms& parms;
    std::string prefix, instructionsPrefix; // absolute paths
    Date date = localDate();
    std::optional<Machine> machine{};                   // the machine that this server runs on
    std::vector<DrmPrPool> copyPools{}, primaryPools{}; // active-data pools are among the copy pools
    std::set<std::string> classes{};
    std::set<std::string> inLibraries{}; // volumes of copy pools and database backups that libraries have now
    std::string backupClass{};
    std::uint32_t backupSeries = 0;

    // The beginning of the names of files that are made from stanzas, without the folder.
    std::string fileBase() const { return prefix.substr(prefix.rfind('/') + 1) + (prefix.ends_with('/') ? "" : "."); }
};
std::string drmPrStamp(const Date& date); // the date as it stands in a plan's name

// Write the content of a stanza, between its first and last line.
using DrmStanzaWriter = DrmPrRc(DrmPlan& plan, TmTxnDesc* txn, std::string& body);
DrmStanzaWriter drmPrDescription, drmPrRequirements, drmPrRequiredVolumes, drmPrRequiredDevices;
DrmStanzaWriter drmPrDisasterScript, drmPrNormalScript, drmPrLogVolumes, drmPrDbVolumes, drmPrInstallScript;
DrmStanzaWriter drmPrCopiesAvailable, drmPrCopiesDestroyed, drmPrPrimaryDestroyed, drmPrReplacementFiles,
    drmPrReplacements, drmPrRestorePools;
DrmStanzaWriter drmPrVolHistory, drmPrDevConfig, drmPrOptions;
DrmStanzaWriter drmPrMachine, drmPrMachineInstructions, drmPrMachineCharacteristics, drmPrMachineMedia;

// ---- For the writers -----------------------------------------------------------------------------------------------

// Enters the primary pools or the copy pools in the plan.
[[nodiscard]] DrmPrRc drmPrCollectStgPools(DrmPlan& plan, TmTxnDesc* txn, PoolType type);

std::string drmPrQuote(std::string_view text);      // quotes the text for the shell
std::string drmPrMarkLost(const std::string& pool); // the command that marks its missing volumes as destroyed

struct DrmPrLabel {
    Message<> head;
    std::vector<std::string> values;
};
std::string drmPrLabelled(std::initializer_list<DrmPrLabel> labels); // one value a line, the first one behind its label

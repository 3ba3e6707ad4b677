// Media that are carried out of the building and back: the volumes of copy pools and of database backups.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "accounts/drmsettings.h"
#include "db/icvolhist.h"
#include "device/mms/mmslibrarywork.h"
#include "device/pvrclass.h"
#include "platform/mutex.h"
#include "storage/ss.h"

enum class DrmMediaState : std::uint16_t { // fixed: stored and shown
    none = 0,
    mountable = 1,
    notMountable = 2,
    courier = 3,
    vault = 4,
    vaultRetrieve = 5, // in the vault, but no longer needed; shown, but never stored
    courierRetrieve = 6,
    onsiteRetrieve = 7, // the volume is back
    remote = 10,        // another server has the volume
};
const char* drmMediaStateName(DrmMediaState state);

enum class DrmMediaKind { dbBackup = 0, copyPool = 1, dbSnapshot = 2 }; // fixed: shown

struct DrmMedia {
    DrmMediaKind kind = DrmMediaKind::copyPool;
    std::string name{}, pool{}, deviceClass{}, location{};
    std::string library{}; // the library that has the volume now
    DrmMediaState state = DrmMediaState::none;
    Date since{};       // when the volume came into this state, or was last written
    VolHistRow entry{}; // of a database backup: its entry in the volume history
};

struct DrmMediaWanted {
    std::string volume = "*";
    // A pattern. Null: all copy pools, but mountable volumes only from the pools of SET DRMCOPYSTGPOOL.
    std::optional<std::string> copyPool{};
    std::optional<std::string> location{};
    Date from{}, until{}; // the earliest and the latest `since`
    std::optional<DrmMediaState> state{};
    std::optional<DrmMediaKind> backups = DrmMediaKind::dbBackup; // null: none
    bool withAllBackups = false;                                  // backups and snapshots, whatever `backups` says
    bool withRemote = true;
    std::shared_ptr<MmsBatches> batches = std::make_shared<MmsBatches>();
};
// Lists the volumes of database backups first: without the newest one, the copies are worth nothing.
[[nodiscard]] TbRc drmListMedia(TmTxnDesc* txn, const DrmMediaWanted& wanted, std::vector<DrmMedia>& found);

// The state that a command gives to a volume: `to`, or the usual one after `now`. none: the change is not possible.
DrmMediaState drmNextMediaState(DrmMediaState now, std::optional<DrmMediaState> to);
std::string drmMediaPlace(const DrmSettings& settings, DrmMediaState state);
// Brings a volume into the state. ssVolDeleted is a success: the server does not know the volume any more.
[[nodiscard]] SsRc drmMoveMedia(TmTxnDesc* txn, const std::string& administrator, const DrmMedia& media,
                                DrmMediaState to, const std::string& place);

class DrmCheckout // takes volumes out of libraries, one after the other
{
public:
    MmsCheckout how{};
    // Takes one volume out. Reports all failures except mmsCancelled.
    [[nodiscard]] MmsRc drmCheckOut(class OutStreamDesc* out, const std::string& command, const std::string& library,
                                    const std::string& volume, const std::string& location);
    // The progress of the command: the message `leaves` while a volume is taken out, and `between` at other times.
    std::string text(std::uint64_t count, Message<Int> between, Message<Int, Text, Text> leaves);

private:
    void tell(const std::string& ofLibrary, const std::string& name);
    PkMutex mutex{"&(moveDescP->mutex)"};
    std::string library GUARDED_BY(mutex), volume GUARDED_BY(mutex); // the volume that is being taken out
};
// `library` gets the class's library if it is automated and has the volume, else "". False: an error was reported.
// `isAway`: the volume is recorded as away, which also counts while the library does not answer.
[[nodiscard]] bool drmLibraryWith(TmTxnDesc* txn, const DevClass& devClass, const std::string& volume,
                                  MmsBatches& batches, std::string& library, bool isAway = false);

// Work on the volumes of a library: check-in, check-out, labels and audits. Each is a request that the library's type
// carries out; commands run it as a process, and other components as a part of their work.
//
//     MmsCheckout request{{.library = "ROBOT"}, "VOL001"};
//     if (MmsRc rc = mmsCheckOut(request)) ...                // 0: the volume is checked out
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "device/mms/mms.h"

struct MmsRequest {
    std::string library{};
    DeviceType deviceType = DeviceType::none;       // uses only drives of this type
    std::optional<std::uint32_t> typeOfNew() const; // the device type for rows of new volumes
};

// ---- Libraries whose manager knows their volumes -------------------------------------------------------------------

class MmsBatch // a conversation with the manager; errors are reported
{
public:
    virtual ~MmsBatch() = default;
    [[nodiscard]] virtual MmsRc query(const std::string& volume, bool& isInLibrary) = 0;
    [[nodiscard]] virtual MmsRc eject(const std::string& volume, const std::string& location) = 0;
};

class MmsBatches // the conversations of one command
{
public:
    [[nodiscard]] MmsRc open(const std::string& library, MmsBatch*& batch);

    class OutStreamDesc* out = nullptr; // for messages about libraries that did not answer
    bool hasFailed = false;             // a library did not answer

private:
    std::vector<std::pair<std::string, std::unique_ptr<MmsBatch>>> all{};
};
// Whether the volume is in the library, as the library's manager says; without a manager, as the inventory says.
[[nodiscard]] MmsRc mmsCheckLibVolume(TmTxnDesc* txn, const std::string& library, const std::string& volume,
                                      MmsBatches& batches, bool& isThere);

// ---- Taking volumes out --------------------------------------------------------------------------------------------

// All volumes that a command takes out. If the library ejects several volumes at once, `outcomes` keeps their results
// until the command comes to them.
struct MmsLeaving {
    using Key = std::pair<std::string, std::string>; // library and volume
    std::vector<Key> all{};
    std::map<Key, MmsRc> outcomes{};
    bool isOut(const std::string& library, const std::string& volume) const
    {
        const auto found = outcomes.find({library, volume});
        return found != outcomes.end() && !found->second;
    }
};

struct MmsCheckout : MmsRequest {
    std::string volume{};
    bool checksLabel = true;
    bool forces = false;        // checks out a volume even if its label cannot be read
    bool removes = true;        // moves the volume to a port
    bool waitsForPort = true;   // when all ports are full: has people empty them
    bool failsWhenFull = false; // when all ports are full: changes nothing, and returns mmsPortsFull
    std::uint16_t port = 0;     // result in a SCSI library: the port that the volume was moved to; 0: it is in its slot
    std::optional<std::uint32_t> waitMinutes{}; // how long people have to empty the ports; null: mmsNoTimeLimit
    // For libraries with a manager: the place to which people take the volume.
    std::string location{};
    std::shared_ptr<MmsBatches> batches = std::make_shared<MmsBatches>();
    std::string accessPort{}; // the port to use, such as "0,1,0"
    std::shared_ptr<MmsLeaving> leaving = std::make_shared<MmsLeaving>();
};
// Takes a volume out of its library. The caller must not have reserved the volume.
[[nodiscard]] MmsRc mmsCheckOut(MmsCheckout& request);

// ---- Check-in, labels and audits -----------------------------------------------------------------------------------

enum class MmsIdentity { label, barcode, none }; // what identifies a volume; none: the name in the request

struct VolumeSelection {
    std::vector<std::string> names{}; // either a list of names,
    std::string prefix{}, suffix{};   // or names of the same length: prefix, number, suffix
    std::uint64_t low = 0, high = 0;
    std::size_t length = 0; // 0: no range

    bool isGiven() const { return !names.empty() || length; }
    bool contains(const std::string& name) const; // without a selection: all names
    std::uint64_t count() const;
    std::string nameAt(std::uint64_t index) const;
};

struct MmsNewVolumes : MmsRequest {
    std::string volume{};   // a volume that a person puts in, reserved by the caller; empty: all volumes that are found
    bool fromPorts = false; // looks in the ports
    std::uint32_t waitMinutes = 60;
    VolumeSelection wanted{};
};

struct MmsCheckin : MmsNewVolumes {
    LibVolumeStatus status = LibVolumeStatus::scratch;
    MmsIdentity identifiedBy = MmsIdentity::label;
    bool swaps = false; // if the library is full, another volume is taken out
    std::uint32_t cleanings = 0;
    std::string owner{};
    std::atomic<std::uint32_t> count{0}; // volumes taken in
};

enum class MmsLabelSource { prompt, barcode, list }; // list: the selected names

struct MmsLabel : MmsNewVolumes {
    MmsLabelSource source = MmsLabelSource::prompt;
    bool overwrites = false;
    std::optional<LibVolumeStatus> checksInAs{};
    std::atomic<std::uint32_t> labelled{0}, checkedIn{0};
};

[[nodiscard]] MmsRc mmsLabelByHand(MmsLabel& request);

struct MmsAudit : MmsRequest {
    bool checksLabels = false; // reads all labels
    bool forces = false;       // audits a SHARED library even if no device class uses it
};

// Audits a library: corrects its rows by the volumes that are there.
[[nodiscard]] MmsRc mmsAuditLibrary(MmsAudit& request);

// ---- Elements of a library -----------------------------------------------------------------------------------------

enum class MmsElementKind { port = 1, slot = 2, drive = 3, robot = 4 };

struct MmsElement {
    MmsElementKind kind = MmsElementKind::slot;
    std::uint16_t address = 0;
    const char* use = "EMPTY"; // or FULL, UNAVBL, UNKNWN, ALLOCD (the home of a volume), CLEANR
    std::string barcode{}, serial{};
    bool wasPutByOperator = false, isAccessible = true;
    std::optional<std::uint32_t> mediaType{};
};

std::string mmsGetMediaTypeName(std::uint32_t mediaType); // such as "LTO-5"

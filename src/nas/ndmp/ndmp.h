// Sessions with file servers that move their own data, by the protocol NDMP. A session is one control connection, which
// the destructor closes.
//
//     NdmpSession filer;
//     if (NdmpRc rc = filer.open(mover)) return rc;
//     FilerInfo info;
//     rc = filer.getNasInfo(info);
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "bitfile/bf.h"
#include "nas/na.h"

enum NdmpRc : int { // fixed: shown
    ndmpOk = 0,
    ndmpIoError = 2,
    ndmpCancelled = 3,
    ndmpTapeMark = 8,
    ndmpEndOfTape = 9,
    ndmpNoMemory = 11,
    ndmpNoDevice = 12,
    ndmpDeviceBusy = 13,
    ndmpNoTape = 16,
    ndmpWriteProtected = 17,
    ndmpNotAuthorized = 19,
    ndmpNotConnected = 22,
    ndmpBadLevel = 24, // there is no version of NDMP that both sides speak
    ndmpNotSupported = 31,
    ndmpFailed = 99,
};

enum class FilerVendor : int { netapp = 100, quenby = 101, celerra = 102, other = 103 };
struct FilerInfo { // empty texts: the file server does not tell them
    std::string platform{}, osLevel{}, osDetail{};
    std::string hostName{}, osType{}, osVersion{}, hostId{};
    std::string vendorName{}, productName{}, revision{};
    int version = 0; // of NDMP, in this session
    FilerVendor vendor = FilerVendor::other;
    bool canSnapMirror = false;
};
struct FilerFileSystem {
    std::string name{}, type{};
    std::uint64_t capacity = 0, occupancy = 0; // bytes
    bool isOffline = false;
    bool isRestricted = false;
};

enum class NdmpDeviceKind { tape, changer };
struct NdmpDevice {
    NdmpDeviceKind kind = NdmpDeviceKind::tape;
    std::string name{}, model{};
    std::vector<std::string> abilities{}; // "EXECUTE_CDB=t"
};

class NdmpConnection;
class NdmpSession
{
public:
    NdmpSession();
    ~NdmpSession();
    NdmpSession(const NdmpSession&) = delete;
    NdmpSession& operator=(const NdmpSession&) = delete;

    [[nodiscard]] NdmpRc open(const DataMover& mover); // issues no message; see ndmpTellOpen
    [[nodiscard]] NdmpRc getNasInfo(FilerInfo& info);
    [[nodiscard]] NdmpRc listFileSystems(std::vector<FilerFileSystem>& systems); // also offline ones
    [[nodiscard]] NdmpRc getDevices(NdmpDeviceKind kind, std::vector<NdmpDevice>& devices);
    // Checks a device's name, and changes it to the file server's way of writing it. ndmpNoDevice: there is no such
    // device.
    [[nodiscard]] NdmpRc validateDevice(NdmpDeviceKind kind, std::string& name);
    [[nodiscard]] NdmpRc getBackupTypes(std::vector<std::string>& types); // such as "dump"

    NdmpConnection& connection() { return *peer; }

private:
    const std::unique_ptr<NdmpConnection> peer;
};

// ---- Images --------------------------------------------------------------------------------------------------------

class NdmpHistory // receives the file history while an image is made; if a routine returns false, the backup ends
{
public:
    virtual ~NdmpHistory() = default;
    // A name in a folder. The root is its own parent, and its name is ".".
    virtual bool entry(std::uint64_t number, std::uint64_t parent, std::string_view name) = 0;
    struct Node {
        std::uint64_t node = 0, size = 0; // node: the file server's own number, which it gets back at a restore
        bool isFolder = false;
        std::uint32_t modified = 0, accessed = 0, changed = 0; // seconds since 1970; 0: not known
        std::uint64_t position = 0; // the place at which the file server finds the file in the image
        bool hasPosition = false;
    };
    virtual bool node(std::uint64_t number, const Node& node) = 0;
};

inline constexpr BfRc bfNotSupported = static_cast<BfRc>(218);
inline constexpr std::size_t ndmpTokenSize = 64; // at most
inline constexpr const char* ndmpSnapMirrorType = "smtape";

struct NdmpBackup {
    std::string path{};      // the file system, or a folder in it
    std::string baseToken{}; // the token of a full image: only changes since then are backed up; empty: everything
    bool isSnapMirror = false;
    std::string header{}; // stands in front of an image that comes over the network
    NdmpHistory* history = nullptr;
    std::function<bool(std::uint64_t bytesSoFar)> progress = nullptr; // false: ends the work
};
struct NdmpStored {
    std::uint64_t bytes = 0; // of the image, without the header
    std::string token{};     // needed for later differential images; empty: there can be none
};
// Stores one image. The caller then enters the object into the inventory, and commits; after a failure it must abort.
// bfNoData: the file server sent no data. bfSourceFailed: the file server or its connection has failed. bfUnavailable,
// after a message: the file server cannot be reached.
[[nodiscard]] BfRc ndmpStoreImage(BfSession& storage, TmTxnDesc* txn, const std::string& mover,
                                  const BfNewObject& object, const NdmpBackup& backup, NdmpStored& stored);

struct NdmpName {       // a file, or a folder with all that is in it
    std::string name{}; // from the image's root, without a "/" in front
    std::uint64_t node = 0, position = 0;
    bool hasPosition = false;
};
struct NdmpRestore {
    std::string sourcePath{}, targetPath{}; // see NdmpBackup::path
    bool isDifferential = false;
    bool isSnapMirror = false;
    std::string token{}; // the token that came with the image
    std::uint32_t headerSize = 0;
    std::vector<NdmpName> names{}; // empty: the whole image
    std::function<bool(std::uint64_t bytesSoFar)> progress = nullptr;
};
inline constexpr BfRc bfFilesLost = static_cast<BfRc>(219); // some files were not restored, which was reported
// Restores one image, or files from it.
[[nodiscard]] BfRc ndmpRestoreImage(BfSession& storage, const std::string& mover, std::uint64_t object,
                                    const NdmpRestore& restore);

class OutStreamDesc;
// Reports why a session could not be opened.
void ndmpTellOpen(OutStreamDesc* out, const DataMover& mover, NdmpRc rc);

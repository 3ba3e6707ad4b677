// Paths and data movers. A path says under which device name a source, which is a server, a storage agent or a data
// mover, reaches a drive or a library:
//
//     std::string device;
//     if (NaRc rc = naGetPathDeviceName({"LIB", "DRIVE1"}, device)) return rc;    // naNoPath, naPathOffline
//
// A server finds paths and data movers in memory, without waiting for transactions. A storage agent asks its server
// each time, which can fail.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "kernel/date.h"

class TmTxnDesc;

enum NaRc : int { // fixed: shown by messages
    naOk = 0,
    naInternal = 2,
    naLockConflict = 3,
    naNoLogSpace = 4,
    naNoDbSpace = 5,
    naNoPath = 6,
    naPathExists = 7, // also: a data mover cannot be deleted while it has paths
    naMoverExists = 9,
    naNoMover = 10,
    naNoMemory = 11,
    naNoSource = 14,
    naMoverInUse = 17,
    naPathInUse = 18,
    naNoNode = 23,
    naNoDevice = 27, // the path has neither a device nor an external manager
    naNoNasNode = 28,
    naPathOffline = 39,
};

// ---- Paths ---------------------------------------------------------------------------------------------------------

enum class PathSource : std::uint16_t { server = 2, dataMover = 3 };   // fixed: stored
enum class PathDestination : std::uint16_t { drive = 1, library = 3 }; // fixed: stored

struct PathTo { // names in capitals
    std::string library{};
    std::string drive{}; // empty: the library itself
};
struct PathFrom {
    std::string name{}; // empty: this server, or on a storage agent the agent itself
    PathSource type = PathSource::server;
};

struct NaPath {
    std::string source{}; // the name, or a fixed text for this server; see from()
    PathSource sourceType = PathSource::server;
    std::string destination{}; // "LIBRARY:DRIVE", or the library alone; see to()
    PathDestination destinationType = PathDestination::drive;
    std::uint32_t id = 0;
    std::string library{};
    std::string device{};          // a library can have several, divided by commas; "FILE": see `directories`
    std::string externalManager{}; // a program that controls the library
    std::string lun{};
    std::uint32_t initiator = 0;
    std::string directory{}; // set when the path has a single directory
    std::uint16_t isOnline = 1;
    std::string changedBy{};
    Date changed{};
    std::uint16_t isUnchecked = 0; // 1: the server has set the device by itself, without a command

    std::string name{};                     // identifies the path; made from the other fields
    std::vector<std::string> directories{}; // for drives of a FILE library: see nadirectories.h
    // By device class id: maps the class's directories on this server to the names that the source has for them.
    std::map<std::uint32_t, std::map<std::string, std::string>> places{};

    bool isOfThisServer() const;
    PathFrom from() const; // with the name that this server has now
    PathTo to() const;
    const std::string& reachedBy() const { return device.empty() ? externalManager : device; }
};
using PathPointer = std::shared_ptr<const NaPath>;

[[nodiscard]] NaRc naObtainPathAttr(const PathTo& to, const PathFrom& from, PathPointer& path);
// The path's device, or the program of its external manager. naPathOffline: the path must not be used.
[[nodiscard]] NaRc naGetPathDeviceName(const PathTo& to, std::string& device, const PathFrom& from = {});
// All paths to the destination, or from the source. An empty list is no failure.
[[nodiscard]] NaRc naListPathsTo(const PathTo& to, std::vector<PathPointer>& paths);
[[nodiscard]] NaRc naListPathsFrom(const PathFrom& from, std::vector<PathPointer>& paths);
// Whether the source reaches any drive of the library by a path that is online.
[[nodiscard]] NaRc naTestAnyDrivePath(const std::string& library, const PathFrom& from, bool& exists);

// Locks all paths and data movers against changes until the transaction ends. Call this before looking for the paths of
// something that the transaction deletes.
[[nodiscard]] NaRc naLockCatalogue(TmTxnDesc* txn);

// Gives the path another device, and marks it online; an empty device takes it offline. The path that had the device
// gets the old one.
[[nodiscard]] NaRc naUpdateDevicePath(const PathTo& to, const PathFrom& from, const std::string& device);

// Notes by which device a library client reaches a drive or library now, if it has a path. An empty device takes the
// path to a drive offline.
[[nodiscard]] NaRc naUpdateRemotePathInfo(const std::string& server, std::uint32_t destination, const PathTo& to,
                                          const std::string& device);

class PathUse // exclusive use of a path; UPDATE PATH and DELETE PATH are refused meanwhile
{
public:
    PathUse() = default;
    ~PathUse() { release(); }
    PathUse(PathUse&& other) noexcept : path(std::exchange(other.path, {})) {}
    PathUse& operator=(PathUse&& other) noexcept
    {
        release();
        path = std::exchange(other.path, {});
        return *this;
    }

    [[nodiscard]] NaRc take(const NaPath& wanted);
    void release();

private:
    std::string path{};
};
bool naIsPathInUse(const NaPath& path);

// ---- Data movers ---------------------------------------------------------------------------------------------------

enum class MoverFormat : std::uint32_t { // fixed: stored; as the data formats of storage pools
    native = 0,
    netappDump = 1,
    nonblock = 2,
    quenbyDump = 3,
    celerraDump = 4,
    ndmpDump = 5
};

struct DataMover { // a file server that moves its own data, which belongs to the node of the same name
    std::string name{};
    std::uint32_t type = 1; // fixed: NAS
    std::string highAddress{};
    std::uint32_t port = 10000;
    std::string user{};
    std::string clearPassword{}; // of older databases
    MoverFormat format = MoverFormat::native;
    std::uint16_t isOnline = 1;
    std::uint32_t id = 0;
    std::string changedBy{};
    Date changed{};
    std::string password{}; // enciphered
};
using MoverPointer = std::shared_ptr<const DataMover>;

[[nodiscard]] NaRc naObtainDmAttr(const std::string& name, MoverPointer& mover);
[[nodiscard]] NaRc naReadDmPassword(const DataMover& mover, std::string& password); // the caller wipes it

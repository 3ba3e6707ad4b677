// Backup and restore of images. A file server makes an image of one of its file systems, or of a folder in it, as a
// backup of a node's filespace.
//
//     NasProcessPointer process;
//     if (BfRc rc = nasBegin(backup, process)) return rc;   // a NasBackup or a NasRestore
//     rc = nasWait(*process);
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "accounts/node.h"
#include "bitfile/bf.h"
#include "inventory/im.h"
#include "movement/toc/toc.h"
#include "process/process.h"

inline constexpr std::string_view nasImageHigh = "/NAS/", nasImageLow = "IMAGE", nasMirrorLow = "SNAPMIRROR"; // stored

struct NasPlace { // on a file server
    std::string fileSystem{};
    std::string folder{}; // the part of the path behind the file system
    std::string path() const { return fileSystem + folder; }
};

class NodeUse // keeps the node from being deleted or renamed
{
public:
    NodeUse() = default;
    ~NodeUse() { end(); }
    NodeUse(NodeUse&& other) noexcept : name(std::exchange(other.name, {})) {}
    NodeUse& operator=(NodeUse&& other) noexcept
    {
        end();
        name = std::exchange(other.name, {});
        return *this;
    }
    [[nodiscard]] AdmAnswer begin(const std::string& node, NodeOpen& open)
    {
        end();
        const AdmAnswer answer = admOpenNode(node, "??", 0, open);
        if (!answer) name = node;
        return answer;
    }

private:
    void end()
    {
        if (!name.empty()) admCloseNode(std::exchange(name, {}), 0);
    }
    std::string name{};
};

struct NasWork {
    std::uint32_t node = 0;
    std::string nodeName{}, mover{}, administrator{};
    std::uint32_t fs = 0;
    std::string filespace{}; // as the node calls it
    NasPlace place{};        // what is backed up, or the target of a restore
    bool isSnapMirror = false;
    OutStreamDesc* out = nullptr; // of a command that waits for the end
};

enum class NasToc : std::uint8_t { no = 0, yes = 1, preferred = 2 };
struct NasBackup : NasWork {
    std::string domain{}, className{}, pool{};
    std::uint32_t managementClass = 0, copyGroup = 0;
    bool isFull = false; // false: only the changes since the last full image
    std::uint64_t occupancy = 0;
    NasToc toc = NasToc::no;
    TocDestination contents{};
};

struct NasFile { // a file to be restored, or a folder with all that is in it
    std::string name{};
    bool isFolder = false;
    std::uint64_t number = 0, position = tocNoPosition; // see TocFile
};
struct NasRestore : NasWork {
    NasPlace source{}; // the filespace's own place
    std::uint64_t base = 0, delta = 0;
    std::vector<NasFile> files{};                           // none: everything
    std::map<std::uint64_t, std::vector<NasFile>> chosen{}; // chosen files by image; replaces base, delta and files
};

// The place of a virtual filespace. imNotFound: `place` is the file system of that name.
[[nodiscard]] ImRc nasFindPlace(TmTxnDesc* txn, std::uint32_t node, const std::string& name, NasPlace& place);

class NasProcess;
using NasProcessPointer = std::shared_ptr<NasProcess>;
// Begins a process. bfLockConflict: another process works on the same place, or the node cannot be used now.
[[nodiscard]] BfRc nasBegin(NasBackup backup, NasProcessPointer& process);
[[nodiscard]] BfRc nasBegin(NasRestore restore, NasProcessPointer& process);
[[nodiscard]] BfRc nasWait(const NasProcess& process);
ProcessNumber nasNumberOf(const NasProcess& process);

struct NasRunning {
    ProcessNumber number = 0;
    Date started{};
    std::string nodeName{}, administrator{}, filespace{}, place{};
    bool restores = false, isCancelled = false;
    std::uint64_t bytes = 0;
};
NasRunning nasDescribe(const NasProcess& process);
std::vector<NasRunning> nasListRunning();
// The result of a process that has ended. None: it still runs, or ended long ago.
std::optional<BfRc> nasResultOf(ProcessNumber number, const Date& started);

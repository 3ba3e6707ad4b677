// Requests to the manager of a library. Each L8txLink has its own connection, so that no request waits for another.
// Work that the manager does later, such as moving a cartridge to a port, is queried until it is done.
//
//     L8txLink manager(library);
//     if (MmsRc rc = manager.open()) return rc;
//     L8txRecord query(managerQuery);
//     if (MmsRc rc = manager.execute(query.ask(ManagerAsk::library))) return rc;
//     ... query.byteAt(89) ...
#pragma once

#include "device/mms/mms.h"
#include "kernel/bytes.h"
#include "platform/controlpoint.h"

inline constexpr std::size_t l8txLongestName = 6; // of a volume

class L8txRecord
{
public:
    explicit L8txRecord(const ManagerRequest& kind) : kind(kind), bytes(kind.size()) {}
    L8txRecord& put(std::size_t at, std::uint32_t value)
    {
        putLe32(&bytes[at], value);
        return *this;
    }
    L8txRecord& putCategory(std::size_t at, std::uint16_t category)
    {
        putLe16(&bytes[at], category);
        return *this;
    }
    L8txRecord& putName(std::size_t at, const std::string& name)
    {
        static constexpr std::size_t size = 8;
        for (std::size_t i = 0; i < size; i++) bytes[at + i] = static_cast<std::byte>(i < name.size() ? name[i] : ' ');
        return *this;
    }
    L8txRecord& ask(ManagerAsk what) { return put(16, static_cast<std::uint32_t>(what)); }

    unsigned byteAt(std::size_t at) const { return std::to_integer<unsigned>(bytes[at]); }
    std::uint16_t categoryAt(std::size_t at) const { return be16(&bytes[at]); }
    std::string nameAt(std::size_t at) const
    {
        std::string_view text(reinterpret_cast<const char*>(&bytes[at]), l8txLongestName);
        return std::string(text.substr(0, text.find_first_of(std::string_view(" \0", 2))));
    }
    std::uint32_t completion() const { return le32(&bytes[kind.completion]); }
    std::uint32_t requestId() const { return le32(&bytes[kind.requestId]); }
    std::size_t senseCount() const { return std::min<std::size_t>(le32(&bytes[kind.senseCount]), managerSenseBytes); }
    unsigned sense(std::size_t index) const { return index < senseCount() ? byteAt(kind.sense + index) : 0; }
    void clearAnswer()
    {
        putLe32(&bytes[kind.completion], 0);
        putLe32(&bytes[kind.senseCount], 0);
    }

    const ManagerRequest& kind;
    std::vector<std::byte> bytes;
};

class L8txPath // the path to the manager; simultaneous requests share it
{
public:
    explicit L8txPath(std::string library) : library(std::move(library)) {}
    ~L8txPath();
    L8txPath(const L8txPath&) = delete;
    L8txPath& operator=(const L8txPath&) = delete;
    [[nodiscard]] bool take(std::string& device); // false: no path works

    const std::string library;

private:
    bool isTaken = false;
};

enum : std::uint8_t { l8txAsksOnce = 0, l8txWaitsWhileBusy = 1, l8txIsQuiet = 2 };

class L8txLink
{
public:
    explicit L8txLink(const std::string& name) : path(name) {}
    [[nodiscard]] MmsRc open(); // both routines report their errors
    [[nodiscard]] MmsRc open(const std::string& device);
    // Sends the request; `record` then holds the answer. Reports errors, but only some of them with l8txIsQuiet.
    [[nodiscard]] MmsRc execute(L8txRecord& record, unsigned how = l8txAsksOnce);
    [[nodiscard]] MmsRc await(const L8txRecord& request, std::uint32_t drive); // waits until the request is done

private:
    MmsRc judge(const L8txRecord& record) const;
    bool emptyDrive(const L8txRecord& mount);
    void report(const L8txRecord& record, bool tells) const;

    L8txPath path;
    const std::string& library = path.library;
    std::unique_ptr<ControlPoint> point{};
};

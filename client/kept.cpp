#include "client/kept.h"

#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <sstream>

std::string Attributes::text() const
{
    char numbers[128];
    std::snprintf(numbers, sizeof numbers, "%o %u %u %lld %llu ", mode, owner, group, static_cast<long long>(changedNs),
                  static_cast<unsigned long long>(size));
    return numbers + more + '\0' + extended;
}

Attributes Attributes::of(std::string_view text)
{
    Attributes read;
    long long changed = 0;
    unsigned long long size = 0;
    int end = 0;
    const std::string all(text);
    std::sscanf(all.c_str(), "%o %u %u %lld %llu%n", &read.mode, &read.owner, &read.group, &changed, &size, &end);
    read.changedNs = changed;
    read.size = size;
    read.more = all.substr(std::min<std::size_t>(static_cast<std::size_t>(end) + 1, all.size()));
    const std::size_t middle = std::min(read.more.find('\0'), read.more.size());
    read.extended = read.more.substr(std::min(middle + 1, read.more.size()));
    read.more.resize(middle);
    return read;
}

Attributes Attributes::of(const struct stat& status)
{
    const auto ns = [](const timespec& time) { return time.tv_sec * 1'000'000'000LL + time.tv_nsec; };
    Attributes read{status.st_mode, status.st_uid, status.st_gid, ns(status.st_mtim)};
    if (!S_ISREG(status.st_mode)) return read;
    read.size = static_cast<std::uint64_t>(status.st_size);
    read.more = std::to_string(ns(status.st_ctim));
    return read;
}

// ---- Extended attributes -------------------------------------------------------------------------------------------

static constexpr const char* acls[] = {"system.posix_acl_access", "system.posix_acl_default"};

bool Attributes::readExtended(const std::string& path)
{
    static constexpr std::size_t most = 1400; // bytes, with `more`
    char names[XATTR_LIST_MAX], value[XATTR_SIZE_MAX];
    bool isWhole = true;
    const auto add = [&](const char* name) {
        ssize_t length = lgetxattr(path.c_str(), name, value, sizeof value);
        if (length < 0) return; // there is none, or only root may read it
        if (more.size() + extended.size() + std::strlen(name) + static_cast<std::size_t>(length) + 8 > most) {
            isWhole = false;
            if (name != acls[0]) return;
            length = 1; // which is no ACL, and cannot be set
        }
        // The ACL is set last: it can take away the owner's right to set others.
        extended.insert(0, name + ('\0' + std::to_string(length)) + ' ' +
                               std::string(value, static_cast<std::size_t>(length)));
    };
    extended.clear();
    const ssize_t size = llistxattr(path.c_str(), names, sizeof names);
    if (size > 0) std::for_each(std::begin(acls), std::end(acls), add); // while there is room
    for (std::string_view name = names; name.data() < names + size; name = name.data() + name.size() + 1) {
        // Each machine labels files by its own rules; the other is how a disk stores the file.
        if (!name.starts_with("system.posix_acl") && name != "security.selinux" && !name.starts_with("btrfs."))
            add(name.data());
    }
    return isWhole;
}

bool Attributes::setExtended(const std::string& path)
{
    for (const char* const inherited : acls) lremovexattr(path.c_str(), inherited); // from the folder around it
    bool isSet = true;
    std::istringstream all(extended);
    std::string name, value(extended.size(), ' ');
    std::size_t length = 0;
    while (std::getline(all, name, '\0') && all >> length && all.ignore()) {
        all.read(value.data(), static_cast<std::streamsize>(std::min(length, value.size())));
        if (lsetxattr(path.c_str(), name.c_str(), value.data(), static_cast<std::size_t>(all.gcount()), 0) == 0)
            continue;
        isSet &= errno == EPERM && geteuid() != 0; // some only root may set
        if (name == acls[0]) mode &= ~077U;        // which would let in those whom the ACL shuts out
    }
    return isSet;
}

// ---- What the server keeps -----------------------------------------------------------------------------------------

std::string textOf(Date date)
{
    if (date.isForever()) return "now                ";
    char text[64];
    std::snprintf(text, sizeof text, "%04d-%02d-%02d %02d:%02d:%02d", date.fullYear(), date.month, date.day, date.hour,
                  date.minute, date.second);
    return text;
}

int daysBetween(Date from, Date to)
{
    const auto day = [](Date of) {
        return std::chrono::sys_days(std::chrono::year(of.fullYear()) / of.month / of.day).time_since_epoch().count();
    };
    return static_cast<int>(day(to) - day(from));
}

std::vector<Folder> keptFolders(ClientSession& session)
{
    std::vector<Folder> all;
    session.ask(VerbBuilder(VB_FSQry).set(vb::FSQry::node, session.node).set(vb::FSQry::name, {&anyCharacters, 1}));
    while (const Verb answer = session.answer())
        all.push_back({std::string(answer[vb::FSQryResp::name]), answer[vb::FSQryResp::fsId],
                       answer[vb::FSQryResp::backupEnd], std::string(answer[vb::FSQryResp::fsType])});
    return all;
}

void keptVersions(ClientSession& session, const Folder& folder, const VersionsWanted& wanted,
                  const std::function<void(Version)>& take)
{
    namespace Q = vb::BackQryEnhanced3;
    namespace V = vb::BackQryRespEnhanced3;
    static constexpr std::uint8_t anyType = 255, folderType = 2;
    session.ask(VerbBuilder(VB_BackQryEnhanced3)
                    .set(Q::node, session.node)
                    .set(Q::fsId, folder.number)
                    .set(Q::objType, anyType)
                    .set(Q::hl, wanted.high)
                    .set(Q::ll, wanted.low)
                    .set(Q::owner, {&anyCharacters, 1})
                    .set(Q::state, wanted.all || !wanted.at.isNone() ? 0 : 1)
                    .set(Q::wantOrder, wanted.hasPlaces)
                    .set(Q::pitDate, wanted.at));
    while (const Verb answer = session.answer()) {
        const std::span<std::byte> info = answer[V::objInfo];
        take({std::string(answer[V::hl]) + std::string(answer[V::ll]),
              answer[V::objType] == folderType,
              answer[V::objId],
              {answer[V::retrieveOrder0], answer[V::retrieveOrder1], answer[V::retrieveOrder2]},
              answer[V::copyGroupId],
              answer[V::insertDate],
              answer[V::deactivateDate],
              {reinterpret_cast<const char*>(info.data()), info.size()}});
    }
}

std::vector<BackupSet> keptSets(ClientSession& session)
{
    namespace Q = vb::ObjectSetQuery;
    namespace S = vb::ObjectSetInsNorm;
    static constexpr std::string_view any{&anyCharacters, 1};
    std::vector<BackupSet> all;
    session.ask(VerbBuilder(VB_ObjectSetQuery)
                    .set(Q::node, session.node)
                    .set(Q::owner, any)
                    .set(Q::setName, any)
                    .set(Q::description, any)
                    .set(Q::insertTo, foreverDate)
                    .set(Q::expireTo, foreverDate));
    while (const Verb answer = session.answer())
        all.push_back(
            {std::string(answer[S::setName]), answer[S::objType], answer[S::date], std::string(answer[S::filespaces])});
    return all;
}

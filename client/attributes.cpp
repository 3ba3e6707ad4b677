#include "client/attributes.h"

#include <linux/limits.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <set>
#include <sstream>

#include "kernel/strings.h"

std::string Attributes::text() const
{
    return strFormat("%o %u %u %lld %llu ", mode, owner, group, static_cast<long long>(changedNs),
                     static_cast<unsigned long long>(size)) +
           more + (sum.empty() ? "" : ' ' + sum) + '\0' + extended;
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
    if (const std::size_t space = read.more.find(' '); S_ISREG(read.mode) && space < middle) {
        read.sum = read.more.substr(space + 1);
        read.more.resize(space);
    }
    return read;
}

static std::int64_t nsOf(const timespec& time) { return time.tv_sec * 1'000'000'000LL + time.tv_nsec; }

Attributes Attributes::of(const struct stat& status)
{
    Attributes read{status.st_mode, status.st_uid, status.st_gid, nsOf(status.st_mtim)};
    if (!S_ISREG(status.st_mode)) return read;
    read.size = static_cast<std::uint64_t>(status.st_size);
    read.more = std::to_string(nsOf(status.st_ctim));
    return read;
}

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
    std::set<std::string_view> others; // sorted: after a restore a disk can list them in another order
    for (const char* name = names; name < names + size; name += std::strlen(name) + 1) others.insert(name);
    for (const std::string_view its : others)
        // Each machine labels files by its own rules; the other is how a disk stores the file.
        if (!its.starts_with("system.posix_acl") && its != "security.selinux" && !its.starts_with("btrfs."))
            add(its.data());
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
        // Some only root may set, and only shares of another machine have the ACLs of NFS.
        isSet &= (errno == EPERM && geteuid() != 0) || (errno == EOPNOTSUPP && name == "system.nfs4_acl");
        if (name == acls[0]) mode &= ~077U; // which would let in those whom the ACL shuts out
    }
    return isSet;
}

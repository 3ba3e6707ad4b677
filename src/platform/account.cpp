/*
 * Translates between numbers and names of accounts and groups through the system's reentrant
 * lookups, which share one helper that supplies their buffer.
 */
#include "platform/account.h"

#include <grp.h>
#include <pwd.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

// Looks up an account or a group.
template <typename Record, typename Find> static bool find(Record& record, std::vector<char>& texts, Find find)
{
    Record* found = nullptr;
    // ERANGE means that the buffer is too small, so it doubles: 1024, 2048 and so on. The record
    // points into this buffer, which is why the caller owns it.
    for (texts.resize(1024); find(&record, texts.data(), texts.size(), &found) == ERANGE;)
        texts.resize(texts.size() * 2);
    return found != nullptr;
}

std::string accountName(std::uint32_t account)
{
    passwd record{};
    std::vector<char> texts;
    const auto byNumber = [account](auto... to) { return getpwuid_r(account, to...); };
    return find(record, texts, byNumber) ? record.pw_name : "";
}

std::string accountOwnName() { return accountName(geteuid()); }

std::optional<std::uint32_t> groupNumber(const std::string& name)
{
    group record{};
    std::vector<char> texts;
    const auto byName = [&name](auto... to) { return getgrnam_r(name.c_str(), to...); };
    if (!find(record, texts, byName)) return {};
    return record.gr_gid;
}

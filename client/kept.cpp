#include "client/kept.h"

#include <sys/stat.h>

#include <algorithm>

std::string Attributes::text() const
{
    char numbers[128];
    std::snprintf(numbers, sizeof numbers, "%o %u %u %lld %llu ", mode, owner, group, static_cast<long long>(changedNs),
                  static_cast<unsigned long long>(size));
    return numbers + more;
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

std::vector<Folder> keptFolders(ClientSession& session)
{
    std::vector<Folder> all;
    session.ask(VerbBuilder(VB_FSQry).set(vb::FSQry::node, session.node).set(vb::FSQry::name, {&anyCharacters, 1}));
    while (const Verb answer = session.answer())
        all.push_back(
            {std::string(answer[vb::FSQryResp::name]), answer[vb::FSQryResp::fsId], answer[vb::FSQryResp::backupEnd]});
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

/*
 * Asks the server what it keeps of a node, and turns the answers into folders, versions and backup
 * sets. Each query sends one verb and then reads answers until one tests false. nameOf and pathOf
 * translate between paths here and the two-part names there. infoOf packs what this machine knows
 * of a folder into a text that keptFolders takes apart later, so both must keep the same fields in
 * the same order.
 */
#include "client/kept.h"

#include <sys/utsname.h>

#include <cstdlib>
#include <ctime>
#include <sstream>

#include "client/checksum.h"
#include "client/tree.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"
#include "platform/file.h"

std::string textOf(Date date)
{
    // Padded to the width of a date, so that the columns of the list stay straight.
    if (date.isForever()) return "now                ";
    return strFormat("%04d-%02d-%02d %02d:%02d:%02d", date.fullYear(), date.month, date.day, date.hour, date.minute,
                     date.second);
}

// Empty means that the text does not look like a date, so a caller can take it for something else.
// A text that has the form but no valid value throws.
std::optional<Date> dateOf(const std::string& text)
{
    const auto part = [](int value) { return static_cast<std::uint8_t>(value); };
    for (const char* const format : {"%Y-%m-%d", "%Y-%m-%d %H:%M", "%Y-%m-%d %H:%M:%S"}) {
        std::tm time{};
        // What the text leaves out keeps these values: "2026-12-24" ends at 23:59:59, and
        // "2026-12-24 18:00" at 18:00:59. They are set anew for each format, since a failed try
        // can have changed them.
        time.tm_hour = 23, time.tm_min = time.tm_sec = 59;
        if (const char* const end = strptime(text.c_str(), format, &time); !end || *end) continue;
        const Date date{part(time.tm_year), part(time.tm_mon + 1), part(time.tm_mday),
                        part(time.tm_hour), part(time.tm_min),     part(time.tm_sec)};
        // The year is counted from 1900 and cut to 8 bits: 2156 gives 256, which becomes 0, and
        // the comparison finds that.
        if (time.tm_year != date.year || !isValidDate(date)) throw Failure(text + " is no date.");
        return date;
    }
    return {};
}

// The path must be the folder or lie in it. In /home, /home/a/b becomes "/a" and "/b", and /home/a
// becomes "" and "/a".
Name Folder::nameOf(const std::string& path) const
{
    const std::string rest = path == name ? "/" : path.substr(prefix().size());
    return {rest.substr(0, rest.rfind('/')), rest.substr(rest.rfind('/'))};
}

std::string Folder::pathOf(const Name& kept) const
{
    return kept.high.empty() && kept.low == "/" ? name : prefix() + kept.high + kept.low;
}

// The path of another machine's disk says nothing about this one, and without a known disk there
// is nothing to compare.
bool Folder::isAway() const { return !isOfOther && !disk.empty() && mountPoint(disk) != disk; }

static std::string checksumOf(const std::string& name) { return std::to_string(XXH3_64bits(name.data(), name.size())); }

static std::string thisMachine() // a copied disk has the same id
{
    std::string id;
    // Both results may be missing: then that part stays empty. A new host name makes this another
    // machine for keptFolders.
    utsname names{};
    (void)fileReadAll("/etc/machine-id", id);
    (void)uname(&names);
    return id + names.nodename;
}

std::string infoOf(const Folder& folder) // fixed: stored
{
    // The disk is stored as a length, since its path is the beginning of the folder's name: 6
    // stands for /mnt/d in /mnt/d/x.
    return thisMachine() + '\0' + std::to_string(folder.disk.size()) + '\0' + textOf(folder.machineSince) + '\0' +
           checksumOf(folder.name);
}

std::vector<Folder> keptFolders(ClientSession& session)
{
    std::vector<Folder> all;
    session.ask(VerbBuilder(VB_FSQry).set(vb::FSQry::node, session.node).set(vb::FSQry::name, {&anyCharacters, 1}));
    while (const Verb answer = session.answer()) {
        Folder folder{std::string(answer[vb::FSQryResp::name]), answer[vb::FSQryResp::fsId],
                      answer[vb::FSQryResp::backupEnd]};
        std::istringstream info{std::string{answer[VerbText{vb::FSQryResp::fsInfo.offset}]}}; // empty: of older clients
        std::string machine, disk, since, sum;
        // If the info is empty, this and the reads after it fail, and the folder keeps its
        // defaults.
        folder.isOfOther = std::getline(info, machine, '\0') && machine != thisMachine();
        if (std::getline(info, disk, '\0'))
            folder.disk = folder.name.substr(0, std::strtoul(disk.c_str(), nullptr, 10));
        if (std::getline(info, since, '\0'))
            folder.machineSince = folder.isOfOther ? session.begun : dateOf(since).value_or(noDate);
        folder.isRenamed = std::getline(info, sum, '\0') && sum != checksumOf(folder.name);
        // The length belongs to the old name. In /data/new, 6 characters would give "/data/",
        // which is no disk.
        if (folder.isRenamed) folder.disk.clear();
        all.push_back(std::move(folder));
    }
    return all;
}

void keptVersions(ClientSession& session, const Folder& folder, const std::string& path, const VersionsWanted& wanted,
                  const std::function<void(Version)>& take)
{
    namespace Q = vb::BackQryEnhanced3;
    namespace V = vb::BackQryRespEnhanced3;
    static constexpr std::uint8_t anyType = 255, folderType = 2;
    const std::string any{anyCharacters};
    const auto ask = [&](const std::string& high, const std::string& low, auto&& isWanted) {
        session.ask(VerbBuilder(VB_BackQryEnhanced3)
                        .set(Q::node, session.node)
                        .set(Q::fsId, folder.number)
                        .set(Q::objType, wanted.isFolder ? folderType : anyType)
                        .set(Q::hl, high)
                        .set(Q::ll, low)
                        .set(Q::owner, any)
                        .set(Q::state, wanted.all || !wanted.at.isNone() ? 0 : 1)
                        .set(Q::wantOrder, wanted.hasPlaces)
                        .set(Q::pitDate, wanted.at));
        while (const Verb answer = session.answer()) {
            Version version{folder.pathOf({std::string(answer[V::hl]), std::string(answer[V::ll])}),
                            answer[V::objType] == folderType,
                            answer[V::objId],
                            {answer[V::retrieveOrder0], answer[V::retrieveOrder1], answer[V::retrieveOrder2]},
                            answer[V::insertDate],
                            answer[V::deactivateDate],
                            std::string(answer[VerbText{V::objInfo.offset}])};
            if (isWanted(version.path)) take(std::move(version)); // a name can have characters of patterns
        }
    };
    // Used only for its contains(), which compares with a slash at the end: /home/ab is not below
    // /home/a.
    const Folder whole{path};
    const auto isBelow = [&](const std::string& found) { return whole.contains(found); };
    // The path is the folder or lies above it, so one question brings everything.
    if (!wanted.isAround && whole.contains(folder.name)) return ask(any, any, isBelow);
    if (!folder.contains(path)) return;
    const auto [high, low] = folder.nameOf(path);
    // One question finds both children and deeper files. It also brings those of a neighbour such
    // as /a2 when /a is asked for, which isBelow drops.
    if (!wanted.isAround) ask(high + low + any, any, isBelow);
    ask(high, low, [&](const std::string& found) { return found == path; });
    // Climbs one folder at a time and stops after the filespace's own folder.
    if (wanted.isAround && path != folder.name) keptVersions(session, folder, folderOf(path), wanted, take);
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

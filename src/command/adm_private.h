// What the files of nodes, administrators, servers and settings share.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "command/admattributes.h"
#include "command/admdirectory.h"
#include "command/admlock.h"
#include "command/admsettings.h"
#include "command/command.h"
#include "db/tb.h"
#include "db/tm.h"
#include "platform/crypto.h"
#include "platform/point.h"

// Work that has a transaction of its own.
template <typename Work> [[nodiscard]] AdmAnswer admInTxn(SourceLine place, Work work)
{
    tmTxn txn(place);
    if (!txn) return admServerAway;
    if (const AdmAnswer answer = work(static_cast<tmTxnDesc*>(txn))) return answer;
    return admAnswerOfTxn(txn.end());
}

// Of what is noted about somebody who signs on: without room for that he comes in all the same, since he may make some.
inline AdmAnswer admNoted(AdmAnswer answer)
{
    return answer == admNoLogSpace || answer == admNoDbSpace ? admOk : answer;
}

// Begins to work with an entry; null: there is none. Whoever is removing or renaming it is waited for.
template <typename Entry>
[[nodiscard]] AdmAnswer admUse(Directory<Entry>& directory, AdmLock lock, std::string_view name,
                               std::shared_ptr<const Entry>& entry)
{
    const auto wait = [&](tmTxnDesc* txn) { return admLock(txn, lock, name, LockMode::shared); };
    while (!directory.use(name, entry)) {
        (void)POINT("adm.use.waits");
        if (const AdmAnswer answer = admInTxn(HERE, wait)) return answer;
    }
    return admOk;
}

// Wrong passwords count also without room to write that: then the directory alone has them, until the row changes. Both
// are for whoever has locked the name.
template <typename To, typename From> void admCopyMistakes(To& to, const From& from)
{
    to.badPasswords = from.badPasswords;
    to.lockedUntil = from.lockedUntil;
}
template <typename Entry, typename Row> void admReadMistakes(const Directory<Entry>& directory, Row& row)
{
    if (const auto known = directory.find(row.name)) admCopyMistakes(row, *known);
}
template <typename Entry, typename Row>
[[nodiscard]] AdmAnswer admKeepMistakes(Directory<Entry>& directory, const Row& row, AdmAnswer written)
{
    const auto known = directory.find(row.name);
    if (!written || admNoted(written) || !known) return written;
    const auto changed = std::make_shared<Entry>(*known);
    admCopyMistakes(*changed, row);
    directory.show(row.name, changed);
    return written;
}

// Texts of peers and people are cut to the room that a row has for them.
inline std::string admCut(std::string_view text, std::size_t most) { return std::string(text.substr(0, most)); }

bool admIsName(std::string_view name); // of a node, an administrator or a server

// Whether a password is older than the period of its owner, or of the server when the owner has none.
bool admHasExpired(const std::optional<Date>& passwordDate, std::optional<std::uint32_t> ownDays);
// One more wrong password. Each that is counted is written, and anybody can cause any number of them: they count as far
// as the limit needs it, and to a hundred for people. False: enough are counted.
bool admCountMistake(std::uint16_t& badPasswords);
bool admCountMistake(std::uint16_t& badPasswords, std::optional<Date>& lockedUntil); // after a lock they count anew
// Too many of them lock a name, but not for good: anybody can have anybody locked.
inline constexpr int admLockMinutes = 10;
inline Date admLockEnd() { return AddSeconds(LocalDate(), admLockMinutes * 60); }
// Checks a new password and enciphers it in capitals, as all are compared; none: admOk. admBadPassword.
[[nodiscard]] AdmAnswer admNewPassword(std::string_view password, std::uint32_t seed, StoredPassword& stored);

[[nodiscard]] int admInstallAdmins(tmTxnDesc* txn, const Date& today); // the built-in ones; TbRc

std::string admShownWord(const admCmdDesc& cmd, const admToken& token); // of the command; a password is not shown

// What the files for nodes, administrators, servers and settings have in common.
#pragma once

#include <optional>
#include <string>

#include "accounts/accounts.h"
#include "accounts/answer.h"
#include "accounts/attributes.h"
#include "accounts/lock.h"
#include "accounts/settings.h"
#include "db/tb.h"
#include "db/tm.h"
#include "platform/crypto.h"
#include "platform/point.h"

// Runs the work in a transaction of its own, which commits when the work answers admOk.
template <typename Work> [[nodiscard]] AdmAnswer admInTxn(SourceLine place, Work work)
{
    TmTxn txn(place);
    if (!txn) return admServerAway;
    if (const AdmAnswer answer = work(static_cast<TmTxnDesc*>(txn))) return answer;
    return admAnswerOfTxn(txn.end());
}

// Turns a lack of space in the database or the log into admOk.
inline AdmAnswer admNoted(AdmAnswer answer)
{
    return answer == admNoLogSpace || answer == admNoDbSpace ? admOk : answer;
}

// Counts a use of the entry with this name, if there is one. Waits while a transaction removes or renames it.
template <typename Entry>
[[nodiscard]] AdmAnswer admUse(Directory<Entry>& directory, LockType lock, std::string_view name,
                               std::shared_ptr<const Entry>& entry)
{
    const auto wait = [&](TmTxnDesc* txn) { return admLock(txn, lock, name, LockMode::shared); };
    while (!directory.use(name, entry)) {
        (void)POINT("adm.use.waits");
        if (const AdmAnswer answer = admInTxn(HERE, wait)) return answer;
    }
    return admOk;
}

// Mistakes are the count of wrong passwords, and the lock that follows from it. The directory keeps them even when
// there is no space to write them to the row. The caller has locked the name.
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
    if (!written || admNoted(written) != admOk || !known) return written;
    const auto changed = std::make_shared<Entry>(*known);
    admCopyMistakes(*changed, row);
    directory.publish(row.name, changed);
    return written;
}

inline std::string admCut(std::string_view text, std::size_t most) { return std::string(text.substr(0, most)); }

bool admIsName(std::string_view name);

// Whether a password has expired. `ownDays`: its owner's password period; null: the server's applies.
bool admHasExpired(const std::optional<Date>& passwordDate, std::optional<std::uint32_t> ownDays);
// Counts a wrong password, up to the limit or to 100, whichever is more. False: the count had this maximum already.
bool admCountMistake(std::uint16_t& badPasswords);
bool admCountMistake(std::uint16_t& badPasswords, std::optional<Date>& lockedUntil); // counts from 1 after a lock
inline constexpr int admLockMinutes = 10;
inline Date admLockEnd() { return addSeconds(localDate(), admLockMinutes * 60); }
// Checks a new password and encrypts it in capitals. An empty password is stored as none.
[[nodiscard]] AdmAnswer admNewPassword(std::string_view password, std::uint32_t seed, StoredPassword& stored);

[[nodiscard]] TbRc admInstallAdmins(TmTxnDesc* txn, const Date& today); // creates the built-in administrators

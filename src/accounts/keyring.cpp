/*
 * Keeps the file and the encrypted password of one key database. The row's key is a constant, so a
 * new definition takes the place of the old one. Encrypting and decrypting must use the same seed.
 */
#include "accounts/keyring.h"

#include "accounts/settings.h"
#include "db/table.h"

namespace
{
struct Keyring {
    std::string key = "ADKYKEYSSLTCP", file{}, password{};
    std::uint8_t cipher = 0;
};
} // namespace
static const Table<Keyring> keyrings{
    "ADM.SSL.Keyring", 1, {&Keyring::key, &Keyring::file, &Keyring::password, &Keyring::cipher, nullptr}};
static const bool isHidden = keyrings.hide(&Keyring::password);
static constexpr std::uint32_t seed = 0x4B455953; // any number, but always the same

AdmAnswer admDefineKeyring(TmTxnDesc* txn, const std::string& file, std::string_view password)
{
    StoredPassword stored;
    // Encrypting comes first, so that a password which fails here leaves the former definition in
    // place.
    if (const AdmAnswer answer = admEncryptPassword(password, seed, stored)) return answer;
    const AdmAnswer answer = admDeleteKeyring(txn);
    // admNoRow only means that there was nothing to replace.
    if (answer && answer != admNoRow) return answer;
    return admAnswerOfTable(keyrings.insert(txn, {Keyring().key, file, stored.bytes, stored.cipher}));
}

AdmAnswer admDeleteKeyring(TmTxnDesc* txn)
{
    const TbRc rc = keyrings.remove(txn, {});
    return rc == tbNotFound ? admNoRow : admAnswerOfTable(rc);
}

AdmAnswer admGetKeyring(std::string& file, std::string& password)
{
    TmTxn txn(HERE);
    Keyring row;
    if (const TbRc rc = keyrings.fetch(txn, row)) return rc == tbNotFound ? admNoRow : admAnswerOfTable(rc);
    // Set before the decryption, so the file has changed even if the password then cannot be read.
    file = row.file;
    return admDecryptPassword({row.password, row.cipher}, seed, password);
}

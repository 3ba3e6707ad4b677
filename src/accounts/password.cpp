// Stored passwords, and the rules for new ones. A password is encrypted with a number from its row and with the
// server's key, which is in the option PASSWORDKEY or the file password.key.

#include "accounts/accounts_private.h"
#include "accounts/serverdate.h"
#include "kernel/crypt.h"
#include "kernel/des.h"
#include "kernel/optionfile.h"
#include "kernel/paths.h"
#include "kernel/secretoptions.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "messages/start.h"
#include "output/outmsg.h"
#include "platform/file.h"
#include "platform/filesystem.h"

void admWipe(std::string& secret) { wipeMemory(std::as_writable_bytes(std::span(secret))); }

AdmSecret::~AdmSecret() { admWipe(text); }

static constexpr std::size_t longestPassword = 64;
enum Cipher : std::uint8_t { byDes = 1, byAes = 2, byAesHash = 3, byOwnKey = 4 }; // fixed: stored

// ---- Rules ---------------------------------------------------------------------------------------------------------

std::string admCheckPassword(std::string_view password)
{
    const std::size_t least = std::max<std::size_t>(admGetSettings().minPasswordLength, 1);
    if (password.size() > longestPassword) return outGetMsgText(RESP_PW_TOO_LONG, longestPassword);
    if (password.size() < least) return outGetMsgText(RESP_PW_TOO_SHORT, least);
    AdmSecret upper{strUpper(password)};
    const char bad = strFirstInvalidChar(upper.text);
    return bad ? outGetMsgText(RESP_PW_BAD_CHAR, "'" + std::string(1, bad) + "'") : "";
}

bool admCountMistake(std::uint16_t& badPasswords)
{
    constexpr std::uint16_t forPeople = 100;
    if (badPasswords >= std::max(admGetSettings().invalidPasswordLimit, forPeople)) return false;
    badPasswords++;
    return true;
}

bool admIsOver(Date lock)
{
    const Date now = localDate();
    return lock <= now || lock > addSeconds(now, admLockMinutes * 60);
}

bool admCountMistake(std::uint16_t& badPasswords, std::optional<Date>& lockedUntil)
{
    if (lockedUntil && admIsOver(*lockedUntil)) {
        lockedUntil.reset();
        badPasswords = 0;
    }
    return admCountMistake(badPasswords);
}

bool admHasExpired(const std::optional<Date>& passwordDate, std::optional<std::uint32_t> ownDays)
{
    const std::uint32_t days = ownDays.value_or(admGetSettings().passwordDays);
    if (!passwordDate || days == 0) return false;
    const Date end = addDays(*passwordDate, static_cast<int>(days) + 1); // the password is valid for the whole last day
    return admHasCome(beginOfDay(end));
}

bool admIsName(std::string_view name) { return name.size() <= 64 && strIsValidName(name); }

// ---- Ciphers -------------------------------------------------------------------------------------------------------

static std::string keyText(std::uint32_t seed) { return strFormat("%04x%04x", seed, seed); }

static std::span<std::byte> bytesOf(std::string& text) { return std::as_writable_bytes(std::span(text)); }

static bool makeKey(std::uint8_t cipher, const std::string& own, std::uint32_t seed, SecretKey& key)
{
    if (cipher == byAes) return genCryptoKey(aes128, keyText(seed), key) == 0;
    Sha256 digest;
    const std::string text = own + keyText(seed);
    if (!sha256(std::as_bytes(std::span(text)), digest)) return false;
    key = SecretKey(std::span(digest).first(16));
    return true;
}

static bool cipherByAes(bool encrypt, std::uint8_t cipher, const std::string& own, std::uint32_t seed,
                        std::string& text)
{
    SecretKey key;
    if (!makeKey(cipher, own, seed, key)) return false;
    const std::size_t size = text.size();
    if (encrypt) text.resize(aesSize(size));
    std::size_t result = 0;
    const std::span<std::byte> all = bytesOf(text), input = all.first(size);
    if ((encrypt ? encryptData : decryptData)(key, input, all, result)) return false;
    wipeMemory(all.subspan(result)); // padding
    text.resize(result);
    return true;
}

static bool cipherByDes(DesOperation operation, std::uint32_t seed, std::string& text)
{
    SecretKey key;
    return desEncodeKey(keyText(seed), key) == 0 && desEncodeData(key, operation, bytesOf(text)) == 0;
}

static Cipher cipherFor(bool forFile)
{
    if (!isAesAvailable()) return byDes;
    if (forFile) return byAes;
    return secretOptions.passwordKeys.get().empty() ? byAesHash : byOwnKey;
}

static std::vector<std::string> keysOf(std::uint8_t cipher)
{
    return cipher == byOwnKey ? secretOptions.passwordKeys.get() : std::vector<std::string>{""};
}

AdmAnswer admEncryptPassword(std::string_view password, std::uint32_t seed, StoredPassword& stored, bool forFile)
{
    stored = {};
    if (password.empty()) return admOk;
    if (password.size() > longestPassword) return admBadPassword;
    const Cipher cipher = cipherFor(forFile);
    AdmSecret text;
    text.text.reserve(aesSize(longestPassword)); // no copy is left behind when it grows
    text.text = password;
    if (!(cipher == byDes ? cipherByDes(desEncrypt, seed, text.text)
                          : cipherByAes(true, cipher, keysOf(cipher).front(), seed, text.text)))
        return admInternal;
    stored = {text.text, cipher};
    return admOk;
}

// Tries all keys, and returns the index of the key that gives a valid password. If no key does, returns the number of
// keys, and `password` gets the first text that any key gave.
static std::size_t tryKeys(const StoredPassword& stored, std::uint32_t seed, std::string& password)
{
    const std::vector<std::string> keys = keysOf(stored.cipher);
    for (std::size_t i = 0; i < keys.size(); i++) {
        AdmSecret text{stored.bytes};
        if (!(stored.cipher == byDes ? cipherByDes(desDecrypt, seed, text.text)
                                     : cipherByAes(false, stored.cipher, keys[i], seed, text.text)))
            continue;
        const bool isSure = strIsValidName(text.text); // a wrong key hardly ever gives a valid name
        if (isSure || password.empty()) password = text.text;
        if (isSure) return i;
    }
    return keys.size();
}

AdmAnswer admDecryptPassword(const StoredPassword& stored, std::uint32_t seed, std::string& password)
{
    password.clear();
    if (stored.bytes.empty()) return admOk;
    (void)tryKeys(stored, seed, password);
    return password.empty() ? admBadPassword : admOk;
}

AdmAnswer admNewPassword(std::string_view password, std::uint32_t seed, StoredPassword& stored)
{
    stored = {};
    if (password.empty()) return admOk;
    if (!admCheckPassword(password).empty()) return admBadPassword;
    const AdmSecret upper{strUpper(password)};
    return admEncryptPassword(upper.text, seed, stored);
}

template <typename Row> static AdmAnswer put(Row& row, std::string_view password)
{
    StoredPassword stored;
    if (const AdmAnswer answer = admNewPassword(password, row.id, stored)) return answer;
    row.password = stored.bytes;
    row.cipher = stored.cipher;
    row.passwordDate = password.empty() ? std::nullopt : std::optional(localDate());
    row.badPasswords = 0;
    return admOk;
}

AdmAnswer admPutPassword(Node& node, std::string_view password) { return put(node, password); }
AdmAnswer admPutPassword(Administrator& admin, std::string_view password) { return put(admin, password); }

std::uint32_t admNameSum(std::string_view name)
{
    std::uint32_t sum = 0;
    for (std::size_t at = name.size(); at >= 2; at -= 2) sum += static_cast<unsigned char>(name[at - 2]);
    return sum;
}

// ---- The keys ------------------------------------------------------------------------------------------------------

void admKeepPasswordKeys()
{
    const std::string file = psInInstance(passwordKeyFile);
    const std::vector<std::string> keys = secretOptions.passwordKeys.get();
    std::vector<std::string> kept;
    AdmSecret text;
    // Only the owner of the instance creates the file: the server could not read another user's file.
    if (fileExists(file) ? optReadKeys(file, "", kept) : !folderIsOwn(psGetInstancePath())) return;
    if (kept.size() == keys.size()) return;
    for (const std::string& key : keys) text.text += key + "\n";
    const int error = fileReplace(file, text.text);
    error ? outMsgf(START_FILE_ERROR, file, fileErrorText(error)) : outMsgf(PASSWORD_KEY_FOUND, file);
}

namespace
{
struct PasswordCount {
    const std::size_t keys = secretOptions.passwordKeys.get().size();
    std::size_t firstKey = keys; // the first key that opens a password
    int readable = 0, lost = 0;
    template <typename Entry> void add(const Directory<Entry>& directory);
};
} // namespace

template <typename Entry> static std::uint32_t seedOf(const Entry& entry) { return entry.id; }
static std::uint32_t seedOf(const ServerEntry& server) { return admNameSum(server.name); }

template <typename Entry> void PasswordCount::add(const Directory<Entry>& directory)
{
    for (const auto& entry : directory.all()) {
        AdmSecret password;
        if (entry->password.empty()) continue;
        const bool hasOwnKey = entry->cipher == byOwnKey;
        const std::size_t key =
            hasOwnKey ? tryKeys({entry->password, entry->cipher}, seedOf(*entry), password.text) : 0;
        if (hasOwnKey) firstKey = std::min(firstKey, key);
        (hasOwnKey && key == keys ? lost : readable)++;
    }
}

// Puts the key that opens this server's passwords first, so that new passwords are encrypted with it.
static void preferOwnKeys(std::size_t first)
{
    std::vector<std::string> keys = secretOptions.passwordKeys.get();
    std::rotate(keys.begin(), keys.begin() + static_cast<std::ptrdiff_t>(first), keys.end());
    secretOptions.passwordKeys.set(keys);
}

bool admCheckPasswordKeys()
{
    PasswordCount count;
    admKeepPasswordKeys();
    count.add(adminDirectory);
    count.add(nodeDirectory);
    count.add(serverDirectory);
    const bool isGiven = !secretOptions.passwordKey.get().empty();
    if (!isGiven) preferOwnKeys(count.firstKey);
    const bool canStart = !count.lost || count.readable || isGiven;
    if (!canStart)
        outMsgf(PASSWORD_KEY_LOST, psInInstance(passwordKeyFile));
    else if (count.lost)
        outMsgf(PASSWORDS_LOST, count.lost);
    return canStart;
}

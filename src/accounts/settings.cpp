// The server's settings: they are stored in two rows, and kept in memory for all readers.
#include "accounts/settings.h"

#include <array>

#include "accounts/accounts.h"
#include "accounts/accounts_private.h"
#include "accounts/admin.h"
#include "accounts/lock.h"
#include "accounts/serverdate.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "output/outmsg.h"
#include "output/output.h"

static constexpr const char *settingsKey = "ADGAKEY", *summaryKey = "SUMMARY_RETENTION", *serverKeyKey = "SERVER_KEY";

std::string ServerIdentity::port() const
{
    return lowAddress.empty() ? std::to_string(platformOptions.tcpPort) : lowAddress;
}
ServerIdentity::~ServerIdentity() { admWipe(serverPassword); }

// ---- In memory -----------------------------------------------------------------------------------------------------

static PkRwLatch latch;
static ServerSettings current GUARDED_BY(latch) = [] {
    ServerSettings before;
    before.serverName = "$$LOCALSERVER$$";
    return before;
}();
static std::string defaultServerKey GUARDED_BY(latch);

template <typename Answer> static auto read(Answer answer)
{
    if (const auto own = admOwnValue<ServerSettings>(settingsKey)) return answer(*own);
    const LatchedShared latched(latch);
    return answer(current);
}

template <typename Part, typename Field> static Field get(Field Part::*field)
{
    return read([field](const ServerSettings& settings) { return settings.*field; });
}

ServerSettings admGetSettings()
{
    return read([](const ServerSettings& settings) { return settings; });
}

ServerIdentity admGetIdentity()
{
    return read([](const ServerIdentity& identity) { return identity; });
}

std::string admGetServerName() { return get(&ServerSettings::serverName); }
std::string admGetServerPassword() { return get(&ServerSettings::serverPassword); }
bool admIsAuthenticationOn() { return get(&ServerSettings::authentication); }
bool admIsCrossDefineOn() { return get(&ServerSettings::crossDefine); }
bool admIsOpenRegistration() { return !isStorageAgent() && get(&ServerSettings::openRegistration); }
bool admIsSubfileOn() { return get(&ServerSettings::subfile); }
bool admIsAccountingOn() { return get(&ServerSettings::accounting); }
bool admIsArchRetProt() { return get(&ServerSettings::archiveRetentionProtection); }

bool admHasServerPassword()
{
    return read([](const ServerSettings& settings) { return !settings.serverPassword.empty(); });
}

std::string admGetDefaultServerKey()
{
    const LatchedShared latched(latch);
    return defaultServerKey;
}

// ---- Rows of the server itself -------------------------------------------------------------------------------------

static constexpr std::size_t attributeColumns = 30;

TbRc admReadAttribute(TmTxnDesc* txn, std::string_view key, TbRow& row)
{
    TbHandle* table;
    if (const TbRc rc = tbShare(txn, serverAttributes.name, table)) return rc;
    const TbColValue keyColumn(key);
    return tbFetch(*table, {&keyColumn, 1}, row);
}

TbRc admInsertAttribute(TmTxnDesc* txn, std::span<const TbColValue> row)
{
    TbHandle* table;
    if (const TbRc rc = tbShare(txn, serverAttributes.name, table)) return rc;
    return tbInsert(*table, row);
}

TbRc admInsertAttribute(TmTxnDesc* txn, std::string_view key, int column, const TbColValue& value)
{
    std::array<TbColValue, attributeColumns> row{key};
    row[static_cast<std::size_t>(column)] = value;
    return admInsertAttribute(txn, row);
}

TbRc admUpdateAttribute(TmTxnDesc* txn, std::string_view key, int column, const TbColValue& value)
{
    TbHandle* table;
    if (const TbRc rc = tbShare(txn, serverAttributes.name, table)) return rc;
    const TbColValue keyColumn(key);
    return tbUpdate(*table, {&keyColumn, 1}, column, value);
}

static TbRc removeAttribute(TmTxnDesc* txn, std::string_view key)
{
    TbHandle* table;
    if (const TbRc rc = tbShare(txn, serverAttributes.name, table)) return rc;
    const TbColValue keyColumn(key);
    return tbDelete(*table, {&keyColumn, 1});
}

TbRc admReplaceAttribute(TmTxnDesc* txn, std::span<const TbColValue> row)
{
    const TbRc rc = removeAttribute(txn, row[0].text());
    return rc && rc != tbNotFound ? rc : admInsertAttribute(txn, row);
}

// ---- Settings in their rows ----------------------------------------------------------------------------------------

static constexpr std::size_t passwordColumn = 16, cipherColumn = 28;

template <typename Settings, typename Column> static void forEachColumn(Settings& settings, Column column)
{
    column(3, settings.installDate);
    column(4, settings.authentication);
    column(5, settings.openRegistration);
    column(6, settings.passwordDays);
    column(7, settings.accounting);
    column(8, settings.activityLogRetention);
    column(9, settings.serverName);
    column(10, settings.invalidPasswordLimit);
    column(11, settings.minPasswordLength);
    column(13, settings.webAuthTimeoutMinutes);
    column(15, settings.eventServer);
    column(17, settings.highAddress);
    column(18, settings.lowAddress);
    column(20, settings.url);
    column(21, settings.crossDefine);
    column(22, settings.subfile);
    column(23, settings.contextMessaging);
    column(24, settings.tocLoadRetentionMinutes);
    column(26, settings.archiveRetentionProtection);
    column(27, settings.activityLogBySize);
}

// The settings as a row of their table. The password's columns stay empty.
static std::array<TbColValue, attributeColumns> columnsOf(const ServerSettings& settings)
{
    std::array<TbColValue, attributeColumns> row{settingsKey};
    forEachColumn(settings, [&](std::size_t column, const auto& field) { row[column] = tbfield::get(field); });
    return row;
}

static AdmAnswer encipherPassword(const ServerIdentity& identity, StoredPassword& password)
{
    return admEncryptPassword(identity.serverPassword, admNameSum(identity.serverName), password);
}

static TbRc insertSettings(TmTxnDesc* txn, const ServerSettings& settings)
{
    StoredPassword password;
    if (encipherPassword(settings, password) != admOk) return tbNotAvailable;
    std::array<TbColValue, attributeColumns> row = columnsOf(settings);
    row[passwordColumn] = password.bytes;
    row[cipherColumn] = password.cipher;
    const TbRc rc = admInsertAttribute(txn, row);
    return rc ? rc : admInsertAttribute(txn, summaryKey, 1, settings.summaryRetentionDays);
}

static TbRc readSettings(TmTxnDesc* txn, ServerSettings& settings)
{
    TbRow row;
    if (const TbRc rc = admReadAttribute(txn, summaryKey, row)) return rc;
    settings.summaryRetentionDays = static_cast<std::uint16_t>(row[1].number());
    if (const TbRc rc = admReadAttribute(txn, settingsKey, row)) return rc;
    forEachColumn(settings, [&](std::size_t column, auto& field) { tbfield::set(field, row[column]); });
    const StoredPassword password{std::string(row[passwordColumn].text()),
                                  static_cast<std::uint8_t>(row[cipherColumn].number())};
    if (admDecryptPassword(password, admNameSum(settings.serverName), settings.serverPassword) != admOk)
        outDiagf(HERE, "The server's own password cannot be read. Set it again.");
    return tbOk;
}

// ---- Changes -------------------------------------------------------------------------------------------------------

static TbRc refreshSettings(TmTxnDesc* txn, const std::string&, AdmPublish& publish)
{
    const auto settings = std::make_shared<ServerSettings>();
    const TbRc rc = readSettings(txn, *settings);
    if (isStorageAgent()) static_cast<ServerIdentity&>(*settings) = admGetIdentity();
    publish = [settings](AdmOwnView* own) {
        if (own) {
            (*own)[settingsKey][""] = settings;
            return;
        }
        const LatchedAlone latched(latch);
        current = *settings;
        outTellContext(settings->contextMessaging);
    };
    return rc;
}

static void followSettings(TmTxnDesc* txn, TbColumns key, int)
{
    if (key[0].text() == settingsKey || key[0].text() == summaryKey)
        admRefreshAtCommit(txn, refreshSettings, settingsKey);
}

AdmAnswer admReadSettings()
{
    tbFollow(serverAttributes.name, followSettings);
    return admReadSettingsAgain();
}

AdmAnswer admReadSettingsAgain()
{
    return admInTxn(HERE, [](TmTxnDesc* txn) {
        AdmPublish publish;
        const TbRc rc = refreshSettings(txn, {}, publish);
        if (!rc) publish(nullptr);
        return admAnswerOfTable(rc);
    });
}

AdmAnswer admGetSettingsForChange(TmTxnDesc* txn, ServerSettings& settings)
{
    if (const AdmAnswer answer = admLock(txn, LockType::settings)) return answer;
    return admAnswerOfTable(readSettings(txn, settings));
}

static bool isSame(const TbColValue& one, const TbColValue& other)
{
    return one.isNull() == other.isNull() && one.number() == other.number() && one.text() == other.text();
}

AdmAnswer admChangeSettings(TmTxnDesc* txn, const ServerSettings& settings)
{
    ServerSettings before;
    if (const AdmAnswer answer = admGetSettingsForChange(txn, before)) return answer;
    TbRc rc = tbOk;
    const auto write = [&](const char* key, std::size_t column, const TbColValue& value) {
        if (!rc) rc = admUpdateAttribute(txn, key, static_cast<int>(column), value);
    };
    const auto old = columnsOf(before), wanted = columnsOf(settings);
    for (std::size_t column = 1; column < wanted.size(); column++)
        if (!isSame(old[column], wanted[column])) write(settingsKey, column, wanted[column]);
    if (settings.serverName != before.serverName || settings.serverPassword != before.serverPassword) {
        StoredPassword password;
        if (const AdmAnswer answer = encipherPassword(settings, password)) return answer;
        write(settingsKey, passwordColumn, password.bytes);
        write(settingsKey, cipherColumn, password.cipher);
    }
    if (settings.summaryRetentionDays != before.summaryRetentionDays)
        write(summaryKey, 1, settings.summaryRetentionDays);
    return admAnswerOfTable(rc);
}

// ---- Start ---------------------------------------------------------------------------------------------------------

// The key by which partners recognise this installation.
static std::string newServerKey()
{
    std::array<std::byte, 14> random{};
    if (!randomBytes(random)) return {};
    std::string key;
    for (const std::byte byte : random) key += static_cast<char>('A' + static_cast<int>(byte) % 26);
    return key;
}

AdmAnswer admInstall(TmTxnDesc* txn)
{
    ServerSettings settings;
    settings.installDate = localDate();
    const std::string key = newServerKey();
    if (key.empty()) return admInternal;
    TbRc rc = insertSettings(txn, settings);
    if (!rc) rc = admInsertAttribute(txn, "DATE_CHECK", 3, settings.installDate);
    if (!rc) rc = admInsertAttribute(txn, serverKeyKey, 1, key);
    if (!rc) rc = admInstallIds(txn);
    if (!rc) rc = admInstallAdmins(txn, settings.installDate);
    return admAnswerOfTable(rc);
}

static AdmAnswer installWhatIsMissing(TmTxnDesc* txn)
{
    if (const TbRc rc = tbCreateDeclared(txn)) return admAnswerOfTable(rc);
    TbRow row;
    const TbRc rc = admReadAttribute(txn, settingsKey, row);
    return rc == tbNotFound ? admInstall(txn) : admAnswerOfTable(rc);
}

static AdmAnswer readEverything(TmTxnDesc* txn)
{
    TbRow row;
    TbRc rc = admReadAttribute(txn, serverKeyKey, row);
    if (!rc) rc = admLoadServerDate(txn);
    if (!rc) rc = admLoadIds(txn);
    if (!rc) rc = admLoadDirectories(txn);
    if (rc) return admAnswerOfTable(rc);
    const LatchedAlone latched(latch);
    defaultServerKey = row[1].text();
    return admOk;
}

int admInit()
{
    AdmAnswer answer = admInTxn(HERE, installWhatIsMissing);
    if (!answer) answer = admReadSettings();
    if (!answer) answer = admInTxn(HERE, readEverything);
    if (answer) outDiagf(HERE, "Nodes, administrators and settings cannot be read, result %d.", answer);
    return answer;
}

void admInitAgent()
{
    const auto console = std::make_shared<AdminEntry>();
    console->name = serverConsole;
    console->isSystem = true;
    adminDirectory.publish(console->name, console);
    const LatchedAlone latched(latch);
    defaultServerKey = newServerKey();
}

void admTakeIdentity(const ServerIdentity& identity)
{
    const LatchedAlone latched(latch);
    static_cast<ServerIdentity&>(current) = identity;
}

void admHaltSettings()
{
    admClearDirectories();
    const LatchedAlone latched(latch);
    admWipe(current.serverPassword);
    current.serverPassword.clear();
}

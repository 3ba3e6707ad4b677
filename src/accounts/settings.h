// The settings of the server as a whole.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "accounts/answer.h"
#include "kernel/date.h"

class TmTxnDesc;

struct ServerIdentity { // of this process: a storage agent takes all other settings from its server
    std::string serverName = "SERVER1", highAddress, lowAddress;
    std::string serverPassword;
    std::string eventServer; // the server that gets this server's events

    std::string port() const; // lowAddress, or else the port at which the server listens
    ~ServerIdentity();
};

struct ServerSettings : ServerIdentity {
    bool authentication = true, accounting = false, crossDefine = false, subfile = false, contextMessaging = false;
    bool archiveRetentionProtection = false;
    bool openRegistration = false;
    std::uint16_t passwordDays = 90;        // 0: passwords never expire
    std::uint16_t invalidPasswordLimit = 0; // 0: no limit
    std::uint16_t minPasswordLength = 0;
    std::uint16_t webAuthTimeoutMinutes = 10, tocLoadRetentionMinutes = 120;
    std::uint16_t activityLogRetention = 1, summaryRetentionDays = 30;
    bool activityLogBySize = false; // the log's retention counts megabytes, not days
    std::string url;
    Date installDate;
};

// Start step after the database: creates missing tables and first rows.
int admInit();
void admHaltSettings();

// For a storage agent: admInitAgent adds the administrator of its console, and admTakeIdentity sets its name, addresses
// and password.
void admInitAgent();
void admTakeIdentity(const ServerIdentity& identity);
[[nodiscard]] AdmAnswer admReadSettings();
[[nodiscard]] AdmAnswer admReadSettingsAgain();     // for a storage agent
[[nodiscard]] AdmAnswer admInstall(TmTxnDesc* txn); // inserts the first rows of a new server

ServerSettings admGetSettings();
ServerIdentity admGetIdentity();
std::string admGetServerName();
std::string admGetServerPassword(); // the caller wipes it
bool admHasServerPassword();
bool admIsAuthenticationOn();
bool admIsCrossDefineOn();
bool admIsOpenRegistration();
bool admIsSubfileOn();
bool admIsAccountingOn();
bool admIsArchRetProt();

// Changes settings in a transaction. admGetSettingsForChange locks them until the transaction ends.
[[nodiscard]] AdmAnswer admGetSettingsForChange(TmTxnDesc* txn, ServerSettings& settings);
[[nodiscard]] AdmAnswer admChangeSettings(TmTxnDesc* txn, const ServerSettings& settings);

// ---- Passwords -----------------------------------------------------------------------------------------------------

void admWipe(std::string& secret);
struct AdmSecret { // a password that is wiped from memory at the end of its scope
    std::string text{};
    ~AdmSecret();
};
std::string admCheckPassword(std::string_view password); // empty, or what is wrong with it
// A password as it is stored. It can only be decrypted with the seed with which it was encrypted.
struct StoredPassword {
    std::string bytes;
    std::uint8_t cipher = 0; // 1 DES, 2 to 4 AES
};
// Encrypts a password. With `forFile`, other servers can decrypt it, too.
[[nodiscard]] AdmAnswer admEncryptPassword(std::string_view password, std::uint32_t seed, StoredPassword& stored,
                                           bool forFile = false);
[[nodiscard]] AdmAnswer admDecryptPassword(const StoredPassword& stored, std::uint32_t seed, std::string& password);
// Start step: checks whether the known keys open the stored passwords, and keeps the keys in the server's own file.
// False after a message: no password can be read.
[[nodiscard]] bool admCheckPasswordKeys();
void admKeepPasswordKeys(); // writes all keys to the server's own file
std::uint32_t admNameSum(std::string_view name);

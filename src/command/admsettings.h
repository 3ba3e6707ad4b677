// The settings of the server as a whole, which the SET commands change. They are read from memory.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "command/admanswer.h"
#include "kernel/date.h"

class tmTxnDesc;

struct ServerIdentity { // of this process: a storage agent takes all other settings from its server
    std::string serverName = "SERVER1", highAddress, lowAddress;
    std::string serverPassword; // empty: none is set
    std::string eventServer;    // the server that gets this server's events; empty: none

    ~ServerIdentity(); // wipes the password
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

// Start step after the database: creates missing tables and first rows, and loads what is kept in memory.
int admInit();
void admHaltSettings();

// For a storage agent, which has no database: admInitAgent adds the administrator of its console, and admTakeIdentity
// sets its name, addresses and password. The agent reads all other settings from its server, after connecting and again
// at each sign-on.
void admInitAgent();
void admTakeIdentity(const ServerIdentity& identity);
[[nodiscard]] AdmAnswer admReadSettings();
[[nodiscard]] AdmAnswer admReadSettingsAgain();     // for a storage agent, whose server does not report changes
[[nodiscard]] AdmAnswer admInstall(tmTxnDesc* txn); // inserts the first rows of a new server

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

// Changes settings in a transaction; others see them when it commits. The first routine locks the settings until the
// transaction ends, and reads them with the transaction's own changes.
[[nodiscard]] AdmAnswer admGetSettingsForChange(tmTxnDesc* txn, ServerSettings& settings);
[[nodiscard]] AdmAnswer admChangeSettings(tmTxnDesc* txn, const ServerSettings& settings);

// ---- Passwords -----------------------------------------------------------------------------------------------------

void admWipe(std::string& secret);
struct AdmSecret { // a password that is wiped from memory at the end of its scope
    std::string text{};
    ~AdmSecret();
};
std::string admCheckPassword(std::string_view password); // empty, or what is wrong with it, written for people
// A password as a row keeps it. It is read with the seed that it was enciphered with, such as the id of its node.
struct StoredPassword {
    std::string bytes;       // empty: none
    std::uint8_t cipher = 0; // 1 DES, 2 to 4 AES, with different keys
};
// Enciphers a password. With `forFile`, other servers can decipher it, too.
[[nodiscard]] AdmAnswer AdmEncryptPassword(std::string_view password, std::uint32_t seed, StoredPassword& stored,
                                           bool forFile = false);
[[nodiscard]] AdmAnswer AdmDecryptPassword(const StoredPassword& stored, std::uint32_t seed, std::string& password);
// Start step: checks whether the known keys open the stored passwords, and keeps the keys in the server's own file.
// False after a message: no password can be read, and only the console could sign on.
[[nodiscard]] bool admCheckPasswordKeys();
void admKeepPasswordKeys(); // writes all keys to the server's own file
std::uint32_t admNameSum(std::string_view name);

// The table of all options.
#include "kernel/optiontable.h"

#include <algorithm>
#include <charconv>

#include "kernel/secretoptions.h"
#include "kernel/strings.h"
#include "platform/memory.h"
#include "platform/mutex.h"

OptionsBlock options;
PsOptBlock platformOptions;
SecretOptions secretOptions;

static PkMutex textMutex("texts of options", LockRank::options); // guards all texts and lists

std::string TextOption::get() const
{
    const Locked lock(textMutex);
    return value;
}

void TextOption::set(std::string_view text)
{
    const Locked lock(textMutex);
    value = text;
}

std::vector<std::string> ListOption::get() const
{
    const Locked lock(textMutex);
    return values;
}

void ListOption::set(std::vector<std::string> list)
{
    const Locked lock(textMutex);
    values = std::move(list);
}

// The default size of the buffer pool.
static std::int64_t quarterOfMemoryKB()
{
    constexpr std::uint64_t most = 1 << 20;
    return static_cast<std::int64_t>(std::min(memAvailable() / 4 / 1024, most));
}

// ---- Kinds of rows -------------------------------------------------------------------------------------------------

static constexpr std::int64_t most32 = 2147483647;
static constexpr std::int64_t highestPort = 65535;

static constexpr OptionWord yesNo[] = {{"YES", 1, 1}, {"NO", 1, 0},   {"ON", 2, 1},
                                       {"OFF", 2, 0}, {"TRUE", 1, 1}, {"FALSE", 1, 0}};

static OptionRow number(std::string_view keyword, unsigned least, NumberOption& field, std::int64_t minimum,
                        std::int64_t maximum, std::int64_t value, std::span<const OptionWord> words = {})
{
    return {.keyword = keyword,
            .least = least,
            .field = &field,
            .minimum = minimum,
            .maximum = maximum,
            .number = value,
            .words = words};
}

// An option whose values are words only.
static OptionRow choice(std::string_view keyword, NumberOption& field, std::span<const OptionWord> words,
                        std::int64_t value, unsigned least = 0)
{
    return number(keyword, least, field, 1, 0, value, words);
}

static OptionRow flag(std::string_view keyword, FlagOption& field, bool value, unsigned least = 0,
                      std::span<const OptionWord> words = yesNo)
{
    return {.keyword = keyword, .least = least, .field = &field, .minimum = 1, .number = value, .words = words};
}

// An option that is a keyword alone, which inverts the flag's default.
static OptionRow mark(std::string_view keyword, FlagOption& field, bool value = false, unsigned least = 0)
{
    return {.keyword = keyword, .least = least, .field = &field, .number = value, .takes = OptionValue::none};
}

static OptionRow text(std::string_view keyword, TextOption& field, std::int64_t longest, std::string_view value = {},
                      unsigned least = 0)
{
    return {.keyword = keyword, .least = least, .field = &field, .maximum = longest, .text = value};
}

static OptionRow exactly(OptionRow row) // the text must have the maximum length
{
    row.minimum = row.maximum;
    return row;
}

static OptionRow list(std::string_view keyword, ListOption& field, unsigned least = 0)
{
    return {.keyword = keyword, .least = least, .field = &field, .maximum = 1024};
}

static OptionRow listOfWords(std::string_view keyword, ListOption& field, std::span<const OptionWord> words)
{
    return {.keyword = keyword, .field = &field, .minimum = 1, .words = words};
}

static OptionRow secret(OptionRow row)
{
    row.isSecret = true;
    return row;
}

static OptionRow changing(OptionRow row)
{
    row.canChange = true;
    return row;
}

static OptionRow format(std::string_view keyword, unsigned least, NumberOption& field, std::int64_t maximum)
{
    OptionRow row = changing(number(keyword, least, field, 0, maximum, 1));
    row.zeroStays = true;
    return row;
}

// An option with a lower minimum while the flag `by` is on.
static OptionRow loosened(OptionRow row, const FlagOption& by, std::int64_t minimum)
{
    row.loosens = &by;
    row.loosenedMinimum = minimum;
    return row;
}

static constexpr OptionWord forever[] = {{"FOREVER", 7, 0}, {"NEVER", 5, -1}};
static constexpr OptionWord parallel[] = {{"PARALLEL", 1, 1}, {"SEQUENTIAL", 1, 0}};
static constexpr OptionWord verify[] = {{"NORMAL", 1, 0}, {"VERIFY", 1, 1}};
static constexpr OptionWord shredding[] = {{"AUTOMATIC", 4, 1}, {"MANUAL", 3, 0}};
static constexpr OptionWord authorities[] = {{"NONE", 1, queryByAnybody},      {"ANALYST", 1, queryByAnalyst},
                                             {"OPERATOR", 1, queryByOperator}, {"POLICY", 1, queryByPolicy},
                                             {"STORAGE", 2, queryByStorage},   {"SYSTEM", 2, queryBySystem}};
static constexpr OptionWord tapeChecks[] = {{"YES", 1, tapeCheckBoth},
                                            {"NO", 1, tapeCheckNone},
                                            {"KVSONLY", 3, tapeCheckServer},
                                            {"DRIVEONLY", 5, tapeCheckDrive}};
static constexpr OptionWord sanModes[] = {
    {"ON", 2, sanOn}, {"OFF", 2, sanOff}, {"UNSCANNEDPATHOFF", 16, sanUnscannedPathOff}, {"PASSIVE", 7, sanPassive}};
static constexpr OptionWord commMethods[] = {{"DEFAULT", 7, 0},   {"TCPIP", 5, 0},         {"V6TCPIP", 7, 0},
                                             {"NAMEDPIPE", 9, 0}, {"SHAREDMEMORY", 12, 0}, {"HTTP", 4, 0},
                                             {"HTTPS", 5, 0},     {"SNMP", 4, 0},          {"NONE", 4, 0}};

static const OptionRow table[] = {
    // Language and formats.
    text("LANGUAGE", options.language, 64, "AMENG", 4),
    format("DATEFORMAT", 4, options.dateFormat, 5),
    format("TIMEFORMAT", 4, options.timeFormat, 4),
    format("NUMBERFORMAT", 3, options.numberFormat, 6),
    flag("CONMSGTIME", options.consoleMessageTime, false),
    flag("MSGSTACKTRACE", options.messageStackTrace, false, 4),

    // Commands.
    text("ALIASHALT", options.haltAlias, 64),
    choice("QUERYAUTH", options.queryAuthority, authorities, queryByAnybody),
    flag("REQSYSAUTHOUTFILE", options.systemAuthorityForFiles, true),
    flag("SHOWWEBPANEL", options.showWebPanel, false, 7),
    flag("WEBINTERFACE", options.webInterface, false),
    text("SERVICEADMIN", options.serviceAdministrator, 64, "ZIV_OPSDESK"),

    // Sessions.
    changing(number("MAXSESSIONS", 4, options.maxSessions, 2, most32, 100)),
    changing(number("COMMTIMEOUT", 5, options.commTimeoutSeconds, 1, most32, 60)),
    changing(number("IDLETIMEOUT", 5, options.idleTimeoutMinutes, 1, 35791394, 15)),
    changing(number("THROUGHPUTDATATHRESHOLD", 11, options.throughputDataThresholdKBPerSecond, 0, 99999999, 0)),
    changing(number("THROUGHPUTTIMETHRESHOLD", 11, options.throughputTimeThresholdMinutes, 0, 99999999, 0)),
    changing(number("TXNGROUPMAX", 4, options.txnGroupMax, 4, 65000, 256)),
    changing(number("RESOURCETIMEOUT", 13, options.resourceTimeoutMinutes, 1, most32, 60)),
    flag("ADMINONCLIENTPORT", options.adminOnClientPort, true),
    flag("ALLOWOLDVERIFIER", options.allowOldVerifier, false),
    flag("DNSLOOKUP", options.dnsLookup, true),
    flag("UNICODEENABLED", options.unicodeEnabled, true),
    flag("VERBCHECK", options.verbCheck, true, 9),
    mark("RISK.COMPRESSION.CORRUPTION", options.riskCompressionCorruption),
    mark("_RBS_", options.sharedObjects, false, 5),
    flag("ACTIVITYSUMMARY", options.activitySummary, true),
    flag("AGENTINSUMMARY", options.agentNameInSummary, false),

    // Storage agent.
    text("SERVERNAME", options.agentServerName, 64),
    number("STAMAXPOOLEDSESSIONS", 4, options.maxPooledSessions, 0, 150, 25),
    mark("TBOPQUEUE", options.queueTableOperations, true, 5),

    // Database and recovery log.
    changing(number("BUFPOOLSIZE", 0, options.bufPoolSizeKB, 256, most32, quarterOfMemoryKB())),
    number("LOGPOOLSIZE", 0, options.logPoolSizeKB, 128, most32, 16384),
    changing(number("LOGWARNFULLPERCENT", 0, options.logWarnFullPercent, 0, 98, 90)),
    number("TXNDELAY", 0, options.txnDelay, 0, 100'099'999'999, 1),
    flag("DBMIRRORWRITE", options.databaseWritesParallel, true, 0, parallel),
    flag("MIRRORWRITE LOG", options.logWritesParallel, true, 0, parallel),
    flag("MIRRORREAD DB", options.databaseReadsVerified, false, 0, verify),
    flag("MIRRORREAD LOG", options.logReadsVerified, false, 0, verify),
    flag("SELFTUNEBUFPOOLSIZE", options.selfTuneBufPoolSize, false),
    flag("DBPAGESHADOW", options.databasePageShadow, true),
    text("DBPAGESHADOWFILE", options.databasePageShadowFile, 1024, "dbpgshdw.bdt"),
    flag("TABLEPREFETCH", options.tablePrefetch, true),
    list("VOLUMEHISTORY", options.volumeHistoryFiles, 7),
    list("VOLHISTORY", options.volumeHistoryFiles, 4),
    list("DEVCONFIG", options.deviceConfigFiles, 7),

    // Inventory and policy.
    changing(number("EXPINTERVAL", 0, options.expirationIntervalHours, 0, 336, 24)),
    number("GROUPTXNFORDEL", 6, options.groupTxnForDelete, 0, 3000, 64),
    changing(number("RESTOREINTERVAL", 10, options.restoreIntervalMinutes, 0, 10080, 1440)),
    flag("EXPQUIET", options.expirationQuiet, false),
    flag("ENABLEPEERVERCOUNT", options.peerVersionCount, false, 11),
    flag("REPORTRETRIEVE", options.reportRetrieve, false),
    flag("ADDITIONALRESTORESESSIONS", options.additionalRestoreSessions, false),
    mark("VOLLISTFORFILE", options.volumeListForFile),
    secret(text("EXPORTKEY", secretOptions.exportKey, 64, "Korb export")),
    secret(text("PASSWORDKEY", secretOptions.passwordKey, 64)),
    flag("DISABLESCHEDS", options.disableSchedules, false),
    flag("REFRESHSKIPFIRST", options.configRefreshSkipsFirst, false),

    // Storage pools and volumes.
    changing(number("MOVEBATCHSIZE", 5, options.moveBatchSizeFiles, 1, 1000, 1000)),
    changing(number("MOVESIZETHRESH", 5, options.moveSizeThresholdMB, 1, 2048, 2048)),
    number("VOLUMESATONCE", 0, options.volumesAtOnce, 1, 256, 10),
    number("SCRATCHVOLERROR", 0, options.scratchVolumeErrors, 0, 20, 1),
    number("MPTIMEOUT", 0, options.mountPointTimeoutSeconds, 30, 9999, 30),
    number("DRIVEACQUIRERETRY", 0, options.driveAcquireRetries, 1, 9999, 0, forever),
    loosened(changing(number("RETENTIONEXTENSION", 12, options.retentionExtensionDays, 30, 9999, 365)),
             options.testSnapLock, 0),
    loosened(changing(number("RECLAIMPERIOD", 13, options.reclaimPeriodDays, 7, 365, 30)), options.testSnapLock, 0),
    loosened(number("WORMPERIODLEN", 0, options.reclaimPeriodDays, 7, 365, 30), options.testSnapLock, 0),
    loosened(changing(number("RECLAIMDELAY", 12, options.reclaimDelayDays, 1, 365, 4)), options.testSnapLock, 0),
    loosened(number("WORMDELAYLEN", 0, options.reclaimDelayDays, 1, 365, 4), options.testSnapLock, 0),
    flag("FILETAPEPROMPT", options.fileTapePrompt, false),
    mark("NOPREEMPT", options.noPreempt),
    mark("SEARCHMPQUEUE", options.searchMountPointQueue),
    mark("NOMIGRRECL", options.noMigrationAndReclamation, false, 10),
    changing(flag("MIGTHRESHOLDPCTVOLS", options.migrationThresholdByVolumes, false, 19)),
    flag("IGNORENUMVOLSCHECK", options.ignoreVolumeCountCheck, false),
    mark("NORETRIEVEDATE", options.noRetrieveDate),
    mark("TESTSNAPLOCK", options.testSnapLock, false, 12),
    changing(flag("SHREDDING", options.automaticShredding, true, 0, shredding)),
    flag("INFLIGHTSHRED", options.automaticShredding, true),
    flag("SHREDUNFINISHED", options.shredUnfinishedStores, true),

    // Devices.
    number("BUSYOPENTIMEOUT", 0, options.busyOpenTimeoutSeconds, 0, 9999, 60),
    changing(choice("CHECKTAPEPOS", options.tapePositionCheck, tapeChecks, tapeCheckBoth, 12)),
    number("LTOLOCATETHRESHOLD", 0, options.ltoLocateThresholdKB, 0, most32, 0),
    flag("ENABLEFILELIBRARIES", options.enableFileLibraries, true),
    flag("EXTERNALENCRYPTION", options.externalEncryption, false),
    flag("NULLFILEDEVCLASS", options.nullFileDeviceClass, false),
    text("NULLPOOLNAME", options.nullPoolName, 30),

    // File servers and the view of stored files.
    number("NDMPPORTRANGELOW", 0, options.ndmpPortRangeLow, 0, highestPort, 0),
    number("NDMPPORTRANGEHIGH", 0, options.ndmpPortRangeHigh, 0, highestPort, 0),
    number("NDMPCONNECTIONTIMEOUT", 0, options.ndmpConnectionTimeoutMinutes, 0, 48 * 60, 360),
    flag("FORCENDMPVERSION3", options.ndmpForceVersion3, false),
    flag("NDMPGENERICCELERA", options.ndmpGenericCelera, false),
    text("NDMPPREFDATAINTERFACE", options.ndmpPreferredDataInterface, 66),
    flag("NEARLINENFSSERVER", options.nearlineNfsServer, true),

    // Communication.
    listOfWords("COMMMETHOD", platformOptions.commMethods, commMethods),
    changing(number("TCPPORT", 0, platformOptions.tcpPort, 1, highestPort, 1500)),
    number("TCPADMINPORT", 0, platformOptions.tcpAdminPort, 1, highestPort, 0),
    number("TCPWINDOWSIZE", 0, platformOptions.tcpWindowSizeBytes, 0, most32, 64512),
    flag("TCPNODELAY", platformOptions.tcpNoDelay, true),
    number("HTTPPORT", 0, platformOptions.httpPort, 1, highestPort, 1580),
    number("HTTPSPORT", 0, platformOptions.httpsPort, 1, highestPort, 1543),
    loosened(number("SSLTCPPORT", 0, platformOptions.sslTcpPort, 1024, 32767, 0), platformOptions.allowLowPorts, 1),
    loosened(number("SSLTCPADMINPORT", 0, platformOptions.sslTcpAdminPort, 1024, 32767, 0),
             platformOptions.allowLowPorts, 1),
    text("SSLTCPCIPHERSPECSV3", platformOptions.sslCiphersV3, 26),
    text("SSLTCPCIPHERSPECSTLS", platformOptions.sslCiphersTls, 26),
    flag("SSLTCPFIPSMODEON", platformOptions.sslFipsMode, false),
    flag("ALLOWLOWPORTS", platformOptions.allowLowPorts, false),
    text("NAMEDPIPENAME", platformOptions.pipeName, 254, "\\\\.\\PIPE\\LANFREE"),
    text("KORBGROUPNAME", platformOptions.pipeGroupName, 63, "korbserver"),
    number("NPBUFFERSIZE", 0, platformOptions.pipeBufferSizeKB, 0, 512, 8),
    flag("SECUREPIPES", platformOptions.securePipes, false),
    flag("NPAUDITSUCCESS", platformOptions.pipeAuditSuccess, false),
    flag("NPAUDITFAILURE", platformOptions.pipeAuditFailure, false),
    number("SHMPORT", 0, platformOptions.sharedMemoryPort, 1, 32767, 1),
    text("SNMPSUBAGENTHOST", platformOptions.snmpSubagentHost, 63, "127.0.0.1"),
    number("SNMPSUBAGENTPORT", 0, platformOptions.snmpSubagentPort, 1000, 32767, 1521),
    number("SNMPHEARTBEATINTERVAL", 0, platformOptions.snmpHeartbeatMinutes, 0, 1440, 5),
    flag("ADREGISTER", platformOptions.directoryRegister, false),
    flag("ADUNREGISTER", platformOptions.directoryUnregister, false),
    text("ADSETDC", platformOptions.directoryController, 1023),
    text("ADCOMMENT", platformOptions.directoryComment, 1023),

    // Options of the machine.
    number("LIBSHRTIMEOUT", 0, platformOptions.libraryShareTimeoutMinutes, 15, 60, 15),
    number("MSGINTERVAL", 0, platformOptions.messageIntervalMinutes, 1, 1440, 1),
    number("EOTBLOCK", 0, platformOptions.endOfTapeBlock, 0, most32, 0),
    choice("SANDISCOVERY", platformOptions.sanDiscovery, sanModes, sanOff),
    flag("DIRECTIO", platformOptions.directIo, true),
    flag("L8T4SHARED", platformOptions.l8t4Shared, false),
    number("DRIVEPOLLSECONDS", 0, platformOptions.drivePollSeconds, 60, 3600, 1200),
    flag("DRIVERECOVERY", platformOptions.driveRecovery, false),
    text("ACSACCESSID", platformOptions.acsAccessId, 64),
    number("ACSTIMEOUTX", 0, platformOptions.acsTimeoutFactor, 1, 100, 1),
    flag("ACSAUDIT", platformOptions.acsAudit, false),
    flag("ACSLOCKDRIVE", platformOptions.acsLockDrive, false),
    flag("ACSQUICKINIT", platformOptions.acsQuickInit, true),
    flag("HIGHCATEGORIES", platformOptions.highLibraryCategories, false),
    flag("AUDITSKIPINSERT", platformOptions.auditSkipsInsertCategory, false),
    flag("EXTERNALNOEJECT", platformOptions.externalDismountSkipsEject, false),
    exactly(text("LABELEXPIRY", platformOptions.tapeLabelExpiry, 6, " 99365")),
    text("FILEEXIT", platformOptions.fileExit, 1024),
    text("FILETEXTEXIT", platformOptions.fileTextExit, 1024),
    flag("EVENTSERVER", platformOptions.eventServerAllowed, true),
    text("USEREXIT", platformOptions.userExit, 1024),
    flag("NTEVENTLOG", platformOptions.systemLogEvents, false),
};

// Options that are accepted without effect.
static const OptionRow withoutEffect[] = {{"_STATUSMSGCNT_", 3},
                                          {"ACQUIREVOLCONT"},
                                          {"ALLOWFILESHARING"},
                                          {"ASSISTVCRRECOVERY"},
                                          {"DISKIOBLKSIZE"},
                                          {"FILEMOUNTDELAY"},
                                          {"GENERICTAPELOCATE"},
                                          {"IMPORTMERGEUSED", 12},
                                          {"IONOCOPY"},
                                          {"K7X4LOCATETHRESHOLD"},
                                          {"LOADDBSKIPTEMP"},
                                          {"MESSAGEFORMAT", 3},
                                          {"NDMPCONTROLPORT"},
                                          {"NDMPLOCALADDR"},
                                          {"NDMPSERVERIDLETIMEOUT"},
                                          {"NDMPUSELOOPBACK"},
                                          {"NLSOFF", 6},
                                          {"NOSELFDESCRIBE", 7},
                                          {"ONETHREADAUDITSTORAGE"},
                                          {"PITALLVERSIONS"},
                                          {"PMCACHELIMIT", 4},
                                          {"QW770EE"},
                                          {"QW770EEDOLOCKING"},
                                          {"SANREFRESHTIME", 14},
                                          {"SKIPONZEROVERBBACKUPSET"},
                                          {"TOLERATEEXISTINGMOUNTWAIT"}};

std::span<const OptionRow> optTable() { return table; }

static void storeNumber(const OptionRow& row, std::int64_t value)
{
    if (NumberOption* const* field = std::get_if<NumberOption*>(&row.field))
        **field = value;
    else
        *std::get<FlagOption*>(row.field) = value != 0;
}

static bool isNumeric(const OptionRow& row) { return row.field.index() < 2; }

void optSetDefaults()
{
    for (const OptionRow& row : table) {
        if (isNumeric(row))
            storeNumber(row, row.number);
        else if (TextOption* const* field = std::get_if<TextOption*>(&row.field))
            (*field)->set(row.text);
        else
            std::get<ListOption*>(row.field)->set({});
    }
}

// Sets the defaults before main(), since some options are needed before the options file has been read.
[[maybe_unused]] static const bool defaultsAreSet = (optSetDefaults(), true);

// The rest of the line after the row's keyword; nothing when the line has another keyword.
static std::optional<std::string_view> behindKeyword(std::string_view line, const OptionRow& row)
{
    std::string_view keyword = row.keyword;
    const std::size_t least = row.least ? row.least : keyword.size();
    while (!keyword.empty()) {
        const std::string_view wanted = strNextWord(keyword), given = strNextWord(line);
        if (!strAbbrevMatch(strUpper(given), wanted, std::min(least, wanted.size()))) return {};
    }
    return line;
}

static const OptionRow* findIn(std::span<const OptionRow> rows, std::string_view& line)
{
    for (const OptionRow& row : rows)
        if (const auto rest = behindKeyword(line, row)) {
            line = strTrim(*rest);
            return &row;
        }
    return nullptr;
}

const OptionRow* optFindRow(std::string_view& line) { return findIn(table, line); }

std::string_view optFindWithoutEffect(std::string_view line)
{
    const OptionRow* const row = findIn(withoutEffect, line);
    return row ? row->keyword : "";
}

static std::int64_t minimumOf(const OptionRow& row)
{
    return row.loosens && *row.loosens ? row.loosenedMinimum : row.minimum;
}

static const OptionWord* findWord(const OptionRow& row, std::string_view value)
{
    const std::string upper = strUpper(value);
    for (const OptionWord& word : row.words)
        if (strAbbrevMatch(upper, word.text, word.least)) return &word;
    return nullptr;
}

std::optional<std::int64_t> optParseNumber(const OptionRow& row, std::string_view value)
{
    if (const OptionWord* const word = findWord(row, value)) return word->value;
    std::int64_t number = 0;
    const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), number);
    if (error != std::errc() || end != value.data() + value.size()) return {};
    if (number < minimumOf(row) || number > row.maximum) return {};
    return number;
}

static bool isPrintable(std::string_view value)
{
    return std::all_of(value.begin(), value.end(), [](unsigned char character) { return character >= ' '; });
}

static void addTo(ListOption& list, std::string_view value)
{
    std::vector<std::string> longer = list.get();
    longer.emplace_back(value);
    list.set(std::move(longer));
}

bool optStore(const OptionRow& row, std::string_view value)
{
    if (row.takes == OptionValue::none) {
        if (!value.empty()) return false;
        storeNumber(row, !row.number);
        return true;
    }
    if (isNumeric(row)) {
        const auto number = optParseNumber(row, value);
        if (number) storeNumber(row, *number);
        return number.has_value();
    }
    if (!row.words.empty()) {
        const OptionWord* const word = findWord(row, value);
        if (word) addTo(*std::get<ListOption*>(row.field), word->text);
        return word;
    }
    const auto length = static_cast<std::int64_t>(value.size());
    if (value.empty() || length < row.minimum || length > row.maximum || !isPrintable(value)) return false;
    if (TextOption* const* field = std::get_if<TextOption*>(&row.field))
        (*field)->set(value);
    else
        addTo(*std::get<ListOption*>(row.field), value);
    return true;
}

std::string optAllowed(const OptionRow& row)
{
    if (row.takes == OptionValue::none) return "no value";
    if (!isNumeric(row) && row.words.empty())
        return (row.minimum ? "a text of " : "a text of at most ") + std::to_string(row.maximum) + " characters";
    std::string allowed;
    if (row.minimum <= row.maximum)
        allowed = "a number from " + std::to_string(minimumOf(row)) + " to " + std::to_string(row.maximum);
    const std::span<const OptionWord> words = row.words.data() == yesNo ? row.words.first(2) : row.words;
    for (const OptionWord& word : words) allowed += (allowed.empty() ? "" : " or ") + std::string(word.text);
    return allowed;
}

static std::string shownNumber(const OptionRow& row, std::int64_t number)
{
    for (const OptionWord& word : row.words)
        if (word.value == number) return std::string(word.text);
    return std::to_string(number);
}

std::string optShown(const OptionRow& row)
{
    if (row.isSecret) return "********";
    if (NumberOption* const* field = std::get_if<NumberOption*>(&row.field)) return shownNumber(row, **field);
    if (FlagOption* const* field = std::get_if<FlagOption*>(&row.field)) {
        const bool isOn = **field;
        return row.takes == OptionValue::none ? (isOn ? "On" : "Off") : shownNumber(row, isOn);
    }
    if (TextOption* const* field = std::get_if<TextOption*>(&row.field)) return (*field)->get();
    return strJoin(std::get<ListOption*>(row.field)->get(), ", ");
}

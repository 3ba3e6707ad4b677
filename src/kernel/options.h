// The options of the server and of the platform, readable from everywhere:
//
//     options.idleTimeoutMinutes        options.language.get()
//
// They are set when the options file is read, and some also while the server runs, so two reads can differ.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

using NumberOption = std::atomic<std::int64_t>; // numbers, and words that stand for a number
using FlagOption = std::atomic<bool>;

// A text that can be set while other threads read it.
class TextOption
{
public:
    std::string get() const;
    void set(std::string_view text);

private:
    std::string value;
};

// All values of a keyword that can be given several times.
class ListOption
{
public:
    std::vector<std::string> get() const;
    void set(std::vector<std::string> list);

private:
    std::vector<std::string> values;
};

// The values that some options' words stand for.
enum QueryAuthority { queryByAnybody, queryByAnalyst, queryByOperator, queryByPolicy, queryByStorage, queryBySystem };
enum TapePositionCheck { tapeCheckNone, tapeCheckBoth, tapeCheckServer, tapeCheckDrive };
enum SanDiscovery { sanOff, sanOn, sanUnscannedPathOff, sanPassive };

struct OptionsBlock {
    // Language and formats.
    TextOption language;
    NumberOption dateFormat, timeFormat, numberFormat; // 0: as the system's locale says
    FlagOption consoleMessageTime, messageStackTrace;

    // Commands.
    TextOption haltAlias, serviceAdministrator;
    NumberOption queryAuthority; // QueryAuthority
    FlagOption systemAuthorityForFiles, showWebPanel, webInterface;

    // Sessions.
    NumberOption maxSessions, commTimeoutSeconds, idleTimeoutMinutes;
    NumberOption throughputDataThresholdKBPerSecond, throughputTimeThresholdMinutes;
    NumberOption txnGroupMax, resourceTimeoutMinutes;
    FlagOption adminOnClientPort, allowOldVerifier, dnsLookup, unicodeEnabled, verbCheck;
    FlagOption riskCompressionCorruption, sharedObjects, activitySummary, agentNameInSummary;

    // Storage agent.
    TextOption agentServerName;
    NumberOption maxPooledSessions;
    FlagOption queueTableOperations;

    // Database and recovery log.
    NumberOption bufPoolSizeKB, logPoolSizeKB, logWarnFullPercent;
    NumberOption txnDelay; // 0: no delay, 1: the usual delay, else pairs of digits: see logDelayLevels
    FlagOption databaseWritesParallel, logWritesParallel, databaseReadsVerified, logReadsVerified;
    FlagOption selfTuneBufPoolSize, databasePageShadow, tablePrefetch;
    TextOption databasePageShadowFile;
    ListOption volumeHistoryFiles, deviceConfigFiles;

    // Inventory and policy.
    NumberOption expirationIntervalHours; // 0: expiration starts only by command
    NumberOption groupTxnForDelete, restoreIntervalMinutes;
    FlagOption expirationQuiet, peerVersionCount, reportRetrieve, additionalRestoreSessions;
    FlagOption volumeListForFile, disableSchedules, configRefreshSkipsFirst;

    // Storage pools and volumes.
    NumberOption moveBatchSizeFiles, moveSizeThresholdMB, volumesAtOnce, scratchVolumeErrors, mountPointTimeoutSeconds;
    NumberOption driveAcquireRetries; // -1: none, 0: for ever
    NumberOption retentionExtensionDays, reclaimPeriodDays, reclaimDelayDays;
    FlagOption fileTapePrompt, noPreempt, searchMountPointQueue, noMigrationAndReclamation;
    FlagOption migrationThresholdByVolumes, ignoreVolumeCountCheck, noRetrieveDate, testSnapLock;
    FlagOption automaticShredding, shredUnfinishedStores;

    // Devices.
    NumberOption busyOpenTimeoutSeconds, ltoLocateThresholdKB;
    NumberOption tapePositionCheck; // TapePositionCheck
    FlagOption enableFileLibraries, externalEncryption, nullFileDeviceClass;
    TextOption nullPoolName;

    // File servers and the view of stored files.
    NumberOption ndmpPortRangeLow, ndmpPortRangeHigh; // 0: any port
    NumberOption ndmpConnectionTimeoutMinutes;
    FlagOption ndmpForceVersion3, ndmpGenericCelera, nearlineNfsServer;
    TextOption ndmpPreferredDataInterface;
};
extern OptionsBlock options;

// Options that depend on the machine.
struct PsOptBlock {
    // Communication.
    ListOption commMethods; // empty: the usual ones
    NumberOption tcpPort, tcpWindowSizeBytes;
    NumberOption tcpAdminPort; // 0: tcpPort
    NumberOption httpPort, httpsPort;
    NumberOption sslTcpPort;      // 0: none
    NumberOption sslTcpAdminPort; // 0: sslTcpPort
    TextOption sslCiphersV3, sslCiphersTls;
    FlagOption tcpNoDelay, sslFipsMode, allowLowPorts;
    TextOption pipeName, pipeGroupName;
    NumberOption pipeBufferSizeKB;
    FlagOption securePipes, pipeAuditSuccess, pipeAuditFailure;
    NumberOption sharedMemoryPort;
    TextOption snmpSubagentHost;
    NumberOption snmpSubagentPort, snmpHeartbeatMinutes;
    FlagOption directoryRegister, directoryUnregister;
    TextOption directoryController, directoryComment;

    // Devices.
    NumberOption libraryShareTimeoutMinutes, messageIntervalMinutes;
    NumberOption endOfTapeBlock; // 0: off
    NumberOption sanDiscovery;   // SanDiscovery
    FlagOption directIo, l8t4Shared;
    TextOption acsAccessId;
    NumberOption acsTimeoutFactor;
    FlagOption acsAudit, acsLockDrive, acsQuickInit;
    FlagOption highLibraryCategories, auditSkipsInsertCategory, externalDismountSkipsEject;
    TextOption tapeLabelExpiry; // six characters

    // Event receivers.
    TextOption fileExit, fileTextExit, userExit;
    FlagOption eventServerAllowed, systemLogEvents;

    // Failures of drives.
    NumberOption drivePollSeconds; // how long a silent drive is polled
    FlagOption driveRecovery;      // the volume of a failed drive continues in another drive
};
extern PsOptBlock platformOptions;

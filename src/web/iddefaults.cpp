// The definitions that come with the server: what its administrators see in a browser until somebody defines more. Each
// operation is the command that it gives, word by word; where a SELECT finds choices or the present value, it stands
// beside the keyword.
#include "command/admtxn.h"
#include "kernel/options.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/drm.h"
#include "messages/output.h"
#include "messages/policy.h"
#include "messages/schedule.h"
#include "messages/web.h"
#include "output/outmsg.h"
#include "web/id.h"
#include "web/smhttp.h"

namespace
{
using Parms = std::vector<IdOpParm>;
struct Operation {
    const char* name;
    Message<> title;
    IdOpKind kind;
    std::uint8_t rights;
    Parms parms;
};
struct Class {
    IdClass row;
    std::vector<Operation> operations{};
    std::vector<const char*> contents{};
};
struct Group {
    const char* name;
    Message<> title;
    std::vector<std::pair<const char*, IdMember>> members;
};
} // namespace

static constexpr std::uint8_t policyRight = idPolicy, storageRight = idStorage, operatorRight = idOperator;

// ---- Words of commands ---------------------------------------------------------------------------------------------

static IdOpParm word(const std::string& text)
{
    return {.name = text, .input = IdInput::literal, .format = IdFormat::positional};
}

static IdOpParm given(const std::string& value) // part of what the page is about
{
    return {.name = "GIVEN", .input = IdInput::literal, .value = value, .format = IdFormat::positional};
}

// The words with which a command begins, and its other parts.
static Parms command(std::string_view begin, Parms more = {})
{
    Parms parms;
    for (std::string_view one = strNextWord(begin); !one.empty(); one = strNextWord(begin)) {
        const std::string text(one);
        parms.push_back(text.starts_with('$') ? given(text) : word(text));
    }
    parms.insert(parms.end(), more.begin(), more.end());
    return parms;
}

static IdOpParm fixed(const char* keyword, const char* value)
{
    return {.name = keyword, .input = IdInput::literal, .value = value, .format = IdFormat::keyword};
}

static IdOpParm newWord(Message<> title, std::uint32_t length, const char* usual = "")
{
    return {.name = "WORD",
            .input = IdInput::text,
            .length = length,
            .usual = usual,
            .format = IdFormat::positional,
            .title = title.number};
}

static IdOpParm oneOf(Message<> title, const char* choices)
{
    return {.name = "WORD",
            .input = IdInput::list,
            .value = choices,
            .format = IdFormat::positional,
            .title = title.number};
}

static IdOpParm password(Message<> title)
{
    return {.name = "PASSWORD",
            .input = IdInput::password,
            .length = 64,
            .format = IdFormat::positional,
            .title = title.number};
}

static IdOpParm text(const char* keyword, Message<> title, std::uint32_t length, const char* usual = "")
{
    return {.name = keyword, .input = IdInput::text, .length = length, .usual = usual, .title = title.number};
}

static IdOpParm choice(const char* keyword, Message<> title, const char* choices, const char* usual = "")
{
    return {.name = keyword, .input = IdInput::list, .value = choices, .usual = usual, .title = title.number};
}

static IdOpParm many(const char* keyword, Message<> title, const char* choices)
{
    return {.name = keyword, .input = IdInput::multiList, .value = choices, .title = title.number};
}

static constexpr const char *yesNo = "(YES,NO)", *allDomains = "SELECT DOMAIN_NAME FROM DOMAINS",
                            *allPools = "SELECT STGPOOL_NAME FROM STGPOOLS", *allNodes = "SELECT NODE_NAME FROM NODES";

// ---- Clients -------------------------------------------------------------------------------------------------------

static Class nodeClass()
{
    using enum IdOpKind;
    return {{.name = "NODE",
             .isComplex = true,
             .title = ID_NODES.number,
             .table = "NODES",
             .keys = "NODE_NAME",
             .descriptions = "PLATFORM_NAME,DOMAIN_NAME,LOCKED,LASTACC_TIME",
             .link = "URL"},
            {{"REGISTER", ID_OP_NEW_NODE, constructor, policyRight,
              command("REGISTER NODE",
                      {newWord(HD_NODE_NAME, 64), password(HT_PASSWORD), choice("DOMAIN", HD_DOMAIN_NAME, allDomains),
                       text("CONTACT", HD_CONTACT, 255), choice("COMPRESSION", HD_COMPRESSION_STATE, "(CLIENT,YES,NO)"),
                       choice("ARCHDELETE", HD_ARCHDEL_STATE, yesNo), choice("BACKDELETE", HD_BACKDEL_STATE, yesNo),
                       text("PASSEXP", HD_PASSEXP, 4)})},
             {"UPDATE", ID_OP_CHANGE, forObject, policyRight,
              command("UPDATE NODE $OBJECTNAME",
                      {choice("DOMAIN", HD_DOMAIN_NAME, allDomains,
                              "SELECT DOMAIN_NAME FROM NODES WHERE NODE_NAME='$OBJECTNAME'"),
                       text("CONTACT", HD_CONTACT, 255, "SELECT CONTACT FROM NODES WHERE NODE_NAME='$OBJECTNAME'"),
                       choice("COMPRESSION", HD_COMPRESSION_STATE, "(CLIENT,YES,NO)"),
                       choice("ARCHDELETE", HD_ARCHDEL_STATE, yesNo), choice("BACKDELETE", HD_BACKDEL_STATE, yesNo),
                       text("PASSEXP", HD_PASSEXP, 4)})},
             {"PASSWORD", ID_OP_PASSWORD, forObject, policyRight,
              command("UPDATE NODE $OBJECTNAME", {password(HT_NEW_PW)})},
             {"LOCK", ID_OP_LOCK, forObject, policyRight, command("LOCK NODE $OBJECTNAME")},
             {"UNLOCK", ID_OP_UNLOCK, forObject, policyRight, command("UNLOCK NODE $OBJECTNAME")},
             {"RENAME", ID_OP_RENAME, forObject, policyRight,
              command("RENAME NODE $OBJECTNAME", {newWord(HD_NODE_NAME, 64)})},
             {"REMOVE", ID_OP_REMOVE, forObject, policyRight, command("REMOVE NODE $OBJECTNAME")}},
            {"FILESPACE", "OCCUPANCY"}};
}

static Class filespaceClass()
{
    using enum IdOpKind;
    return {{.name = "FILESPACE",
             .title = ID_FILESPACES.number,
             .table = "FILESPACES",
             .keys = "FILESPACE_NAME",
             .parentClasses = "NODE",
             .parentColumns = "NODE_NAME",
             .descriptions = "FILESPACE_TYPE,CAPACITY,PCT_UTIL,BACKUP_END"},
            {{"DELETE", ID_OP_DELETE, forObject, policyRight, command("DELETE FILESPACE $PARENT1 $OBJECTNAME")}}};
}

static Class occupancyClass()
{
    return {{.name = "OCCUPANCY",
             .title = ID_OCCUPANCY.number,
             .table = "OCCUPANCY",
             .keys = "FILESPACE_NAME,STGPOOL_NAME",
             .parentClasses = "NODE",
             .parentColumns = "NODE_NAME",
             .descriptions = "TYPE,NUM_FILES,PHYSICAL_MB,LOGICAL_MB"}};
}

static Class adminClass()
{
    using enum IdOpKind;
    static constexpr const char* classes = "(SYSTEM,POLICY,STORAGE,OPERATOR,ANALYST,NODE)";
    static constexpr auto scope = [](const char* verb) -> Parms {
        return {word(verb),
                word("AUTHORITY"),
                given("$OBJECTNAME"),
                many("CLASSES", ID_AUTHORITY_CLASSES, classes),
                many("DOMAINS", ID_DOMAINS, allDomains),
                many("STGPOOLS", ID_POOLS, allPools),
                many("NODE", ID_NODES, allNodes)};
    };
    return {{.name = "ADMIN",
             .title = ID_ADMINS.number,
             .table = "ADMINS",
             .keys = "ADMIN_NAME",
             .descriptions = "CONTACT,LOCKED,SYSTEM_PRIV,LASTACC_TIME"},
            {{"REGISTER", ID_OP_NEW_ADMIN, constructor, idSystem,
              command("REGISTER ADMIN", {newWord(HD_ADMIN_NAME, 64), password(HT_PASSWORD),
                                         text("CONTACT", HD_CONTACT, 255), text("PASSEXP", HD_PASSEXP, 4)})},
             {"UPDATE", ID_OP_CHANGE, forUnmanaged, idSystem | idSelf,
              command("UPDATE ADMIN $OBJECTNAME",
                      {text("CONTACT", HD_CONTACT, 255, "SELECT CONTACT FROM ADMINS WHERE ADMIN_NAME='$OBJECTNAME'")})},
             {"PASSWORD", ID_OP_PASSWORD, forUnmanaged, idSystem | idSelf,
              command("UPDATE ADMIN $OBJECTNAME", {password(HT_NEW_PW)})},
             {"GRANT", ID_OP_GRANT, forUnmanaged, idSystem, scope("GRANT")},
             {"REVOKE", ID_OP_REVOKE, forUnmanaged, idSystem, scope("REVOKE")},
             {"LOCK", ID_OP_LOCK, forUnmanaged, idSystem, command("LOCK ADMIN $OBJECTNAME")},
             {"UNLOCK", ID_OP_UNLOCK, forUnmanaged, idSystem, command("UNLOCK ADMIN $OBJECTNAME")},
             {"RENAME", ID_OP_RENAME, forUnmanaged, idSystem,
              command("RENAME ADMIN $OBJECTNAME", {newWord(HD_ADMIN_NAME, 64)})},
             {"REMOVE", ID_OP_REMOVE, forUnmanaged, idSystem, command("REMOVE ADMIN $OBJECTNAME")}}};
}

// ---- Policy --------------------------------------------------------------------------------------------------------

static Class domainClass()
{
    using enum IdOpKind;
    return {
        {.name = "DOMAIN",
         .isComplex = true,
         .title = ID_DOMAINS.number,
         .table = "DOMAINS",
         .keys = "DOMAIN_NAME",
         .descriptions = "SET_LAST_ACTIVATED,DEFMGMTCLASS,NUM_NODES,DESCRIPTION"},
        {{"DEFINE", ID_OP_NEW_DOMAIN, constructor, idSystem,
          command("DEFINE DOMAIN",
                  {newWord(HD_DOMAIN_NAME, 30), text("DESCRIPTION", HD_DESCR, 255),
                   text("BACKRETENTION", HD_BACKRETENTION, 4), text("ARCHRETENTION", HD_ARCHRETENTION, 5)})},
         {"UPDATE", ID_OP_CHANGE, forUnmanaged, policyRight,
          command(
              "UPDATE DOMAIN $OBJECTNAME",
              {text("DESCRIPTION", HD_DESCR, 255, "SELECT DESCRIPTION FROM DOMAINS WHERE DOMAIN_NAME='$OBJECTNAME'"),
               text("BACKRETENTION", HD_BACKRETENTION, 4,
                    "SELECT BACKRETENTION FROM DOMAINS WHERE DOMAIN_NAME='$OBJECTNAME'"),
               text("ARCHRETENTION", HD_ARCHRETENTION, 5,
                    "SELECT ARCHRETENTION FROM DOMAINS WHERE DOMAIN_NAME='$OBJECTNAME'")})},
         {"COPY", ID_OP_COPY, forObject, idSystem, command("COPY DOMAIN $OBJECTNAME", {newWord(HD_DOMAIN_NAME, 30)})},
         {"DELETE", ID_OP_DELETE, forUnmanaged, idSystem, command("DELETE DOMAIN $OBJECTNAME")}},
        {"POLICYSET", "SCHEDULE"}};
}

static Class policySetClass()
{
    using enum IdOpKind;
    return {{.name = "POLICYSET",
             .isComplex = true,
             .title = ID_POLICY_SETS.number,
             .table = "POLICYSETS",
             .keys = "SET_NAME",
             .parentClasses = "DOMAIN",
             .parentColumns = "DOMAIN_NAME",
             .descriptions = "DEFMGMTCLASS,DESCRIPTION"},
            {{"DEFINE", ID_OP_NEW_SET, constructor, policyRight,
              command("DEFINE POLICYSET", {oneOf(HD_DOMAIN_NAME, allDomains), newWord(HD_SET_NAME, 30),
                                           text("DESCRIPTION", HD_DESCR, 255)})},
             {"VALIDATE", ID_OP_VALIDATE, forObject, policyRight, command("VALIDATE POLICYSET $PARENT1 $OBJECTNAME")},
             {"ACTIVATE", ID_OP_ACTIVATE, forObject, policyRight, command("ACTIVATE POLICYSET $PARENT1 $OBJECTNAME")},
             {"DEFAULT", ID_OP_DEFAULT, forUnmanaged, policyRight,
              command("ASSIGN DEFMGMTCLASS $PARENT1 $OBJECTNAME",
                      {oneOf(HD_MGMTCLASS_NAME, "SELECT CLASS_NAME FROM MGMTCLASSES WHERE DOMAIN_NAME='$PARENT1' AND "
                                                "SET_NAME='$OBJECTNAME'")})},
             {"COPY", ID_OP_COPY, forUnmanaged, policyRight,
              command("COPY POLICYSET $PARENT1 $OBJECTNAME", {newWord(HD_SET_NAME, 30)})},
             {"DELETE", ID_OP_DELETE, forUnmanaged, policyRight, command("DELETE POLICYSET $PARENT1 $OBJECTNAME")}},
            {"MGMTCLASS"}};
}

static Class managementClass()
{
    using enum IdOpKind;
    return {
        {.name = "MGMTCLASS",
         .isComplex = true,
         .title = ID_MGMT_CLASSES.number,
         .table = "MGMTCLASSES",
         .keys = "CLASS_NAME",
         .parentClasses = "DOMAIN,POLICYSET",
         .parentColumns = "DOMAIN_NAME,SET_NAME",
         .descriptions = "DEFAULTMC,DESCRIPTION"},
        {{"DEFINE", ID_OP_NEW_CLASS, constructor, policyRight,
          command("DEFINE MGMTCLASS", {newWord(HD_DOMAIN_NAME, 30, "$PARENT1"), newWord(HD_SET_NAME, 30, "$PARENT2"),
                                       newWord(HD_MGMTCLASS_NAME, 30), text("DESCRIPTION", HD_DESCR, 255)})},
         {"DELETE", ID_OP_DELETE, forUnmanaged, policyRight,
          command("DELETE MGMTCLASS $PARENT1 $PARENT2 $OBJECTNAME")}},
        {"BACKUPGROUP", "ARCHIVEGROUP"}};
}

static Class copyGroupClass(bool isBackup)
{
    using enum IdOpKind;
    static constexpr auto group = [](const char* verb, const char* type, Parms more) {
        Parms all{word(verb),        word("COPYGROUP"), given("$PARENT1"),
                  given("$PARENT2"), given("$PARENT3"), fixed("TYPE", type)};
        all.insert(all.end(), more.begin(), more.end());
        return all;
    };
    const char* const type = isBackup ? "BACKUP" : "ARCHIVE";
    const Parms details = isBackup
                              ? Parms{choice("DESTINATION", HD_DESTINATION, allPools),
                                      text("VEREXISTS", HD_VEREXISTS, 7), text("VERDELETED", HD_VERDELETED, 7),
                                      text("RETEXTRA", HD_RETEXTRA, 7), text("RETONLY", HD_RETONLY, 7)}
                              : Parms{choice("DESTINATION", HD_DESTINATION, allPools), text("RETVER", HD_RETVER, 7)};
    return {{.name = isBackup ? "BACKUPGROUP" : "ARCHIVEGROUP",
             .title = (isBackup ? ID_BACKUP_GROUPS : ID_ARCHIVE_GROUPS).number,
             .table = isBackup ? "BU_COPYGROUPS" : "AR_COPYGROUPS",
             .keys = "COPYGROUP_NAME",
             .parentClasses = "DOMAIN,POLICYSET,MGMTCLASS",
             .parentColumns = "DOMAIN_NAME,SET_NAME,CLASS_NAME",
             .descriptions = isBackup ? "DESTINATION,VEREXISTS,VERDELETED,RETEXTRA,RETONLY" : "DESTINATION,RETVER"},
            {{"DEFINE", ID_OP_NEW_GROUP, constructor, policyRight, group("DEFINE", type, details)},
             {"UPDATE", ID_OP_CHANGE, forUnmanaged, policyRight, group("UPDATE", type, details)},
             {"DELETE", ID_OP_DELETE, forUnmanaged, policyRight, group("DELETE", type, {})}}};
}

static Class scheduleClass()
{
    using enum IdOpKind;
    static const Parms when{text("STARTDATE", ID_START_DATE, 10), text("STARTTIME", ID_START_TIME, 8),
                            text("PERIOD", HD_PERIOD, 3),
                            choice("PERUNITS", ID_PERIOD_UNITS, "(HOURS,DAYS,WEEKS,MONTHS,ONETIME)")};
    static constexpr auto schedule = [](Parms all) {
        all.insert(all.end(), when.begin(), when.end());
        return all;
    };
    return {{.name = "SCHEDULE",
             .title = ID_SCHEDULES.number,
             .table = "CLIENT_SCHEDULES",
             .keys = "SCHEDULE_NAME",
             .parentClasses = "DOMAIN",
             .parentColumns = "DOMAIN_NAME",
             .descriptions = "ACTION,STARTDATE,STARTTIME,PERIOD,PERUNITS,DESCRIPTION"},
            {{"DEFINE", ID_OP_NEW_SCHEDULE, constructor, policyRight,
              schedule(command(
                  "DEFINE SCHEDULE",
                  {oneOf(HD_DOMAIN_NAME, allDomains), newWord(HD_SCHEDULE_NAME, 30), text("DESCRIPTION", HD_DESCR, 255),
                   choice("ACTION", HD_ACTION, "(INCREMENTAL,SELECTIVE,ARCHIVE,RESTORE,RETRIEVE,COMMAND,MACRO)"),
                   text("OBJECTS", HD_OBJECTS, 512), text("OPTIONS", HD_OPTIONS, 512)}))},
             {"UPDATE", ID_OP_CHANGE, forUnmanaged, policyRight,
              schedule(command("UPDATE SCHEDULE $PARENT1 $OBJECTNAME", {text("DESCRIPTION", HD_DESCR, 255)}))},
             {"ASSOCIATE", ID_OP_ASSOCIATE, forObject, policyRight,
              command("DEFINE ASSOCIATION $PARENT1 $OBJECTNAME",
                      {oneOf(HD_NODE_NAME, "SELECT NODE_NAME FROM NODES WHERE DOMAIN_NAME='$PARENT1'")})},
             {"DELETE", ID_OP_DELETE, forUnmanaged, policyRight, command("DELETE SCHEDULE $PARENT1 $OBJECTNAME")}}};
}

// ---- Storage -------------------------------------------------------------------------------------------------------

static Class poolClass()
{
    using enum IdOpKind;
    static constexpr const char* access = "(READWRITE,READONLY,UNAVAILABLE)";
    return {
        {.name = "STGPOOL",
         .title = ID_POOLS.number,
         .table = "STGPOOLS",
         .keys = "STGPOOL_NAME",
         .descriptions = "POOLTYPE,DEVCLASS,EST_CAPACITY_MB,PCT_UTILIZED,PCT_MIGR,ACCESS,NEXTSTGPOOL"},
        {{"DEFINE", ID_OP_NEW_POOL, constructor, idSystem,
          command("DEFINE STGPOOL",
                  {newWord(HD_STGPOOL_NAME, 30), oneOf(HD_DEVICE_CLASS, "SELECT DEVCLASS_NAME FROM DEVCLASSES"),
                   choice("POOLTYPE", HD_STGPOOL_TYPE, "(PRIMARY,COPY,ACTIVEDATA)"), text("DESCRIPTION", HD_DESCR, 255),
                   choice("NEXTSTGPOOL", HD_NEXT_STGPOOL, allPools), text("MAXSCRATCH", HD_MAXSCRVOLS, 9)})},
         {"UPDATE", ID_OP_CHANGE, forObject, storageRight,
          command(
              "UPDATE STGPOOL $OBJECTNAME",
              {text("DESCRIPTION", HD_DESCR, 255, "SELECT DESCRIPTION FROM STGPOOLS WHERE STGPOOL_NAME='$OBJECTNAME'"),
               choice("ACCESS", HD_ACCESS_STATE, access), choice("NEXTSTGPOOL", HD_NEXT_STGPOOL, allPools),
               text("HIGHMIG", HD_HIGHMIG_ABBREV, 3, "SELECT HIGHMIG FROM STGPOOLS WHERE STGPOOL_NAME='$OBJECTNAME'"),
               text("LOWMIG", HD_LOWMIG_ABBREV, 3, "SELECT LOWMIG FROM STGPOOLS WHERE STGPOOL_NAME='$OBJECTNAME'")})},
         {"BACKUP", ID_OP_BACKUP, forObject, storageRight,
          command("BACKUP STGPOOL $OBJECTNAME",
                  {oneOf(ID_COPY_POOL, "SELECT STGPOOL_NAME FROM STGPOOLS WHERE POOLTYPE='COPY'")})},
         {"MIGRATE", ID_OP_MIGRATE, forObject, storageRight,
          command("MIGRATE STGPOOL $OBJECTNAME", {text("LOWMIG", HD_LOWMIG_ABBREV, 3)})},
         {"RECLAIM", ID_OP_RECLAIM, forObject, storageRight,
          command("RECLAIM STGPOOL $OBJECTNAME", {text("THRESHOLD", HD_RECLAIM, 3)})},
         {"DELETE", ID_OP_DELETE, forObject, idSystem, command("DELETE STGPOOL $OBJECTNAME")}}};
}

static Class volumeClass()
{
    using enum IdOpKind;
    return {{.name = "VOLUME",
             .title = ID_VOLUMES.number,
             .table = "VOLUMES",
             .keys = "VOLUME_NAME",
             .descriptions = "STGPOOL_NAME,DEVCLASS_NAME,EST_CAPACITY_MB,PCT_UTILIZED,STATUS,ACCESS"},
            {{"DEFINE", ID_OP_NEW_VOLUME, constructor, storageRight,
              command("DEFINE VOLUME", {oneOf(HD_STGPOOL_NAME, allPools), newWord(HD_VOL_NAME, 255),
                                        text("FORMATSIZE", HD_CAPACITY, 10)})},
             {"UPDATE", ID_OP_CHANGE, forObject, storageRight,
              command("UPDATE VOLUME $OBJECTNAME",
                      {choice("ACCESS", HD_ACCESS_STATE, "(READWRITE,READONLY,UNAVAILABLE,OFFSITE,DESTROYED)"),
                       text("LOCATION", HD_VOL_LOCATION, 255,
                            "SELECT LOCATION FROM VOLUMES WHERE VOLUME_NAME='$OBJECTNAME'")})},
             {"MOVE", ID_OP_MOVE, forObject, storageRight,
              command("MOVE DATA $OBJECTNAME", {choice("STGPOOL", HD_STGPOOL_NAME, allPools)})},
             {"AUDIT", ID_OP_AUDIT, forObject, storageRight,
              command("AUDIT VOLUME $OBJECTNAME", {choice("FIX", ID_REPAIR, "(NO,YES)", "NO")})},
             {"DELETE", ID_OP_DELETE, forObject, storageRight,
              command("DELETE VOLUME $OBJECTNAME", {choice("DISCARDDATA", ID_DISCARD_DATA, "(NO,YES)", "NO")})}}};
}

static Class deviceClass()
{
    using enum IdOpKind;
    return {{.name = "DEVCLASS",
             .title = ID_DEVICE_CLASSES.number,
             .table = "DEVCLASSES",
             .keys = "DEVCLASS_NAME",
             .descriptions = "DEVTYPE,FORMAT,CAPACITY,MOUNTLIMIT,DIRECTORY,LIBRARY_NAME"},
            {{"DEFINE", ID_OP_NEW_DEVICE_CLASS, constructor, idSystem,
              command("DEFINE DEVCLASS",
                      {newWord(HD_DEVICE_CLASS, 30), fixed("DEVTYPE", "FILE"), text("DIRECTORY", HD_DIR_NAME, 1024),
                       text("MAXCAPACITY", HD_CAPACITY, 10), text("MOUNTLIMIT", ID_MOUNT_LIMIT, 4)})},
             {"DELETE", ID_OP_DELETE, forObject, idSystem, command("DELETE DEVCLASS $OBJECTNAME")}}};
}

// ---- The server ----------------------------------------------------------------------------------------------------

static Class sessionClass()
{
    return {{.name = "SESSION",
             .title = ID_SESSIONS.number,
             .table = "SESSIONS",
             .keys = "SESSION_ID",
             .descriptions = "COMMMETHOD,STATE,WAIT_SECONDS,BYTES_SENT,BYTES_RECEIVED,CLIENT_PLATFORM,CLIENT_NAME"},
            {{"CANCEL", ID_OP_CANCEL, IdOpKind::forObject, operatorRight, command("CANCEL SESSION $OBJECTNAME")}}};
}

static Class processClass()
{
    return {{.name = "PROCESS",
             .title = ID_PROCESSES.number,
             .table = "PROCESSES",
             .keys = "PROCESS_NUM",
             .descriptions = "PROCESS,START_TIME,FILES_PROCESSED,BYTES_PROCESSED,STATUS"},
            {{"CANCEL", ID_OP_CANCEL, IdOpKind::forObject, idSystem, command("CANCEL PROCESS $OBJECTNAME")}}};
}

static Class scriptClass()
{
    using enum IdOpKind;
    return {{.name = "SCRIPT",
             .title = ID_SCRIPTS.number,
             .table = "SCRIPT_NAMES",
             .keys = "NAME",
             .textLines = "SELECT COMMAND FROM SCRIPTS WHERE NAME='$OBJECTNAME'",
             .descriptions = "DESCRIPTION,CHG_TIME,CHG_ADMIN"},
            {{"DEFINE", ID_OP_NEW_SCRIPT, constructor, idOperator | idPolicy | idStorage,
              command("DEFINE SCRIPT",
                      {newWord(ID_SCRIPTS, 30), newWord(HD_COMMAND, 1200), text("DESCRIPTION", HD_DESCR, 255)})},
             {"RUN", ID_OP_RUN, forObject, idAnybody, command("RUN $OBJECTNAME")},
             {"DELETE", ID_OP_DELETE, forUnmanaged, idOperator | idPolicy | idStorage,
              command("DELETE SCRIPT $OBJECTNAME")}}};
}

static Class databaseClass()
{
    using enum IdOpKind;
    return {{.name = "DATABASE", .title = ID_DATABASE.number, .table = "DB", .singleObject = true},
            {{"BACKUP", ID_OP_BACKUP, forClass, idSystem,
              command("BACKUP DB", {choice("TYPE", ID_BACKUP_TYPE, "(FULL,INCREMENTAL,DBSNAPSHOT)", "FULL"),
                                    choice("DEVCLASS", HD_DEVICE_CLASS,
                                           "SELECT DEVCLASS_NAME FROM DEVCLASSES WHERE DEVTYPE IS NOT NULL")})},
             {"EXPIRE", ID_OP_EXPIRE, forClass, idSystem, command("EXPIRE INVENTORY")}}};
}

static Class adminScheduleClass()
{
    using enum IdOpKind;
    const IdOpParm type = fixed("TYPE", "ADMINISTRATIVE");
    return {{.name = "ADMINSCHEDULE",
             .title = ID_ADMIN_SCHEDULES.number,
             .table = "ADMIN_SCHEDULES",
             .keys = "SCHEDULE_NAME",
             .descriptions = "COMMAND,STARTDATE,STARTTIME,PERIOD,PERUNITS,ACTIVE"},
            {{"DEFINE", ID_OP_NEW_SCHEDULE, constructor, idSystem,
              command("DEFINE SCHEDULE",
                      {newWord(HD_SCHEDULE_NAME, 30), type, text("CMD", HD_COMMAND, 512),
                       choice("ACTIVE", HD_SCHCMD_ACTIVE, yesNo, "YES"), text("STARTDATE", ID_START_DATE, 10),
                       text("STARTTIME", ID_START_TIME, 8), text("PERIOD", HD_PERIOD, 3),
                       choice("PERUNITS", ID_PERIOD_UNITS, "(HOURS,DAYS,WEEKS,MONTHS,ONETIME)")})},
             {"UPDATE", ID_OP_CHANGE, forUnmanaged, idSystem,
              command("UPDATE SCHEDULE $OBJECTNAME",
                      {type,
                       text("CMD", HD_COMMAND, 512,
                            "SELECT COMMAND FROM ADMIN_SCHEDULES WHERE SCHEDULE_NAME='$OBJECTNAME'"),
                       choice("ACTIVE", HD_SCHCMD_ACTIVE, yesNo)})},
             {"START", ID_OP_CHANGE, forManaged, idSystem, // all that a managed server may choose
              command("UPDATE SCHEDULE $OBJECTNAME", {type, choice("ACTIVE", HD_SCHCMD_ACTIVE, yesNo)})},
             {"DELETE", ID_OP_DELETE, forUnmanaged, idSystem, command("DELETE SCHEDULE $OBJECTNAME", {type})}}};
}

static Class serverClass()
{
    using enum IdOpKind;
    IdOpParm secret = password(HT_PASSWORD);
    secret.name = "SERVERPASSWORD";
    secret.format = IdFormat::keyword;
    return {{.name = "SERVERS",
             .title = ID_SERVERS.number,
             .table = "SERVERS",
             .keys = "SERVER_NAME",
             .descriptions = "HL_ADDRESS,LL_ADDRESS,LASTACC_TIME,DESCRIPTION",
             .link = "URL"},
            {{"DEFINE", ID_OP_NEW_SERVER, constructor, idSystem,
              command("DEFINE SERVER", {newWord(HD_SERVER_NAME, 64), secret, text("HLADDRESS", HD_HL_ADDRESS, 64),
                                        text("LLADDRESS", HD_LL_ADDRESS, 32), text("DESCRIPTION", HD_DESCR, 200)})},
             {"DELETE", ID_OP_DELETE, forUnmanaged, idSystem, command("DELETE SERVER $OBJECTNAME")}}};
}

static std::vector<Class> allClasses()
{
    return {nodeClass(),
            filespaceClass(),
            occupancyClass(),
            adminClass(),
            domainClass(),
            policySetClass(),
            managementClass(),
            copyGroupClass(true),
            copyGroupClass(false),
            scheduleClass(),
            poolClass(),
            volumeClass(),
            deviceClass(),
            sessionClass(),
            processClass(),
            scriptClass(),
            databaseClass(),
            adminScheduleClass(),
            serverClass(),
            {{.name = "LIBRARY",
              .title = ID_LIBRARIES.number,
              .table = "LIBRARIES",
              .keys = "LIBRARY_NAME",
              .descriptions = "LIBRARY_TYPE,SHARED"}},
            {{.name = "DRIVE",
              .title = ID_DRIVES.number,
              .table = "DRIVES",
              .keys = "LIBRARY_NAME,DRIVE_NAME",
              .descriptions = "DEVICE_TYPE,ONLINE,DRIVE_STATE,VOLUME_NAME"}},
            {{.name = "OPTIONSET",
              .title = ID_OPTION_SETS.number,
              .table = "CLOPTSETS",
              .keys = "OPTIONSET_NAME",
              .descriptions = "DESCRIPTION"}},
            {{.name = "STATUS", .title = ID_STATUS.number, .table = "STATUS", .singleObject = true}},
            {{.name = "RECOVERYLOG", .title = ID_RECOVERY_LOG.number, .table = "LOG", .singleObject = true}},
            {{.name = "ACTIVITYLOG", .title = ID_ACTIVITY_LOG.number, .openAction = "QUERY ACTLOG"}},
            {{.name = "EVENT", .title = ID_EVENTS.number, .openAction = "QUERY EVENT * *"}}};
}

static std::vector<Group> allGroups()
{
    using enum IdMember;
    return {
        {idMainGroup, ID_MAIN_GROUP, {{"CLIENTS", group}, {"POLICY", group}, {"STORAGE", group}, {"SERVER", group}}},
        {"CLIENTS",
         ID_CLIENTS,
         {{"NODE", ofClass},
          {"FILESPACE", ofClass},
          {"SCHEDULE", ofClass},
          {"EVENT", ofClass},
          {"OPTIONSET", ofClass}}},
        {"POLICY", ID_POLICY, {{"DOMAIN", ofClass}, {"POLICYSET", ofClass}, {"MGMTCLASS", ofClass}}},
        {"STORAGE",
         ID_STORAGE,
         {{"STGPOOL", ofClass}, {"VOLUME", ofClass}, {"DEVCLASS", ofClass}, {"LIBRARY", ofClass}, {"DRIVE", ofClass}}},
        {"SERVER",
         ID_SERVER,
         {{"STATUS", ofClass},
          {"SESSION", ofClass},
          {"PROCESS", ofClass},
          {"ACTIVITYLOG", ofClass},
          {"DATABASE", ofClass},
          {"RECOVERYLOG", ofClass},
          {"ADMIN", ofClass},
          {"SCRIPT", ofClass},
          {"ADMINSCHEDULE", ofClass},
          {"SERVERS", ofClass}}}};
}

// ---- Storing them --------------------------------------------------------------------------------------------------

static int defineOperation(tmTxnDesc* txn, const std::string& ofClass, std::uint32_t sequence,
                           const Operation& operation)
{
    const IdClassOp row{ofClass, sequence, operation.name, operation.kind, operation.title.number, operation.rights,
                        {},      {}};
    if (const int rc = idClassOps.insert(txn, row)) return rc;
    std::uint32_t place = 0;
    for (IdOpParm parm : operation.parms) {
        parm.ofClass = ofClass;
        parm.operation = operation.name;
        parm.sequence = place++;
        if (const int rc = idOpParms.insert(txn, parm)) return rc;
    }
    return tbOk;
}

static int defineClass(tmTxnDesc* txn, const Class& one)
{
    if (const int rc = idClasses.insert(txn, one.row)) return rc;
    std::uint32_t sequence = 0;
    for (const char* const content : one.contents)
        if (const int rc = idClassContents.insert(txn, {one.row.name, ++sequence, content})) return rc;
    sequence = 0;
    for (const Operation& operation : one.operations)
        if (const int rc = defineOperation(txn, one.row.name, sequence++, operation)) return rc;
    return tbOk;
}

static int defineGroup(tmTxnDesc* txn, const Group& group)
{
    if (const int rc = idGroups.insert(txn, {group.name, group.title.number, {}, {}})) return rc;
    std::uint32_t sequence = 0;
    for (const auto& [name, type] : group.members)
        if (const int rc = idGroupMembers.insert(txn, {group.name, sequence++, name, type})) return rc;
    return tbOk;
}

int idDefineAll(tmTxnDesc* txn)
{
    for (const Class& one : allClasses())
        if (const int rc = defineClass(txn, one)) return rc;
    for (const Group& group : allGroups())
        if (const int rc = defineGroup(txn, group)) return rc;
    return tbOk;
}

int idInit()
{
    if (!options.webInterface) return 0;
    tmTxn txn(HERE);
    IdGroup main;
    int rc = txn ? idGetGroup(txn, idMainGroup, main) : int{tbNoMemory};
    if (rc == tbNotFound) rc = idDefineAll(txn);
    if (rc == tbOk) rc = txn.end();
    if (rc) outMsgf(HT_RUN_IDL); // browsers can still give commands
    smServeBrowsers();
    return 0;
}

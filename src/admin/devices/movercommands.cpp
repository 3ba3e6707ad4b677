// Commands on data movers.
#include "accounts/settings.h"
#include "admin/admquery.h"
#include "admin/devices/devicecommands.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "command/change.h"
#include "command/names.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/output.h"
#include "messages/session.h"
#include "nas/nacatalogue.h"
#include "nas/ndmp/ndmp.h"
#include "output/outmsg.h"
#include "output/stream.h"

static AdmRc reply(const AdmCmdDesc& cmd, NaRc rc, const std::string& name)
{
    struct Row {
        NaRc answer;
        Message<Text> message;
        AdmRc rc;
    };
    static constexpr Row rows[] = {{naMoverExists, ADM_DM_ALREADY_DEFINED, RC_EXISTS},
                                   {naNoMover, ADM_DM_NOT_DEFINED, RC_NOTFOUND},
                                   {naMoverInUse, ADM_MOVER_IN_USE, RC_INUSE},
                                   {naPathExists, ADM_DM_PATH_EXISTS, RC_INUSE}};
    for (const Row& row : rows) {
        if (row.answer != rc) continue;
        outTextf(cmd.out, row.message, name);
        return row.rc;
    }
    if (rc == naNoNode) return admRefuse(cmd, RC_NOTFOUND, ADM_NODE_NOT_DEFINED, name);
    if (rc == naNoNasNode) return admRefuse(cmd, RC_INVALIDUSE, ADM_NODE_BAD_TYPE, name);
    return naReply(cmd, rc);
}

// ---- DEFINE, UPDATE and DELETE -------------------------------------------------------------------------------------

static std::vector<AdmKeyword> commonKeywords(DataMover& mover, AdmSecret& password)
{
    static constexpr AdmRefusal isTooLong{ADM_ARG_LEN_INV};
    return {{"HLADDRESS", aText(mover.highAddress, 1024), isTooLong},
            {"LLADDRESS", aNumber(mover.port, 0, 65535)},
            {"USERID", aText(mover.user, 64), isTooLong},
            {"PASSWORD", aText(password.text, SIZE_MAX)},
            {"ONLINE", aYesNo(mover.isOnline)}};
}

static AdmRc checkPassword(const AdmCmdDesc& cmd, const AdmSecret& password) // without showing it in a message
{
    static constexpr std::size_t longest = 64;
    return password.text.size() <= longest ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_ARG_LEN_INV, "PASSWORD");
}

static bool isFormatOf(FilerVendor vendor, MoverFormat format)
{
    switch (vendor) {
    case FilerVendor::netapp:
        return format == MoverFormat::netappDump;
    case FilerVendor::quenby:
        return format == MoverFormat::quenbyDump;
    case FilerVendor::celerra:
        return format == MoverFormat::celerraDump;
    default:
        return format == MoverFormat::ndmpDump;
    }
}

// Whether the data mover can be reached. `fits`: its file server supports the data format.
static bool testConnection(const AdmCmdDesc& cmd, const DataMover& mover, bool& fits)
{
    NdmpSession session;
    FilerInfo info;
    const NdmpRc rc = session.open(mover);
    ndmpTellOpen(cmd.out, mover, rc);
    fits = !rc && session.getNasInfo(info) == ndmpOk && isFormatOf(info.vendor, mover.format);
    return !rc;
}

static AdmRc defineMover(AdmCmdDesc& cmd)
{
    DataMover mover;
    AdmSecret password;
    bool isTyped = false;
    std::vector<AdmKeyword> keywords = commonKeywords(mover, password);
    keywords.push_back({"TYPE", aWord<bool>(isTyped, {{"NAS", 3, true}})});
    keywords.push_back({"DATAFORMAT", aWord<MoverFormat>(mover.format, {{"NETAPPDUMP", 7, MoverFormat::netappDump},
                                                                        {"CELERRADUMP", 8, MoverFormat::celerraDump},
                                                                        {"NDMPDUMP", 5, MoverFormat::ndmpDump}})});
    if (const AdmRc rc = admOperands(cmd, 1, {aName(mover.name)}, keywords)) return rc;
    if (const AdmRc rc = admNeed(cmd, {{isTyped, "TYPE"},
                                       {!mover.highAddress.empty(), "HLADDRESS"},
                                       {!mover.user.empty(), "USERID"},
                                       {!password.text.empty(), "PASSWORD"},
                                       {mover.format != MoverFormat::native, "DATAFORMAT"}}))
        return rc;
    if (const AdmRc rc = checkPassword(cmd, password)) return rc;
    if (const NaRc rc = naPutPassword(mover, password.text)) return reply(cmd, rc, mover.name);
    bool fits = false;
    const bool answers = testConnection(cmd, mover, fits);
    if (answers && !fits) return admRefuse(cmd, RC_INVALIDUSE, ADM_NAS_INVALID_DATAFMT, mover.name, mover.highAddress);
    return admChange(cmd, [&](AdmChange& change) {
        if (const NaRc rc = naDefineDataMover(change, cmd.administrator, mover)) return reply(cmd, rc, mover.name);
        change.tell(answers ? ADM_MOVER_DEFINED : ADM_MOVER_DEFINED_NO_CONNECT, mover.name);
        return RC_OK;
    });
}

static AdmRc refuseUsed(const AdmCmdDesc& cmd, const std::string& name)
{
    std::vector<PathPointer> paths;
    if (const NaRc rc = naListPathsFrom({name, PathSource::dataMover}, paths)) return naReply(cmd, rc);
    const bool isUsed = std::any_of(paths.begin(), paths.end(), [](const auto& path) { return naIsPathInUse(*path); });
    return isUsed ? reply(cmd, naMoverInUse, name) : RC_OK;
}

// The operands are read several times: to check them, to try the connection, and to change the locked data mover.
static AdmRc updateMover(AdmCmdDesc& cmd)
{
    DataMover mover;
    AdmSecret password;
    const auto readOperands = [&] { return admOperands(cmd, 1, {aName(mover.name)}, commonKeywords(mover, password)); };
    if (const AdmRc rc = readOperands()) return rc;
    if (const AdmRc rc = checkPassword(cmd, password)) return rc;
    if (!cmd.tokens.back().isKeyword) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    const auto readAll = [&] {
        if (const AdmRc rc = readOperands()) return rc;
        return password.text.empty() ? RC_OK : reply(cmd, naPutPassword(mover, password.text), mover.name);
    };
    // The connection is tried before the data mover is locked.
    bool answers = false, fits = false;
    if (MoverPointer before; naObtainDmAttr(mover.name, before) == naOk) {
        mover = *before;
        if (const AdmRc rc = readAll()) return rc;
        answers = testConnection(cmd, mover, fits);
    }
    return admChange(cmd, [&](AdmChange& change) {
        if (const NaRc rc = naLockMover(change, mover.name, mover)) return reply(cmd, rc, mover.name);
        if (const AdmRc rc = refuseUsed(cmd, mover.name)) return rc;
        if (const AdmRc rc = readAll()) return rc;
        if (const NaRc rc = naReplace(change, cmd.administrator, mover)) return reply(cmd, rc, mover.name);
        change.tell(answers ? ADM_MOVER_UPDATED : ADM_MOVER_UPDATED_NO_CONNECT, mover.name);
        return RC_OK;
    });
}

static AdmRc deleteMover(AdmCmdDesc& cmd)
{
    DataMover mover;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(mover.name)})) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        NaRc rc = naLockMover(change, mover.name, mover);
        if (!rc) rc = naDeleteDataMover(change, mover);
        if (rc) return reply(cmd, rc, mover.name);
        change.tell(ADM_MOVER_DELETED, mover.name);
        return RC_OK;
    });
}

// ---- QUERY and SHOW ------------------------------------------------------------------------------------------------

using Mover = const DataMover&;

const DataFormatRow* admDataFormat(MoverFormat format)
{
    static constexpr DataFormatRow formats[] = {{MoverFormat::native, "NATIVE", RESP_STGPOOL_DF_NATIVE},
                                                {MoverFormat::netappDump, "NETAPPDUMP", RESP_STGPOOL_DF_NETAPP},
                                                {MoverFormat::nonblock, "NONBLOCK", RESP_STGPOOL_DF_NATIVE_NBH},
                                                {MoverFormat::quenbyDump, "QUENBYDUMP", RESP_STGPOOL_DF_QUENBY},
                                                {MoverFormat::celerraDump, "CELERRADUMP", RESP_STGPOOL_DF_CELERRA_DUMP},
                                                {MoverFormat::ndmpDump, "NDMPDUMP", RESP_STGPOOL_DF_GENERIC_DUMP}};
    for (const DataFormatRow& row : formats)
        if (row.format == format) return &row;
    return nullptr;
}

static constexpr AdmColumn<DataMover> columns[] = {
    {{HD_MOVER_NAME, 31, alignLeft, 1258}, inAll, [](Mover m) -> Cell { return m.name; }},
    {{HD_MOVER_TYPE, 15, alignLeft, 1259}, inAll, [](Mover) -> Cell { return RESP_DMTYPE_NAS; }},
    {{HD_NAS_IP_ADDRESS, 31, alignLeft, 98}, inLong, [](Mover m) -> Cell { return m.highAddress; }},
    {{HD_NAS_PORT, 11, alignLeft, 99}, inLong, [](Mover m) -> Cell { return std::to_string(m.port); }},
    {{HD_USER_NAME, 31, alignLeft, 739}, inLong, [](Mover m) -> Cell { return m.user; }},
    {{HD_STGPOOL_DATA_FORMAT, 10, alignLeft, 467},
     inLong,
     [](Mover m) {
         const DataFormatRow* const format = admDataFormat(m.format);
         return format ? Cell(format->word) : Cell();
     }},
    {{HD_ONLINE, 4, alignLeft, 1253}, inAll, [](Mover m) { return admYesNo(m.isOnline); }},
    {{HD_LAST_UPDATOR, 31, alignLeft, 422}, inLong, [](Mover m) -> Cell { return m.changedBy; }},
    {{HD_LAST_UPDDATE, 31, alignCentre, 423}, inLong, [](Mover m) -> Cell { return m.changed; }},
};

static AdmRc queryMover(AdmCmdDesc& cmd)
{
    std::string pattern = "*";
    bool isTyped = false;
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(pattern)},
                                     {{"TYPE", aWord<bool>(isTyped, {{"NAS", 3, true}})}, {"FORMAT", aFormat(format)}}))
        return rc;
    AdmTable<DataMover> table(cmd, columns, format);
    admForEach(moverDirectory, admNames(pattern), [&](Mover mover) { return table.put(mover); });
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static AdmRc showMovers(AdmCmdDesc& cmd)
{
    std::string name = "*";
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(name)})) return rc;
    bool isEmpty = true;
    admForEach(moverDirectory, admNames(name), [&](Mover mover) {
        isEmpty = false;
        outPrintf(cmd.out,
                  "~Data Mover(%s): Type=%u, handle=%08X, HLAddress=%s, LLAddress=%u, user=%s, dataFormat=%u, "
                  "online=%s~~",
                  mover.name.c_str(), mover.type, mover.id, mover.highAddress.c_str(), mover.port, mover.user.c_str(),
                  static_cast<unsigned>(mover.format), mover.isOnline ? "YES" : "NO");
        return true;
    });
    if (isEmpty) outPrintf(cmd.out, "~No data mover have been defined.~~");
    return RC_OK;
}

static const AdmCommands commands{{"DEFINE DATAMOVER", defineMover},
                                  {"UPDATE DATAMOVER", updateMover},
                                  {"DELETE DATAMOVER", deleteMover},
                                  {"QUERY DATAMOVER", queryMover},
                                  {"SHOW DATAMOVER", showMovers}};

// ---- DATAMOVERS ----------------------------------------------------------------------------------------------------

int sqlDeclareDataMovers(SqlDb& db)
{
    static const SqlRecords<DataMover> movers{"DATAMOVERS",
                                              moverDirectory,
                                              {{"MOVER_NAME", &DataMover::name},
                                               {"TYPE", [](Mover) { return "NAS"; }},
                                               {"HL_ADDRESS", &DataMover::highAddress},
                                               {"LL_ADDRESS", [](Mover m) { return std::to_string(m.port); }},
                                               {"USER_NAME", &DataMover::user},
                                               {"DATA_FORMAT",
                                                [](Mover m) {
                                                    const DataFormatRow* const format = admDataFormat(m.format);
                                                    return format ? format->name : "UNKNOWN";
                                                }},
                                               {"ONLINE", [](Mover m) { return m.isOnline ? "YES" : "NO"; }},
                                               {"LAST_UPDATE_BY", &DataMover::changedBy},
                                               {"LAST_UPDATE", &DataMover::changed}}};
    return movers.declare(db);
}

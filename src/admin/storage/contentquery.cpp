// QUERY CONTENT and the table CONTENTS: the objects on a volume, including each object in an aggregate.
#include "admin/admquery.h"
#include "admin/fsnames.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "admin/storage/storagecommands.h"
#include "bitfile/bfcopy.h"
#include "bitfile/bfquery.h"
#include "command/names.h"
#include "inventory/imlongname.h"
#include "inventory/imresolve.h"
#include "kernel/convert.h"
#include "kernel/unicode.h"
#include "messages/admin.h"
#include "messages/output.h"

namespace
{
struct FileNames {
    ImObjectNames shown{};
    std::string fsHex{}, hex{};
};

struct StoredFile {
    const FileNames& names() const;

    TmTxnDesc* txn = nullptr;
    BfContent bitfile{};
    bool isCopied = false; // whether a copy pool has the bitfile; valid if FileReader looks for copies
    StoredObject object{};
    std::size_t number = 0, count = 0; // object `number` of `count` in its aggregate; 0: not in an aggregate
    std::string volume{};              // only for CONTENTS
    mutable std::optional<FileNames> itsNames{};
};

class FileReader
{
public:
    FileReader(TmTxnDesc* txn, std::uint32_t volume, bool looksForCopies, bool backwards = false)
        : txn(txn), looksForCopies(looksForCopies), backwards(backwards), bitfiles(txn, volume, backwards)
    {
    }
    AdmAnswer next(StoredFile& file, bool& isEnd);
    void skipBitfile() // unless its files differ
    {
        if (!looksAtEach) at = ids.size();
    }

private:
    BfRc nextBitfile();

    TmTxnDesc* const txn;
    const bool looksForCopies, backwards;
    BfContents bitfiles;
    BfContent bitfile{};
    bool isCopied = false;
    std::vector<std::uint64_t> ids{};
    std::size_t at = 0;
    bool isAggregate = false;
    bool looksAtEach = false; // whether only some files of the aggregate may have copies
};
} // namespace

BfRc FileReader::nextBitfile()
{
    if (const BfRc rc = bitfiles.next(bitfile)) return rc;
    if (looksForCopies)
        if (const BfRc rc = bfIsCopied(txn, bitfile.id, isCopied)) return rc == bfNotFound ? bfInternal : rc;
    const BfRc rc = bfResolveSuperBitfile(txn, bitfile.id, ids);
    isAggregate = rc == bfOk;
    looksAtEach = looksForCopies && isAggregate && !isCopied;
    at = 0;
    return rc == bfNotFound ? bfOk : rc;
}

AdmAnswer FileReader::next(StoredFile& file, bool& isEnd)
{
    for (;;) {
        if (at == ids.size()) {
            const BfRc rc = nextBitfile();
            isEnd = rc == bfNotFound;
            if (rc) return isEnd ? admOk : rc == bfNoMemory ? admNoMemory : admInternal;
        }
        const std::size_t place = backwards ? ids.size() - 1 - at : at;
        at++;
        const ImRc rc = imGetObject(txn, ids[place], file.object);
        if (rc == imNotFound) continue;
        file.txn = txn;
        file.itsNames.reset();
        file.bitfile = bitfile;
        file.isCopied = isCopied;
        if (looksAtEach && bfIsFileCopied(txn, ids[place], file.isCopied) != bfOk) return admInternal;
        file.number = isAggregate ? place + 1 : 0;
        file.count = isAggregate ? ids.size() : 0;
        return rc ? admInternal : admOk;
    }
}

// ---- Names ---------------------------------------------------------------------------------------------------------

static constexpr std::size_t longestHexName = 1554;

static std::string hexNameOf(TmTxnDesc* txn, const StoredObject& object)
{
    std::string high = object.copy == ImCopy::spaceManaged ? "" : object.high, low = object.low;
    if (imIsLongNameReference(high) && imFetchLongName(txn, object.node, object.fs, high, low) != imOk) return {};
    if (!hasUnicodeTag(high) && !hasUnicodeTag(low)) return {};
    return strToHex(std::string(withoutUnicodeTag(high)).append(withoutUnicodeTag(low))).substr(0, longestHexName);
}

const FileNames& StoredFile::names() const
{
    if (itsNames) return *itsNames;
    Filespace fs;
    itsNames.emplace();
    (void)imResolveObject(txn, object, itsNames->shown); // an unreadable name is shown as "?"
    if (imGetFsDefinition(txn, object.node, object.fs, fs) == imOk) itsNames->fsHex = admFsHexName(fs);
    itsNames->hex = hexNameOf(txn, object);
    return *itsNames;
}

// ---- Selection -----------------------------------------------------------------------------------------------------

namespace
{
struct Wanted {
    std::string volume{}, node = "*";
    AdmFsNames filespaces{};
    std::int64_t count = 0; // negative: from the end; 0: all
    ImCopy copy = ImCopy::any;
    std::optional<bool> isDamaged{}, isCopied{};
};

class Filter // tests node, filespace and kind, which all objects in a bitfile share
{
public:
    explicit Filter(const Wanted& wanted) : wanted(wanted), nodeNames(admNames(wanted.node)) {}
    ImRc test(TmTxnDesc* txn, const StoredObject& object, bool& fits);

private:
    const Wanted& wanted;
    const AdmNames nodeNames;
    std::map<std::uint32_t, std::set<std::uint32_t>> filespaces{}; // the wanted filespaces of each node
};
} // namespace

ImRc Filter::test(TmTxnDesc* txn, const StoredObject& object, bool& fits)
{
    fits = (wanted.copy == ImCopy::any || wanted.copy == object.copy) &&
           (wanted.node == "*" || nodeNames.fits(admNodeNameForId(object.node)));
    const AdmFsNames& names = wanted.filespaces;
    if (!fits || (names.text == "*" && names.codeType == FsCodeType::both)) return imOk;
    const auto [node, isNew] = filespaces.try_emplace(object.node);
    if (isNew) {
        const auto add = [&ids = node->second](const Filespace& fs) { return ids.insert(fs.id).second; };
        if (const ImRc rc = admForEachFs(txn, object.node, names, add)) return rc;
    }
    fits = node->second.contains(object.fs);
    return imOk;
}

static bool fits(const StoredFile& file, const Wanted& wanted)
{
    const BfContent& bitfile = file.bitfile;
    if (bitfile.isCached && (bitfile.isDamaged || wanted.isCopied)) return false;
    return wanted.isDamaged.value_or(bitfile.isDamaged) == bitfile.isDamaged &&
           wanted.isCopied.value_or(file.isCopied) == file.isCopied;
}

// ---- Cells ---------------------------------------------------------------------------------------------------------

using File = const StoredFile&;

static Message<> kindWord(File file)
{
    switch (file.object.copy) {
    case ImCopy::backup:
        return RESP_BACKUP_CG_ABBREV;
    case ImCopy::archive:
        return RESP_ARCHIVE_CG_ABBREV;
    case ImCopy::spaceManaged:
        return RESP_SPACEMG_ABBREV;
    default:
        return RESP_UNKNOWN;
    }
}

static Cell kindCode(File file) // fixed: used by programs
{
    switch (file.object.copy) {
    case ImCopy::backup:
        return 41;
    case ImCopy::archive:
        return 40;
    case ImCopy::spaceManaged:
        return 42;
    default:
        return -9999;
    }
}

static std::string placeIn(std::size_t number, std::size_t count)
{
    return std::to_string(number) + "/" + std::to_string(count);
}
static Cell segment(File file)
{
    return file.bitfile.isOnDisk ? Cell() : Cell(placeIn(file.bitfile.segment + 1, file.bitfile.segments));
}
static Cell aggregated(File file) { return file.count ? Cell(placeIn(file.number, file.count)) : Cell(RESP_NO); }

static Cell size(File file)
{
    static constexpr std::uint64_t megabyte = 1 << 20;
    if (file.bitfile.size < megabyte) return file.bitfile.size;
    return Cell::list({Cell(static_cast<double>(file.bitfile.size) / megabyte, 2), RESP_MBYTES});
}

static constexpr AdmColumn<StoredFile> columns[] = {
    {{HD_NODE_NAME, 15}, inAll, [](File f) -> Cell { return f.names().shown.node; }},
    {{HD_COPYTYPE_ABBREV, 4}, inAll, [](File f) -> Cell { return kindWord(f); }},
    {{HD_COPYTYPE_ABBREV_GUI, 4}, inGui, kindCode},
    {{HD_FILESPACE_NAME, 10}, inAll, [](File f) -> Cell { return f.names().shown.filespace; }},
    {{HD_FILESPACE_HEXNAME, 11}, inLong, [](File f) { return admTextOrNone(f.names().fsHex); }},
    {{HD_FILESPACE_ID, 4, alignRight}, inAll, [](File f) -> Cell { return f.object.fs; }},
    {{HD_CLIENTFILE_NAME, 38}, inAll, [](File f) -> Cell { return f.names().shown.object; }},
    {{HD_CLIENTFILE_HEXNAME, 60}, inLong, [](File f) { return admTextOrNone(f.names().hex); }},
    {{HD_AGGREGATED, 10, alignRight}, inLong, aggregated},
    {{HD_BFSIZE, 12, alignRight}, inLong, size},
    {{HD_SEGNUM, 10, alignRight}, inLong, segment},
    {{HD_ISCACHED, 3, alignCentre}, inLong, [](File f) { return admYesNo(f.bitfile.isCached); }},
    {{HD_ISCACHED_GUI, 3, alignCentre}, inGui, [](File f) -> Cell { return f.bitfile.isCached ? 1 : 0; }},
};

// ---- QUERY CONTENT -------------------------------------------------------------------------------------------------

static AdmValue aCount(std::int64_t& to) // 5: the first five; -5: the last five; "-": the last one
{
    return [&to](std::string_view text) {
        const bool isLast = text.starts_with('-');
        std::uint64_t number = 1;
        if (text != "-" && !admTakeNumber(text.substr(isLast), 1, INT32_MAX, number)) return false;
        to = isLast ? -static_cast<std::int64_t>(number) : static_cast<std::int64_t>(number);
        return true;
    };
}

static AdmValue yesNoOrAny(std::optional<bool>& to)
{
    return aWord<std::optional<bool>>(to, {{"YES", 1, true}, {"NO", 1, false}, {"ANY", 3, std::nullopt}});
}

static AdmRc showFiles(const AdmCmdDesc& cmd, TmTxnDesc* txn, std::uint32_t volume, const Wanted& wanted,
                       AdmFormat format)
{
    AdmTable<StoredFile> table(cmd, columns, format);
    FileReader files(txn, volume, wanted.isCopied.has_value(), wanted.count < 0);
    Filter filter(wanted);
    StoredFile file;
    for (std::int64_t left = wanted.count ? std::abs(wanted.count) : INT64_MAX; left > 0;) {
        bool isEnd = false, isWanted = false;
        if (const AdmAnswer answer = files.next(file, isEnd)) return admReply(cmd, answer);
        if (isEnd) break;
        if (fits(file, wanted))
            if (const ImRc rc = filter.test(txn, file.object, isWanted)) return admReplyIm(cmd, rc);
        if (!isWanted) {
            files.skipBitfile();
            continue;
        }
        if (!table.put(file)) return RC_OK;
        left--;
    }
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static AdmRc checkPool(const AdmCmdDesc& cmd, PoolType type, const Wanted& wanted)
{
    const bool isActiveData = type == PoolType::activeData;
    if (wanted.isCopied && type != PoolType::primary)
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG_COPIED, isActiveData ? HD_ACTIVEDATA_POOLTYPE : HD_COPY_POOLTYPE);
    if (isActiveData && (wanted.copy == ImCopy::archive || wanted.copy == ImCopy::spaceManaged))
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG_TYPE);
    return RC_OK;
}

static AdmRc queryContent(AdmCmdDesc& cmd)
{
    Wanted wanted;
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(wanted.volume, SIZE_MAX)},
                                     {{"FORMAT", aFormat(format)},
                                      {"NODE", aPattern(wanted.node)},
                                      {"FILESPACE", aText(wanted.filespaces.text, SIZE_MAX)},
                                      {"COUNT", aCount(wanted.count)},
                                      {"TYPE", aWord<ImCopy>(wanted.copy, {{"BACKUP", 1, ImCopy::backup},
                                                                           {"ARCHIVE", 1, ImCopy::archive},
                                                                           {"SPACEMANAGED", 2, ImCopy::spaceManaged},
                                                                           {"ANY", 3, ImCopy::any}})},
                                      {"DAMAGED", yesNoOrAny(wanted.isDamaged)},
                                      {"COPIED", yesNoOrAny(wanted.isCopied)},
                                      {"NAMETYPE", aFsNameType(wanted.filespaces)},
                                      {"CODETYPE", aFsCodeType(wanted.filespaces)}}))
        return rc;
    if (const AdmRc rc = admReadFsNames(cmd, wanted.filespaces)) return rc;
    TmTxn txn(HERE);
    PoolVolume volume;
    if (const AdmRc rc = ssFindVolume(cmd, txn, wanted.volume, volume)) return rc;
    if (const AdmRc rc = checkPool(cmd, poolTypeOf(volume.pool), wanted)) return rc;
    return showFiles(cmd, txn, volume.id, wanted, format);
}

static const AdmCommands commands{{"QUERY CONTENT", queryContent}};

// ---- CONTENTS ------------------------------------------------------------------------------------------------------

namespace
{
class ContentReader final : public SqlReader<StoredFile>
{
public:
    explicit ContentReader(TmTxnDesc* txn) : txn(txn), volumes(txn, poolVolumes) {}
    int reset(const SqlFrom& from) override
    {
        files.reset();
        return volumes.reset(from);
    }
    int next(const StoredFile*& row) override
    {
        row = &file;
        for (;;) {
            bool isEnd = !files;
            if (files)
                if (const AdmAnswer answer = files->next(file, isEnd))
                    return answer == admNoMemory ? sqlNoMemory : sqlTableFailed;
            if (!isEnd) return sqlOk;
            const PoolVolume* volume = nullptr;
            if (const int rc = volumes.next(volume)) return rc;
            file.volume = volume->name;
            files.emplace(txn, volume->id, true);
        }
    }

private:
    TmTxnDesc* const txn;
    SqlTableReader<PoolVolume> volumes;
    std::optional<FileReader> files{};
    StoredFile file;
};
} // namespace

int sqlDeclareContents(SqlDb& db)
{
    static constexpr auto yesOrNo = [](bool value) { return value ? RESP_YES : RESP_NO; };
    static const SqlRecords<StoredFile> contents{
        "CONTENTS",
        [](TmTxnDesc* txn) { return std::make_unique<ContentReader>(txn); },
        {{"VOLUME_NAME", &StoredFile::volume},
         {"NODE_NAME", [](File f) { return f.names().shown.node; }},
         {"TYPE", kindWord},
         {"FILESPACE_NAME", [](File f) { return f.names().shown.filespace; }},
         {"FILE_NAME", [](File f) { return f.names().shown.object; }},
         {"AGGREGATED",
          [](File f) { return f.count ? placeIn(f.number, f.count) : std::string(outGetMsgText(RESP_NO)); }},
         {"FILE_SIZE", [](File f) { return f.bitfile.size; }},
         {"SEGMENT",
          [](File f) {
              if (f.bitfile.isOnDisk) return std::optional<std::string>();
              return std::optional(placeIn(f.bitfile.segment + 1, f.bitfile.segments));
          }},
         {"CACHED", [](File f) { return yesOrNo(f.bitfile.isCached); }},
         {"FILESPACE_ID", [](File f) { return f.object.fs; }},
         {"FILESPACE_HEXNAME", [](File f) { return f.names().fsHex; }},
         {"FILE_HEXNAME", [](File f) { return f.names().hex; }},
         {"BITFILE_ID", [](File f) { return f.bitfile.id; }},
         {"OBJECT_ID", [](File f) { return f.object.id; }},
         {"COPIED", &StoredFile::isCopied},
         {"DAMAGED", [](File f) { return f.bitfile.isDamaged; }}}};
    return contents.declare(db);
}

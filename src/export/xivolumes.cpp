// Exports on volumes of a device class. Each record has a checksum of all records up to its end.
#include "db/icvolhist.h"
#include "export/xi_private.h"
#include "kernel/bytes.h"
#include "kernel/crc.h"
#include "kernel/listfile.h"
#include "kernel/paths.h"
#include "messages/export.h"
#include "messages/log.h"
#include "messages/storage.h"
#include "output/format.h"
#include "platform/clock.h"

// Stores an export as a 16-byte volume header followed by pieces, and reads it back. A piece is an
// 8-byte head and one record; its checksum continues from the piece before, so a lost or altered
// record shows when read. Writing goes through open, write and close, where close also lists the
// volumes and notes them in the history. Reading compares the header in open and then hands out
// record bytes in whatever portions the caller asks for. Both directions turn storage errors into
// a message and a result through answer().
static constexpr std::uint32_t volumeMark = 0x4B584950, volumeVersion = 1; // fixed: stored
static constexpr std::size_t pieceHeader = 8; // in front of a record: its size, and the checksum

// Returns xiOk without a message if `rc` is 0. Otherwise it tells the user once and gives the
// result with which the run ends; `writes` matters just for codes that have no row in the table.
static XiRc answer(const XiParms& parms, SsRc rc, bool writes)
{
    struct Row {
        SsRc rc;
        Message<Text> message;
        // Rows name a result only where it differs from this default.
        XiRc rcOfRun = xiStreamFailed;
    };
    static constexpr Row rows[] = {
        {ssNoSpace, XI_NO_SPACE},
        {ssPastEnd, XI_VOLUMES_EXHAUSTED},
        {ssCancelled, XI_INTERRUPT_BITFILE, xiCancelled},
        {ssNoMountPoint, XI_MP_NOT_GRANTED_BITFILE},
        {ssUnavailable, XI_MEDIA_INACCESSIBLE_BITFILE},
        {ssDamaged, XI_VOLUME_NOT_USABLE_BITFILE},
        {ssVolInUse, XI_VOLUME_IN_USE_BITFILE},
        {ssBadVolName, XI_INVALID_VOLNAME_BITFILE},
        {ssNoMemory, XI_NO_MEMORY_BITFILE, xiNoMemory},
        {ssInternal, XI_INTERNAL_ERROR_BITFILE, xiInternal},
    };
    if (!rc) return xiOk;
    for (const Row& row : rows)
        if (row.rc == rc) {
            outMsgf(row.message, parms.command);
            return row.rcOfRun;
        }
    outMsgf(writes ? XI_OUTPUT_ERROR_BITFILE : XI_INPUT_ERROR_BITFILE, parms.command);
    return xiStreamFailed;
}

// ---- Writing -------------------------------------------------------------------------------------------------------

static std::vector<std::byte> newVolumeHeader()
{
    std::vector<std::byte> header(16);
    putLe32(&header[0], volumeMark);
    putLe32(&header[4], volumeVersion);
    // The upper 32 bits hold the time and the lower 32 the process: second 2 and process 5 give
    // 0x0000000200000005. Reading does not compare this number.
    putLe64(&header[8], static_cast<std::uint64_t>(clockSeconds()) << 32 | pkGetThreadContext().process);
    return header;
}

namespace
{
class VolumesOutput final : public XiOutput
{
public:
    explicit VolumesOutput(XiParms& parms) : parms(parms), stream(parms.volumes, newVolumeHeader()) {}
    XiRc open() override { return answer(parms, stream.open(), true); }
    XiRc write(std::span<const std::byte> record) override;
    XiRc close(XiRc result) override;

private:
    bool note() const;
    void writeList() const;

    XiParms& parms;
    AsSdOutput stream;
    // Runs over the contents of all records so far, without the heads in front of them.
    std::uint32_t crc = 0;
};
} // namespace

XiRc VolumesOutput::write(std::span<const std::byte> record)
{
    std::array<std::byte, pieceHeader> head;
    // The checksum must include this record before the head is filled, since readPiece() compares
    // it after reading the same record.
    crc = crc32Update(crc, record);
    putLe32(&head[0], static_cast<std::uint32_t>(record.size()));
    putLe32(&head[4], crc);
    // The head goes first because the reader needs the size to know how much to fetch. If it can't
    // be written, the record is not tried.
    SsRc rc = stream.write(head);
    if (!rc) rc = stream.write(record);
    return answer(parms, rc, true);
}

// Adds a history row for each volume in a single transaction, so the history gets all volumes of
// the export or none.
bool VolumesOutput::note() const
{
    TmTxn txn(HERE);
    VolHistRow entry;
    entry.time = static_cast<std::uint32_t>(serverSeconds());
    entry.type = VolHistType::exported;
    entry.deviceClass = parms.volumes.devClass->name;
    entry.command = parms.commandText;
    // If the transaction could not begin, the loop still runs, so that the user learns which
    // volumes were used.
    bool areNoted = static_cast<bool>(txn);
    for (const std::string& volume : stream.volumes()) {
        entry.sequence++;
        entry.volume = volume;
        outMsgf(DL_DUMP_VOL_USED, parms.command, static_cast<int>(entry.sequence), volume);
        // After the first failed insert no others are tried, but the messages go on.
        areNoted = areNoted && icInsertVolHist(txn, entry) == tbOk;
    }
    if (areNoted) icNoteHistoryChange(txn);
    if (areNoted && txn.end() == tmOk) return true;
    outMsgf(DL_DUMP_VOL_TXN_ERROR, parms.command);
    return false;
}

static constexpr std::string_view listTitle = "* EXPORT VOLUME LISTING ";
// The title is how an earlier listing is recognised, both when the file name is checked in advance
// and when the list is written. With a changed title, existing listings would no longer pass this
// test.
static bool isVolumeList(std::string_view start) { return start.starts_with(listTitle); }

bool xiCanListVolumesIn(const std::string& file) { return psCheckList(psInInstance(file), isVolumeList) == 0; }

void VolumesOutput::writeList() const
{
    static constexpr std::size_t longestLine = 1022;
    std::string list = std::string(listTitle) + "   from  " + dateTimeStr(localDate()) + "\n";
    // Splits a long command, as a line has room for 1022 characters after the "* ". A command of
    // 2500 characters gives lines of 1022, 1022 and 456; an empty one gives none.
    for (std::size_t at = 0; at < parms.commandText.size(); at += longestLine)
        list += "* " + parms.commandText.substr(at, longestLine) + "\n";
    for (const std::string& volume : stream.volumes()) list += volume + "\n";
    const std::string file = psInInstance(parms.usedVolumesFile);
    // A failure is told but does not reach the caller: the export itself is complete without its
    // listing.
    const int error = psWriteList(file, list, isVolumeList);
    if (error) outMsgf(error == EEXIST ? FMT_FILE_EXISTS : ADM_LIST_FILE_WRITE_FAILED, file);
}

XiRc VolumesOutput::close(XiRc result)
{
    // A run that has failed keeps its result. Its volumes are neither listed, noted in the history
    // nor kept.
    if (result) return result;
    if (const XiRc rc = answer(parms, stream.close(), true)) return rc;
    parms.usedVolumes = stream.volumes();
    if (!parms.usedVolumesFile.empty()) writeList();
    const bool isNoted = note();
    // Reached even if the history could not be written, because the data is whole by then; the
    // caller learns of the history from xiTxnFailed.
    stream.keep(); // the volumes are complete
    return isNoted ? xiOk : xiTxnFailed;
}

// The output holds a reference to `parms` and fills in `usedVolumes` at close, so `parms` must
// outlive it.
std::unique_ptr<XiOutput> xiNewVolumes(XiParms& parms) { return std::make_unique<VolumesOutput>(parms); }

// ---- Reading -------------------------------------------------------------------------------------------------------

namespace
{
class VolumesInput final : public XiInput
{
public:
    explicit VolumesInput(XiParms& parms)
        : parms(parms), stream(parms.volumes.devClass, parms.volumes.names, true), piece(xiLongestRecord)
    {
    }
    XiRc open() override;
    XiRc read(std::span<std::byte> data) override;
    bool sendsAhead() const override { return true; }

private:
    XiRc readPiece();
    XiRc refuse();

    XiParms& parms;
    AsSdInput stream;
    std::uint32_t crc = 0;
    // Its size is also the limit for the record sizes that readPiece() accepts.
    std::vector<std::byte> piece;
    // Points into `piece`, so the next readPiece() invalidates it.
    std::span<const std::byte> left; // the part of `piece` that was not read yet
};
} // namespace

XiRc VolumesInput::refuse()
{
    stream.tellDamaged();
    return answer(parms, ssDamaged, false);
}

XiRc VolumesInput::open()
{
    if (const SsRc rc = stream.open()) return answer(parms, rc, false);
    const std::span<const std::byte> header = stream.header();
    // The size is compared first, since the other two tests read the first 8 bytes.
    const bool isExport = header.size() == 16 && le32(&header[0]) == volumeMark && le32(&header[4]) == volumeVersion;
    if (!isExport) return refuse();
    parms.usedVolumes = parms.volumes.names;
    return xiOk;
}

// Tells whether a damaged record can be left out. Its own length, type and magic must still be
// plausible, or the damage may have hit something other than the contents of a file.
static bool isFileData(std::span<const std::byte> record)
{
    return record.size() > xiRecordHeader && be16(record.data()) == record.size() &&
           static_cast<XiType>(record[2]) == XiType::data && record[3] == xiMagic;
}

// Leaves out damaged data of a file: the import notices that the file lacks data, and takes all others.
XiRc VolumesInput::readPiece()
{
    std::array<std::byte, pieceHeader> head;
    if (const SsRc rc = stream.read(head)) return answer(parms, rc, false);
    const std::size_t size = le32(&head[0]);
    // With such a size the start of the next piece is unknown, and a larger one would not fit into
    // the buffer.
    if (size == 0 || size > piece.size()) return refuse();
    if (const SsRc rc = stream.read(std::span(piece).first(size))) return answer(parms, rc, false);
    left = std::span(piece).first(size);
    // Continues from the previous stored checksum, while `crc` takes the one stored with this
    // piece. Thus damage stays local: if record 2 is bad, record 3 is still checked from the
    // stored checksum of record 2 and can match.
    const std::uint32_t found = crc32Update(std::exchange(crc, le32(&head[4])), left);
    if (found != crc && !isFileData(left)) return refuse();
    if (found == crc)
        stream.noteSound();
    else
        left = {};
    return xiOk;
}

// Fills `data` completely or fails, across pieces if needed: for 10 bytes with 4 left, it copies
// 4, reads a piece and copies 6. A piece that was left out leaves `left` empty, so that turn
// copies nothing and the next one reads on.
XiRc VolumesInput::read(std::span<std::byte> data)
{
    while (!data.empty()) {
        if (left.empty())
            if (const XiRc rc = readPiece()) return rc;
        const std::size_t part = std::min(data.size(), left.size());
        std::copy_n(left.begin(), part, data.begin());
        data = data.subspan(part);
        left = left.subspan(part);
    }
    return xiOk;
}

std::unique_ptr<XiInput> xiOpenVolumes(XiParms& parms) { return std::make_unique<VolumesInput>(parms); }

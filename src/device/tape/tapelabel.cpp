/*
 * Builds, writes, reads and closes the labels that name a tape volume. In memory they are ASCII
 * records of 80 characters; they turn into EBCDIC and back only in write() and read(), next to the
 * drive. A name too long for VOL1 goes into a record UHL1, and VOL1 gets a placeholder that name()
 * resolves. tapeWriteTrailer() derives the trailer from the same records, so it needs the labels
 * that were made or read before.
 */
#include "device/tape/tapelabel.h"

#include <algorithm>

#include "device/tapetypes.h"
#include "kernel/convert.h"
#include "kernel/date.h"
#include "kernel/options.h"
#include "kernel/strings.h"

static constexpr std::size_t recordSize = 80, longestShortName = 6;
// Where the fields begin.
static constexpr std::size_t nameAt = 4;                                                      // in VOL1 and UHL1
static constexpr std::size_t dataSetAt = 4, sequenceAt = 27, datesAt = 41, blockCountAt = 54; // in HDR1
static constexpr std::size_t formatAt = 4, lengthAt = 10;                                     // in HDR2
static constexpr const char* hasUserLabel = "*UHL1*"; // replaces a name that is too long for the field

static std::string record(std::string mark)
{
    mark.resize(recordSize, ' ');
    return mark;
}

static void put(std::string& record, std::size_t at, std::string_view text)
{
    // Overwrites in place and never extends the record, so the text must end within its 80
    // characters.
    std::copy(text.begin(), text.end(), record.begin() + static_cast<std::ptrdiff_t>(at));
}

// ---- Texts of labels -----------------------------------------------------------------------------------------------

std::string TapeLabels::name() const
{
    const auto textAt = [](const std::string& from, std::size_t at, std::size_t size) {
        const std::string text = from.substr(at, size);
        // find() gives npos if there is no blank or zero; min() then keeps the whole field.
        return text.substr(0, std::min(text.find(' '), text.find('\0')));
    };
    if (volume.empty()) return {};
    const std::string shortName = textAt(volume, nameAt, longestShortName);
    return shortName == hasUserLabel && !user.empty() ? textAt(user, nameAt, mediaLongestName) : shortName;
}

static std::string today()
{
    const Date now = localDate();
    const Date newYear{now.year, 1, 1};
    // The year after 2000 and the day of the year: 1 February 2025 gives 025032.
    return strFormat("%03d%03d", now.fullYear() - 2000, daysBetween(now, newYear) + 1);
}

TapeLabels tapeMakeLabels(const std::string& name, const std::string& dataSet, std::uint32_t blockSize)
{
    static constexpr std::size_t longestDataSet = 17;
    const bool isLong = name.size() > longestShortName;
    // The number of blocks includes the tapemark: three records and the mark make 4, and UHL1
    // makes it 5.
    TapeLabels labels{record("VOL1"), record("HDR1"), record("HDR2"), isLong ? record("UHL1") : "", isLong ? 5U : 4U};
    put(labels.volume, nameAt, isLong ? hasUserLabel : name);
    if (isLong) put(labels.user, nameAt, name);

    put(labels.first, dataSetAt, std::string_view(dataSet).substr(0, longestDataSet));
    put(labels.first, sequenceAt, "00010001");
    // The zeros of the block count land at blockCountAt only if the expiry option has 6
    // characters: 41 + 6 + 6 + 1 = 54.
    put(labels.first, datesAt, today() + platformOptions.tapeLabelExpiry.get() + "0" + "000000" + "KORB");

    // Five digits fit between formatAt and lengthAt, so 262144 is stored as U62144.
    put(labels.second, formatAt, strFormat("U%05u", blockSize % 100'000));
    put(labels.second, lengthAt, "00000 0");
    return labels;
}

// ---- On the tape ---------------------------------------------------------------------------------------------------

static int write(TapeDrive& drive, std::string record)
{
    if (record.empty()) return compOk;
    cvtAsciiToEbcdicAll(record);
    bool isNearEnd = false;
    return drive.write(std::as_bytes(std::span(record)), isNearEnd);
}

int tapeWriteLabels(TapeDrive& drive, const TapeLabels& labels)
{
    if (const int rc = drive.rewind()) return rc;
    for (const std::string& one : {labels.volume, labels.first, labels.second, labels.user})
        if (const int rc = write(drive, one)) return rc;
    return drive.writeTapemarks(1);
}

static int read(TapeDrive& drive, std::string& record)
{
    record.assign(recordSize, ' ');
    std::size_t size = 0;
    const int rc = drive.read(std::as_writable_bytes(std::span(record)), size);
    record.resize(size);
    cvtEbcdicToAscii(record);
    return rc;
}

// The labels can end behind any of their records. If the data end before the volume's name, the tape counts as blank.
int tapeReadLabels(TapeDrive& drive, TapeLabels& labels)
{
    static constexpr const char* marks[] = {"VOL1", "HDR1", "HDR2", "UHL1"};
    labels = {};
    std::vector<std::string> records;
    if (const int rc = drive.rewind()) return rc;
    int rc = compOk;
    for (std::string record;; records.push_back(record)) {
        rc = read(drive, record);
        if (!records.empty() && (rc == compTapemark || rc == compEndOfData)) break;
        // A tape that begins with a tapemark or with a block of another length is readable but no
        // volume: compOk, without labels. compEndOfData at the first read passes through and means
        // a blank tape.
        if (rc) return rc == compTapemark || rc == compWrongLength ? compOk : rc;
        const bool isRecord = record.size() == recordSize && records.size() < std::size(marks);
        if (!isRecord || !record.starts_with(marks[records.size()])) return compOk;
    }
    // Records that the tape lacks become empty strings, as UHL1 is in the labels of a short name.
    records.resize(std::size(marks));
    labels = {records[0], records[1], records[2], records[3]};
    if (rc != compEndOfData || labels.name() != hasUserLabel) return drive.position(labels.blocks);
    // name() returns the placeholder itself when UHL1 is absent, so here the data ended before the
    // real name.
    labels = {};
    return rc;
}

static std::string closing(std::string record, const char* mark)
{
    // Only three characters change: HDR1 becomes EOF1, and UHL1 becomes UTL1. An empty record
    // stays empty, and write() skips it.
    if (!record.empty()) put(record, 0, mark);
    return record;
}

int tapeWriteTrailer(TapeDrive& drive, const TapeLabels& labels, std::uint32_t endBlock)
{
    std::string first = closing(labels.first, "EOF");
    if (!first.empty()) put(first, blockCountAt, strFormat("%05u", endBlock).substr(0, 5));
    if (const int rc = drive.writeTapemarks(1)) return rc;
    for (const std::string& one : {first, closing(labels.second, "EOF"), closing(labels.user, "UTL")})
        if (const int rc = write(drive, one)) return rc;
    return drive.writeTapemarks(1);
}

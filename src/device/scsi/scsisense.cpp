// Tables with the action for each kind of sense data. The first matching row applies.
#include "device/scsi/scsisense.h"

#include "device/scsi/scsidevice.h"
#include "platform/scsidevices.h"

using enum RecoveryStep;

namespace
{
// A pattern for sense bytes 2, 12 and 13, with the action for data that fit it. A key or asc left
// at -1 matches anything, so several rows may fit the same data, and their order in the table
// decides.
struct SenseRow {
    int key = -1, asc = -1;               // -1: any
    // Read only when asc is set. The default of 0 means the qualifier 0, not any qualifier.
    int ascLast = -1, ascq = 0, last = 0; // ranges of additional codes and their qualifiers
    unsigned flags = 0;                   // bits in the byte of the sense key
    // Points to one of the static constants below; a temporary passed to the helper functions
    // would leave it dangling.
    const RecoveryAction* action = nullptr;

    bool fits(unsigned byte2, int itsAsc, int itsAscq) const
    {
        if (key >= 0 && static_cast<int>(byte2 & 15) != key) return false;
        if ((byte2 & flags) != flags) return false;
        // Code and qualifier have separate ranges: codes(0x26, 0, 3, ...) takes 0x26 with
        // qualifiers 0 to 3 and leaves 0x26 with 4 to later rows.
        return asc < 0 || (itsAsc >= asc && itsAsc <= ascLast && itsAscq >= ascq && itsAscq <= last);
    }
};
constexpr unsigned markFlag = 0x80, endFlag = 0x40, lengthFlag = 0x20;

// Ties the flag to sense key 0. If byte 2 is 0x43, the end flag with key 3, such a row does not
// fit, and the codes or the key decide.
constexpr SenseRow flagged(unsigned flag, const RecoveryAction& action)
{
    return {.key = 0, .flags = flag, .action = &action};
}
constexpr SenseRow code(int asc, int ascq, const RecoveryAction& action)
{
    return {.asc = asc, .ascLast = asc, .ascq = ascq, .last = ascq, .action = &action};
}
constexpr SenseRow codes(int asc, int ascq, int last, const RecoveryAction& action)
{
    return {.asc = asc, .ascLast = asc, .ascq = ascq, .last = last, .action = &action};
}
constexpr SenseRow codesOf0(int asc, int last, const RecoveryAction& action) // with the qualifier 0
{
    return {.asc = asc, .ascLast = last, .action = &action};
}
constexpr SenseRow key(int number, const RecoveryAction& action) { return {.key = number, .action = &action}; }
} // namespace

// An action with only a completion code has the default steps, which begin with fail, so nothing
// is tried again. wasReset and mediumChanged hold equal values but are separate objects, which a
// caller of scsiActionFor can tell apart by address. The 10 and 30 of tapeNotReady are waitSeconds
// and attempts.
static constexpr RecoveryAction nothing{compOk}, illegal{compIllegalRequest}, writeProtected{compWriteProtected},
    tapemark{compTapemark}, aborted{compAborted}, mediumFailure{compMediumFailure}, driveFailure{compDriveFailure},
    wrongMedium{compWrongMedium}, driveOrMedium{compDriveOrMediumFailure}, nearEnd{compNearEnd},
    endOfData{compEndOfData}, endOfMedium{compEndOfMedium}, noMedium{compNoMedium}, beginning{compBeginningOfMedium},
    wrongLength{compWrongLength}, byHand{compManualIntervention}, unknown{compUnknown},
    wormIsWritten{compWormIsWritten}, cleaner{compCleaner}, undecipherable{compDecryptionFailure},
    wasReset{compUnitAttention, {setModes, fail}}, mediumChanged{compUnitAttention, {setModes, fail}},
    tapeNotReady{compDriveOrMediumFailure, {testReady, retryLoop}, 10, 30};

// Key 1 comes first, so a recovered error counts as success whatever its code. Flags and codes
// follow, then the keys for codes that are not listed; a key row above the codes would hide them.
// Key 3 with 0x30/0 gives wrongMedium, but with the unlisted 0x11/0 driveOrMedium. The end flag
// stands after the 0x00 codes, so that 0x00/2 gives endOfMedium, not nearEnd.
static constexpr SenseRow tapeRows[] = {
    key(1, nothing), // the command has succeeded in the end
    flagged(markFlag, tapemark),
    flagged(lengthFlag, wrongLength),
    {.key = 0, .asc = 0, .ascLast = 0, .action = &nearEnd},
    code(0x00, 1, tapemark),
    code(0x00, 2, endOfMedium),
    code(0x00, 3, tapemark),
    code(0x00, 4, beginning),
    code(0x00, 5, endOfData),
    code(0x00, 6, driveFailure),
    flagged(endFlag, nearEnd),
    codes(0x03, 0, 1, driveFailure),
    codes(0x04, 0, 1, tapeNotReady),
    codes(0x04, 2, 3, byHand),
    code(0x04, 4, tapeNotReady),
    code(0x05, 0, driveFailure),
    code(0x07, 0, driveFailure),
    codes(0x08, 0, 2, driveFailure),
    codes(0x14, 0, 4, mediumFailure),
    code(0x1A, 0, illegal),
    code(0x1B, 0, driveFailure),
    codesOf0(0x20, 0x21, illegal),
    codesOf0(0x24, 0x25, illegal),
    codes(0x26, 0, 3, illegal),
    code(0x27, 0, writeProtected),
    code(0x28, 0, mediumChanged),
    code(0x29, 0, wasReset),
    codes(0x2A, 0, 2, wasReset),
    codesOf0(0x2B, 0x2D, driveFailure),
    code(0x2F, 0, wasReset),
    codes(0x30, 0, 2, wrongMedium),
    code(0x30, 3, cleaner),
    code(0x30, 0x0C, wormIsWritten),
    code(0x33, 0, endOfMedium),
    code(0x37, 0, driveFailure),
    code(0x39, 0, illegal),
    code(0x3A, 0, noMedium),
    codes(0x3B, 0, 1, driveFailure),
    code(0x3B, 2, endOfMedium),
    code(0x3B, 8, driveFailure),
    codesOf0(0x3D, 0x3E, driveFailure),
    codes(0x3F, 0, 3, wasReset),
    codesOf0(0x43, 0x4C, driveFailure),
    code(0x4E, 0, illegal),
    code(0x50, 0, mediumFailure),
    code(0x50, 1, illegal),
    code(0x50, 2, mediumFailure),
    codes(0x53, 0, 1, byHand),
    code(0x53, 2, illegal),
    codes(0x5A, 0, 3, wasReset),
    codes(0x5B, 0, 1, driveFailure),
    code(0x5B, 3, driveFailure),
    codes(0x74, 0, 5, undecipherable),
    key(0, driveFailure),
    key(2, tapeNotReady),
    key(3, driveOrMedium),
    key(4, driveFailure),
    key(5, illegal),
    key(6, wasReset),
    key(7, writeProtected),
    key(8, endOfData),
    key(9, mediumFailure),
    key(11, aborted),
    key(13, driveFailure),
    {.action = &unknown},
};

// portAccessed repeats the command once; settle ends the action if that worked, else fail reports
// compPortAccessed. changerUnsure puts a delay in front and so fills all four places of
// RecoveryAction::steps.
static constexpr RecoveryAction changerNotReady{compChangerFailure, {testReady, retryLoop}, 2, 60},
    auditNeeded{compAuditNeeded}, changerFailure{compChangerFailure}, changerReset{compUnitAttention},
    changerAborted{compAborted, {retryLoop}, 0, 3}, sourceEmpty{compSourceEmpty}, destinationFull{compDestinationFull},
    isHeld{compNotEjected}, portAccessed{compPortAccessed, {retry, settle, fail}}, loadFailure{compLoadFailure},
    portFailure{compPortFailure}, changerUnsure{compChangerFailure, {delay, retry, settle, fail}};

// Codes can lead to other actions than for a drive: 0x28/0 is waited out as changerNotReady
// instead of being reported as a new medium. Key 5 gives illegal only through a listed code;
// without one it counts as a failure of the changer.
static constexpr SenseRow changerRows[] = {
    key(1, nothing),
    codes(0x04, 0, 1, changerNotReady),
    code(0x04, 2, auditNeeded),
    code(0x04, 3, byHand),
    code(0x04, 0x18, portFailure),
    codesOf0(0x05, 0x07, changerFailure),
    codes(0x08, 0, 2, changerFailure),
    code(0x0A, 0, changerFailure),
    codes(0x15, 0, 1, changerFailure),
    codesOf0(0x1A, 0x1B, illegal),
    code(0x20, 0, illegal),
    codes(0x21, 0, 1, illegal),
    codesOf0(0x24, 0x25, illegal),
    codes(0x26, 0, 3, illegal),
    code(0x28, 0, changerNotReady),
    code(0x28, 1, portAccessed),
    code(0x29, 0, changerReset),
    codes(0x2A, 0, 2, changerReset),
    code(0x2C, 0, illegal),
    code(0x2F, 0, changerAborted),
    code(0x30, 0, loadFailure),
    codesOf0(0x39, 0x3A, illegal),
    code(0x3B, 0x0D, destinationFull),
    code(0x3B, 0x0E, sourceEmpty),
    codesOf0(0x3D, 0x3E, changerFailure),
    codes(0x3F, 0, 3, changerReset),
    code(0x3F, 0x0E, changerUnsure),
    codesOf0(0x43, 0x4C, changerFailure),
    code(0x4E, 0, illegal),
    code(0x53, 0, loadFailure),
    code(0x53, 2, isHeld),
    codes(0x5A, 0, 1, changerReset),
    codes(0x5B, 0, 1, changerFailure),
    code(0x5B, 3, changerFailure),
    key(0, nothing),
    key(2, byHand),
    key(3, unknown),
    key(4, changerFailure),
    key(5, changerFailure),
    key(6, changerReset),
    key(11, changerAborted),
    {.action = &unknown},
};

// Actions for optical drives.
static constexpr RecoveryAction notStarted{compDriveOrMediumFailure, {start, retry}},
    diskNotReady{compDriveOrMediumFailure, {testReady, retryLoop}, 1, 15}, unreadable{compMediumFailure},
    outOfRange{compOutOfRange}, corrupted{compMediumCorrupted}, noSpareSector{compOpticalFailure};

// Key 8 stands above the codes, so a blank check gives endOfData whatever its code. With key 3,
// 0x11/0x0A gives unreadable, but 0x11/0x0B falls through to the row of the key and gives
// driveOrMedium.
static constexpr SenseRow opticalRows[] = {
    key(1, nothing),
    key(8, endOfData),
    code(0x04, 1, diskNotReady),
    code(0x04, 2, notStarted),
    code(0x04, 3, byHand),
    code(0x0C, 2, noSpareSector),
    code(0x0C, 0, driveOrMedium),
    codes(0x11, 0, 0x0A, unreadable),
    codes(0x14, 0, 4, unreadable),
    code(0x20, 0, illegal),
    code(0x21, 0, outOfRange),
    codesOf0(0x24, 0x25, illegal),
    codes(0x26, 0, 3, illegal),
    code(0x27, 0, writeProtected),
    code(0x28, 0, mediumChanged),
    code(0x29, 0, wasReset),
    codes(0x2A, 0, 2, wasReset),
    code(0x2F, 0, wasReset),
    codes(0x30, 0, 2, wrongMedium),
    code(0x31, 0, corrupted),
    codes(0x32, 0, 1, noSpareSector),
    code(0x3A, 0, noMedium),
    codes(0x3F, 0, 3, wasReset),
    code(0x53, 2, illegal),
    codes(0x5A, 0, 3, wasReset),
    key(0, driveFailure),
    key(2, diskNotReady),
    key(3, driveOrMedium),
    key(4, driveFailure),
    key(5, illegal),
    key(6, wasReset),
    key(7, writeProtected),
    key(11, aborted),
    key(13, endOfMedium),
    {.action = &unknown},
};

// Types other than a changer and the two optical ones get the tape rows, unknown types included.
static std::span<const SenseRow> rowsFor(int deviceType)
{
    if (deviceType == scsiChanger) return changerRows;
    // The explicit span keeps the number of rows; two arrays of different length would decay to
    // pointers here.
    return deviceType == scsiOptical || deviceType == scsiWriteOnce ? std::span<const SenseRow>(opticalRows) : tapeRows;
}

// Expects the fixed format, so data with descriptors must pass through scsiFixedSense first. The
// result refers to a static constant and stays valid.
const RecoveryAction& scsiActionFor(int deviceType, std::span<const std::byte> sense)
{
    const auto at = [sense](std::size_t index) {
        // Bytes past the end of short sense data read as 0, so a missing code is matched as
        // 0x00/0.
        return index < sense.size() ? std::to_integer<int>(sense[index]) : 0;
    };
    for (const SenseRow& row : rowsFor(deviceType))
        if (row.fits(static_cast<unsigned>(at(2)), at(12), at(13))) return *row.action;
    return unknown;
}

// ---- Formats -------------------------------------------------------------------------------------------------------

// Converts sense data that consist of descriptors.
std::vector<std::byte> scsiFixedSense(std::vector<std::byte> sense)
{
    enum : unsigned { information = 0, commandSpecific = 1, keySpecific = 2, fieldUnit = 3, stream = 4 };
    static constexpr std::size_t header = 8, size = 18;
    const auto at = [&sense](std::size_t index) {
        return index < sense.size() ? std::to_integer<unsigned>(sense[index]) : 0;
    };
    const unsigned format = at(0) & 0x7F;
    // Data in the fixed format, and empty data, go back unchanged.
    if (format != 0x72 && format != 0x73) return sense;
    std::vector<std::byte> fixed(size);
    const auto copy = [&](std::size_t from, std::size_t count, std::size_t to) {
        for (std::size_t i = 0; i < count; i++) fixed[to + i] = static_cast<std::byte>(at(from + i));
    };
    // 0x72 becomes 0x70 and 0x73 becomes 0x71, so ScsiUnit::isDeferred still recognizes the error
    // of an earlier command.
    fixed[0] = static_cast<std::byte>(format - 2);
    fixed[2] = static_cast<std::byte>(at(1) & 15);
    fixed[7] = std::byte{size - header};
    copy(2, 2, 12);
    // A descriptor has its type, the length of the rest, and the rest: one at 8 with length 10 is
    // followed by one at 20. The step is at least 2, so the loop ends even with a length of 0, and
    // at() supplies zeros for a descriptor that is cut off.
    for (std::size_t next = header; next + 1 < sense.size(); next += 2 + at(next + 1)) {
        const unsigned type = at(next);
        // The number counts only with its valid bit, which moves to the top bit of byte 0.
        if (type == information && at(next + 2) & 0x80) {
            fixed[0] |= std::byte{0x80};
            copy(next + 8, 4, 3); // the lower half of the number
        }
        if (type == commandSpecific) copy(next + 8, 4, 8);
        if (type == keySpecific) copy(next + 4, 3, 15);
        if (type == fieldUnit) copy(next + 3, 1, 14);
        // The tapemark, end and length flags join the key in byte 2, where the rows made by
        // flagged() look for them.
        if (type == stream) fixed[2] |= static_cast<std::byte>(at(next + 3) & 0xE0);
    }
    return fixed;
}

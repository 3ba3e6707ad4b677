// The header of a frame, little-endian, with sizes in brackets. Older headers have the byte order of their machine.
//
//    0  0x53454652 (4); 4 version (2); 6 size of the header, 32 (2); 8 sequence number (4); 12 size of the data (4)
//   16  server id (4); 20 group id (8); 28 CRC-32 of the data (4)
#include "storage/ssframe.h"

#include <string>

#include "kernel/bytes.h"
#include "messages/storage.h"
#include "output/outmsg.h"

// Reading accepts both marks, in either byte order; ssPutFrame() writes the first, little-endian.
static constexpr std::uint32_t mark = 0x53454652, olderMark = 0xE2C7C6D9;

std::uint32_t ssGetFrameSize(SsFormat format)
{
    switch (format) {
    case SsFormat::frames4K:
        return 4096;
    case SsFormat::frames16K:
        return 16'384;
    case SsFormat::frames32K:
        return 32'768;
    case SsFormat::frames64K:
        return 65'536;
    case SsFormat::frames256K:
        return 262'144;
    case SsFormat::blocks32K:
        // The block formats are smaller than a power of two: 32,768 - 48 here, 32,768 - 56 with
        // labels and 262,144 - 48 for the large ones.
        return 32'720;
    case SsFormat::blocks32KLabels:
        return 32'712;
    case SsFormat::blocks256K:
        return 262'096;
    }
    // Reached for a value outside the enumeration, so 0 means an unknown format.
    return 0;
}

// Writes exactly the 32 bytes of the header. The caller must have set the length and the CRC to
// suit the data.
void ssPutFrame(std::byte* at, const SsFrame& frame)
{
    putLe32(at, mark);
    putLe16(at + 4, frame.version);
    putLe16(at + 6, ssFrameHeader);
    putLe32(at + 8, frame.sequence);
    putLe32(at + 12, frame.length);
    putLe32(at + 16, frame.group.server);
    putLe64(at + 20, frame.group.id);
    putLe32(at + 28, frame.crc);
}

void ssMarkShredded(std::byte* at)
{
    // Leaves anything without a current little-endian header untouched. Sequence, length and group
    // are kept, so the frame can still be identified.
    if (le32(at) != mark) return;
    putLe16(at + 4, SsFrame::shredded);
    putLe32(at + 28, 0);
}

static void tellDamaged(const SsFrame& found, std::uint32_t foundMark, int headerSize, const SsGroup& group,
                        std::uint32_t sequence)
{
    outMsgf(SS_INVALID_FRAME, foundMark, found.version, headerSize, found.sequence, found.length, found.group.server,
            std::to_string(found.group.id), found.crc);
    outMsgf(SS_EXPECTED_FRAME, mark, sequence, group.server, std::to_string(group.id));
}

static bool readHeader(const std::byte* at, SsFrame& frame, std::uint32_t& foundMark, std::uint16_t& headerSize)
{
    // The mark reveals the byte order: the bytes 52 46 45 53 are little-endian, while 53 45 46 52
    // mean that every field must be read as big-endian.
    const bool isSwapped = be32(at) == mark || be32(at) == olderMark;
    const auto read16 = [=](std::size_t offset) { return isSwapped ? be16(at + offset) : le16(at + offset); };
    const auto read32 = [=](std::size_t offset) { return isSwapped ? be32(at + offset) : le32(at + offset); };
    const std::uint64_t id = isSwapped ? be64(at + 20) : le64(at + 20);
    // Filled in even if the header proves invalid, since tellDamaged() reports what was found.
    frame = {read16(4), read32(8), read32(12), {read32(16), id}, read32(28)};
    foundMark = read32(0);
    headerSize = read16(6);
    return (foundMark == mark || foundMark == olderMark) && headerSize == ssFrameHeader &&
           frame.version >= SsFrame::unchecked && frame.version <= SsFrame::shredded;
}

// For frames whose group and sequence number are not known beforehand; a mismatch causes no
// message.
bool ssIdentifyFrame(const std::byte* at, SsFrame& frame)
{
    std::uint32_t foundMark = 0;
    std::uint16_t headerSize = 0;
    return readHeader(at, frame, foundMark, headerSize);
}

bool ssReadFrame(const std::byte* at, const SsGroup& group, std::uint32_t sequence, std::uint32_t frameSize,
                 SsFrame& frame)
{
    std::uint32_t foundMark = 0;
    std::uint16_t headerSize = 0;
    // readHeader() must come first, as it fills `frame` for the other tests. The length is limited
    // to what fits behind the header. The CRC is not compared here, and shredded frames pass, so
    // callers have to look at the version.
    if (readHeader(at, frame, foundMark, headerSize) && frame.sequence == sequence &&
        frame.length <= ssDataOfFrame(frameSize) && frame.group == group)
        return true;
    tellDamaged(frame, foundMark, headerSize, group, sequence);
    return false;
}

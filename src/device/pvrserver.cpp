// SERVER volumes: another server stores them as objects. A position names the object that contains the block, and the
// offset in it.
#include "device/pvr.h"
#include "kernel/bytes.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "session/signon/outbound.h"
#include "session/volumes/virtualvolume.h"

static constexpr const char* typeName = "SERVER";

// Gathers what the class says about reaching the other server. The `use` of the volume is not set
// here; openVolume() adds it, while the calls for volumes that are not open do without.
static VirtualVolumeName nameOn(const DevClass& devClass, const std::string& volume)
{
    VirtualVolumeName name{devClass.server, devClass.prefix, volume, devClass.name};
    name.retryMinutes = devClass.retryMinutes;
    name.retrySeconds = devClass.retrySeconds;
    name.restMinutes = devClass.mountRetentionMinutes;
    return name;
}

// ---- Reading and writing -------------------------------------------------------------------------------------------

namespace
{
// A volume on another server, read or written block by block. It keeps its own copy of the
// request, because readNext() changes the id in it. Results of the session go through answerOf(),
// and blocks that were read go through check().
class ServerVolume final : public PvrVolume
{
public:
    ServerVolume(const PvrRequest& request, VirtualVolumeName name)
        : request(request), written(request.written), volume(std::move(name))
    {
    }
    ServRc open();
    std::string position() const override;
    PvrRc seek(std::string_view position) override;
    PvrRc skip(std::uint64_t blocks) override;
    PvrRc write(std::span<std::byte> block) override;
    PvrRc read(std::span<std::byte> block) override;
    PvrRc readNext(std::span<std::byte> block, std::size_t& size) override;
    PvrRc flush() override;

private:
    PvrRc answerOf(ServRc rc) const;
    PvrRc check(std::span<const std::byte> block, PvrBlock& header) const;

    PvrRequest request;
    // Bytes on the volume, block headers included. It starts with what the request says was
    // written before, so that appending goes on counting towards the capacity.
    std::uint64_t written;
    VirtualVolume volume;
};
} // namespace

ServRc ServerVolume::open()
{
    using Mode = VirtualVolume::Mode;
    // Indexed by the number of the PvrMode, so the order here must follow that enum, and a new
    // mode needs an entry.
    static constexpr Mode modes[] = {Mode::read, Mode::append, Mode::create};
    return volume.open(modes[static_cast<int>(request.mode)]);
}

// The same failure means different things by mode: servNotFound is the end of the volume when
// reading, but pvrUnreachable when writing, as is every other failure of a write.
PvrRc ServerVolume::answerOf(ServRc rc) const
{
    if (!rc) return pvrOk;
    if (volume.isUnreachable() || rc == servRefused || request.mode != PvrMode::read) return pvrUnreachable;
    return rc == servNotFound ? pvrEndOfVolume : pvrIoError;
}

static PvrRc openVolume(const DevClass& devClass, const PvrRequest& request, std::unique_ptr<PvrVolume>& volume)
{
    VirtualVolumeName name = nameOn(devClass, request.name);
    name.use = request.use;
    auto opened = std::make_unique<ServerVolume>(request, std::move(name));
    if (const ServRc rc = opened->open()) return rc == servNotFound ? pvrNoVolume : pvrUnreachable;
    // Handed over only after a successful open; on failure the caller's pointer stays as it was.
    volume = std::move(opened);
    return pvrOk;
}

// A position: 2 bytes for its version, 2 unused, 8 for the object, 8 for the offset. Fixed, since databases hold it.
static constexpr std::size_t positionSize = 20;
// seek() refuses positions with another version, so changing this makes the stored ones unusable.
static constexpr std::uint16_t positionVersion = 1;

std::string ServerVolume::position() const
{
    const VirtualPlace place = volume.place();
    std::string text(positionSize, '\0');
    putBe16(text.data(), positionVersion);
    putBe64(&text[4], place.object);
    putBe64(&text[12], place.offset);
    return text;
}

// Tells how many objects are in use up to a position. An object with offset 0 has not begun and is
// not counted: object 3 at offset 0 gives 2, at offset 500 it gives 3.
std::uint64_t pvrServerObjects(std::string_view position)
{
    if (position.size() != positionSize) return 0;
    const bool hasBegun = be64(position.data() + 12) != 0;
    return be64(position.data() + 4) - !hasBegun;
}

PvrRc ServerVolume::seek(std::string_view position)
{
    // The size is tested first, which keeps the reads below within the string.
    if (position.size() != positionSize || be16(position.data()) != positionVersion) {
        outDiagf(HERE, "A position on volume %s is none.", request.name.c_str());
        return pvrWrongBlock;
    }
    return answerOf(volume.smServSetPos({be64(position.data() + 4), be64(position.data() + 12)}));
}

// Skips blocks, which must be full ones.
PvrRc ServerVolume::skip(std::uint64_t blocks)
{
    return answerOf(volume.smServSetPos(volume.place(), blocks * pvrBlockSize));
}

PvrRc ServerVolume::write(std::span<std::byte> block)
{
    // The capacity covers headers too. With 1000 bytes allowed and 900 written, a block of 100
    // still fits; one of 101 ends the volume and nothing of it is sent.
    if (written + block.size() > request.capacity) {
        outMsgf(END_OF_VOLUME, typeName, request.name);
        return pvrEndOfVolume;
    }
    const auto bytes = static_cast<std::uint32_t>(block.size() - pvrBlockHeader);
    // The header goes into the first bytes of the caller's buffer, which must have been left free
    // for it; `bytes` counts only the data behind it.
    pvrPutBlock(block.data(), {request.id, 0, bytes});
    written += block.size();
    return answerOf(volume.write(block));
}

PvrRc ServerVolume::check(std::span<const std::byte> block, PvrBlock& header) const
{
    // An id of 0 in the request means that the volume's id is not known yet, so any valid header
    // will do.
    if (pvrReadBlock(block.data(), header) && (!request.id || header.volume == request.id)) return pvrOk;
    const VirtualPlace place = volume.place();
    outDiagf(HERE, "Volume %s does not hold what was written at %llu:%llu.", request.name.c_str(),
             static_cast<unsigned long long>(place.object), static_cast<unsigned long long>(place.offset));
    return pvrWrongBlock;
}

PvrRc ServerVolume::read(std::span<std::byte> block)
{
    PvrBlock header;
    const PvrRc rc = answerOf(volume.read(block));
    // The caller expects a block at this place, so finding the end instead means that the contents
    // are wrong.
    if (rc) return rc == pvrEndOfVolume ? pvrWrongBlock : rc;
    if (const PvrRc wrong = check(block, header)) return wrong;
    return header.bytes == block.size() - pvrBlockHeader ? pvrOk : pvrWrongBlock;
}

// For callers that do not know the block's length: reads the header alone, then as many bytes as
// it names. With 500 in the header, `size` becomes pvrBlockHeader + 500.
PvrRc ServerVolume::readNext(std::span<std::byte> block, std::size_t& size)
{
    PvrBlock header;
    if (const PvrRc rc = answerOf(volume.read(block.first(pvrBlockHeader)))) return rc;
    if (const PvrRc wrong = check(block, header)) return wrong;
    // Must come before the second read, which would otherwise reach beyond the buffer.
    if (header.bytes > block.size() - pvrBlockHeader) return pvrWrongBlock;
    // From the first block on, all others must carry the same id, or check() rejects them.
    request.id = header.volume;
    size = pvrBlockHeader + header.bytes;
    return answerOf(volume.read(block.subspan(pvrBlockHeader, header.bytes)));
}

PvrRc ServerVolume::flush() { return answerOf(volume.endVirtualVolumeObject()); }

// ---- Volumes that are not open -------------------------------------------------------------------------------------

static std::string fullName(const DevClass&, const std::string& name) { return strUpper(name); }

// Waits for a new second, since names are made from the time.
static std::int64_t nextSecond()
{
    static PkMutex mutex("names of virtual volumes");
    static std::int64_t last GUARDED_BY(mutex);
    // Held during the wait as well, so that two threads cannot get the same second; callers queue,
    // and each may wait up to a second.
    const Locked lock(mutex);
    while (clockSeconds() == last) pkDelayThread(50);
    return last = clockSeconds();
}

static PvrRc makeScratch(const DevClass& devClass, std::uint32_t, const char* ending, std::string& name, PvrBegun&)
{
    static constexpr std::int64_t nineDigits = 1'000'000'000;
    for (bool isNew = false; !isNew;) {
        // The name ends in the last nine digits of the time: 1234567890 gives 234567890. These
        // come round again after 1,000,000,000 seconds, so the other server is asked whether the
        // name is new, and a taken one costs another second.
        name = fullName(devClass, devClass.server + ending + "." + std::to_string(nextSecond() % nineDigits));
        if (VirtualVolume(nameOn(devClass, name)).isNew(isNew) != servOk) return pvrUnreachable;
    }
    return pvrOk;
}

// Only tells whether the name is free, and never gives pvrOk: pvrNoVolume stands for a free name,
// pvrInUse for a taken one. The size is reported as 0.
static PvrRc measure(const DevClass& devClass, const std::string& name, std::uint64_t& bytes)
{
    bool isNew = false;
    bytes = 0;
    if (VirtualVolume(nameOn(devClass, name)).isNew(isNew) != servOk) return pvrUnreachable;
    return isNew ? pvrNoVolume : pvrInUse;
}

static void removeVolume(const DevClass& devClass, const std::string& name, bool)
{
    smDeleteVirtualVolumeSoon(nameOn(devClass, name));
}

static std::string_view attributes()
{
    // Built once and kept for the life of the program, since the returned view points into it.
    static const std::string record = [] {
        std::string made(56, '\0');
        putBe32(made.data(), 5);
        putBe32(made.data() + 16, 1);
        putBe32(made.data() + 24, 4);
        putBe32(made.data() + 32, 3);
        putBe32(made.data() + 36, 100);
        return made;
    }();
    return record;
}

// Filled by position, so the entries must keep the order of the fields in PvrTypeRow; a field put
// in between there shifts those behind it.
const PvrTypeRow pvrServerType{DeviceType::server, typeName, attributes, openVolume, makeScratch, measure, nullptr,
                               removeVolume,       fullName, nullptr,    nullptr,    true};

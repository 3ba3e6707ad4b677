/*
 * Stores each piece of an object as a clip on a Centera, with CenteraClip doing the transfer.
 * Writing makes a clip at the first block, and endPiece() completes it and returns the name that
 * seek() needs later. Reading opens the clip at the first block after a seek() or skip(), from the
 * offset collected so far. Blocks lose their headers on the way in, so offsets count only the data
 * behind the headers. The row at the end offers these functions to the server.
 */
#include "device/centera/pvrcentera.h"

#include "device/centera/spicentera.h"
#include "kernel/strings.h"
#include "output/outmsg.h"

static constexpr std::size_t placeSize = 4; // position() only returns zeros; endPiece() returns the clip's name

namespace
{
class CenteraVolume final : public PvrVolume
{
public:
    CenteraVolume(const DevClass& devClass, const PvrRequest& request) : devClass(devClass), request(request) {}
    std::string position() const override { return std::string(placeSize, '\0'); }
    PvrRc seek(std::string_view position) override;
    PvrRc skip(std::uint64_t blocks) override;
    PvrRc write(std::span<std::byte> block) override;
    PvrRc read(std::span<std::byte> block) override;
    PvrRc readNext(std::span<std::byte>, std::size_t&) override { return pvrFailed; }
    PvrRc flush() override { return pvrOk; } // a clip is safe when it has a name
    bool keepsPieces() const override { return true; }
    PvrRc endPiece(std::string& position) override;

private:
    const DevClass devClass;
    const PvrRequest request;
    std::string name{}; // the name of the clip that is read
    // In bytes without block headers; read() advances it only after a full block.
    std::uint64_t offset = 0;
    std::unique_ptr<CenteraClip> clip{};
};
} // namespace

PvrRc CenteraVolume::seek(std::string_view position)
{
    clip = nullptr;
    name = position;
    offset = 0;
    return pvrOk;
}

PvrRc CenteraVolume::skip(std::uint64_t blocks)
{
    clip = nullptr;
    // No data move here: the next read() opens the clip again at this offset.
    offset += blocks * (pvrBlockSize - pvrBlockHeader);
    return pvrOk;
}

// Writes blocks without headers.
PvrRc CenteraVolume::write(std::span<std::byte> block)
{
    if (!clip) {
        clip = std::make_unique<CenteraClip>();
        if (clip->create(devClass, request.keptDays) != spiOk) return pvrUnreachable;
    }
    return clip->write(block.subspan(pvrBlockHeader)) != spiOk ? pvrUnreachable : pvrOk;
}

PvrRc CenteraVolume::endPiece(std::string& position)
{
    // The clip is moved out first, so the next write() starts a new one even if finish() fails.
    // Without a write() before, there is no clip and the result is pvrUnreachable.
    const std::unique_ptr<CenteraClip> ended = std::move(clip);
    return ended && ended->finish(position) == spiOk ? pvrOk : pvrUnreachable;
}

PvrRc CenteraVolume::read(std::span<std::byte> block)
{
    if (!clip) {
        clip = std::make_unique<CenteraClip>();
        // Here spiAway comes only from a pool that cannot be opened; a failure after that, such as
        // a missing clip, is an I/O error.
        if (const SpiRc rc = clip->open(devClass, name, offset)) return rc == spiAway ? pvrUnreachable : pvrIoError;
    }
    // Too short: the clip ended inside the block.
    if (const SpiRc rc = clip->read(block.subspan(pvrBlockHeader)))
        return rc == spiTooShort ? pvrWrongBlock : pvrIoError;
    offset += block.size() - pvrBlockHeader;
    return pvrOk;
}

// ---- The row -------------------------------------------------------------------------------------------------------

static std::string_view attributes() { return {}; }

static PvrRc openVolume(const DevClass& devClass, const PvrRequest& request, std::unique_ptr<PvrVolume>& volume)
{
    volume = std::make_unique<CenteraVolume>(devClass, request);
    return pvrOk;
}

static PvrRc makeScratch(const DevClass&, std::uint32_t seed, const char* ending, std::string& name, PvrBegun&)
{
    if (std::string_view(ending) != ".BFS") {
        outDiagf(HERE, "Usage, %s, incorrect for centera devtype", ending);
        return pvrFailed;
    }
    // For example, seed 41 gives 0000002A.CNT.
    name = strFormat("%08X.CNT", seed + 1);
    return pvrOk;
}

// Refuses to define a volume: the server itself makes all volumes of this type.
static PvrRc measure(const DevClass&, const std::string&, std::uint64_t&) { return pvrFailed; }
static void removeVolume(const DevClass&, const std::string&, bool) {}
static std::string fullName(const DevClass&, const std::string& name) { return name; }

static std::uint64_t freeBytes(const DevClass& devClass)
{
    std::uint64_t capacity = 0, left = 0;
    // A failed query also counts as no free space.
    return spiCenteraGetUsage(devClass, capacity, left) != spiOk ? 0 : left;
}

static PvrRc forget(const DevClass& devClass, std::string_view position)
{
    // The position is the clip's name from endPiece().
    return spiCenteraDeleteClip(devClass, std::string(position)) != spiOk ? pvrFailed : pvrOk;
}

const PvrTypeRow pvrCenteraType{.type = DeviceType::centera,
                                .name = "CENTERA",
                                .attributes = attributes,
                                .open = openVolume,
                                .makeScratch = makeScratch,
                                .measure = measure,
                                .remove = removeVolume,
                                .fullName = fullName,
                                .freeBytes = freeBytes,
                                .forget = forget};

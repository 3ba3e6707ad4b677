// A client library for a Centera, which is a folder: the address of the device class. Each clip is a file, whose name
// has its retention in days. A file `stale` in the folder makes all open pools unusable once.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <list>
#include <mutex>
#include <string>

#include "device/centera/centeramodule.h"

namespace fs = std::filesystem;

namespace
{
struct Pool {
    std::string folder;
    bool isStale = false;
};
struct Clip { // open for writing or reading
    // The name stays empty until CENTERA_ClipWrite has given the clip its final file;
    // CENTERA_ClipClose relies on that to recognise an unfinished clip.
    std::string folder, name, file;
    unsigned days = 0;
};
const CenteraServices* server = nullptr;
// Counts both unfinished files and written clips, so two clips with equal content and retention
// still get different names.
std::uint64_t numbers = 0;
} // namespace

// The handles in info are plain addresses: info->pool is valid once CENTERA_PoolOpen has set it,
// info->clip from create or open until CENTERA_ClipClose deletes the clip.
static Pool& poolOf(CenteraInfo* info) { return *reinterpret_cast<Pool*>(info->pool); }
static Clip& clipOf(CenteraInfo* info) { return *reinterpret_cast<Clip*>(info->clip); }

static int fail(CenteraInfo* info, int code, const char* text)
{
    info->result = info->errorCode = code;
    std::snprintf(info->errorText, sizeof info->errorText, "%s", text);
    return code;
}

static bool isLost(CenteraInfo* info)
{
    Pool& pool = poolOf(info);
    // The test of isStale comes first, so a pool that is already lost leaves a new file in place.
    // The pool that finds the file removes it and stays lost, while one opened afterwards works
    // again.
    pool.isStale = pool.isStale || fs::remove(pool.folder + "/stale");
    if (pool.isStale) fail(info, centeraStaleReference, "wrong reference");
    return pool.isStale;
}

// The routines need C names and default visibility, so that they can be found by name in the
// shared library even if it is built with hidden symbols.
#define ROUTINE extern "C" __attribute__((visibility("default"))) int
#define NOTHING(name)                                                                                                  \
    ROUTINE name(CenteraInfo*) { return 0; }

extern "C" __attribute__((visibility("default"))) void CENTERA_Init(const CenteraServices* services)
{
    server = services;
    server->trace("The folder that stands for a Centera is ready.");
}

// ---- Pools ---------------------------------------------------------------------------------------------------------

ROUTINE CENTERA_PoolOpen(CenteraInfo* info)
{
    if (!fs::is_directory(info->addresses)) return fail(info, -1, "there is no such folder");
    static std::mutex mutex;
    static std::list<Pool> all; // closed ones stay, since others may still use them
    const std::lock_guard lock(mutex);
    info->pool = reinterpret_cast<std::uint64_t>(&all.emplace_back(Pool{info->addresses}));
    return 0;
}

ROUTINE CENTERA_PoolGetInfo(CenteraInfo* info)
{
    if (isLost(info)) return info->result;
    std::snprintf(info->cluster, sizeof info->cluster, "%s", fs::path(poolOf(info).folder).filename().c_str());
    std::snprintf(info->version, sizeof info->version, fs::exists(poolOf(info).folder + "/old") ? "1.2" : "3.1");
    info->capacity = 1ULL << 40;
    info->freeSpace = 1ULL << 39;
    return 0;
}

ROUTINE CENTERA_PoolGetCapabilities(CenteraInfo* info)
{
    info->capabilities = centeraNeededCapabilities;
    return 0;
}

NOTHING(CENTERA_PoolClose)
NOTHING(CENTERA_PoolSetIntOption)

// ---- Clips ---------------------------------------------------------------------------------------------------------

ROUTINE CENTERA_ClipCreateW(CenteraInfo* info)
{
    if (isLost(info)) return info->result;
    const std::string folder = poolOf(info).folder;
    const std::string file = folder + "/unfinished" + std::to_string(++numbers);
    info->clip = reinterpret_cast<std::uint64_t>(new Clip{folder, "", file, info->retentionDays});
    return 0;
}

ROUTINE CENTERA_ClipOpen(CenteraInfo* info)
{
    if (isLost(info)) return info->result;
    const std::string folder = poolOf(info).folder, file = folder + "/" + info->clipName;
    if (!fs::exists(file)) return fail(info, -2, "there is no such clip");
    info->clip = reinterpret_cast<std::uint64_t>(new Clip{folder, info->clipName, file});
    return 0;
}

static std::uint64_t hashOf(const std::string& file)
{
    std::ifstream in(file, std::ios::binary);
    std::uint64_t hash = 0xCBF29CE484222325;
    // The cast keeps bytes above 127 from being sign-extended before the XOR, and the unsigned
    // product simply wraps at 64 bits. An empty file gives the start value.
    for (char one = 0; in.get(one);) hash = (hash ^ static_cast<unsigned char>(one)) * 0x100000001B3;
    return hash;
}

ROUTINE CENTERA_ClipWrite(CenteraInfo* info)
{
    Clip& clip = clipOf(info);
    char name[64];
    // The name is the hash, a running number in hexadecimal and the days, so number 11 and 30 days
    // end it in -B-30. CENTERA_DeleteClip reads the days back from there. At most 44 characters
    // result, which fits.
    std::snprintf(name, sizeof name, "%016llX-%llX-%u", static_cast<unsigned long long>(hashOf(clip.file)),
                  static_cast<unsigned long long>(++numbers), clip.days);
    info->bytes = fs::file_size(clip.file);
    fs::rename(clip.file, clip.folder + "/" + name);
    clip.name = name;
    std::snprintf(info->clipName, sizeof info->clipName, "%s", name);
    return 0;
}

ROUTINE CENTERA_ClipClose(CenteraInfo* info)
{
    const Clip& clip = clipOf(info);
    // Without a name the clip was created but not written, so its unfinished file goes too. A clip
    // from CENTERA_ClipOpen has its name from the start and keeps its file.
    if (clip.name.empty()) fs::remove(clip.file);
    delete &clip;
    info->clip = 0;
    return 0;
}

ROUTINE CENTERA_ClipGetName(CenteraInfo* info)
{
    std::snprintf(info->clipName, sizeof info->clipName, "%s", clipOf(info).name.c_str());
    return 0;
}

ROUTINE CENTERA_DeleteClip(CenteraInfo* info)
{
    if (isLost(info)) return info->result;
    const std::string name = info->clipName;
    // The digits after the last dash are the retention: -30 is refused, -0 may be deleted. No age
    // is compared, so a clip with days does not expire. A name without a dash is read from its
    // start, as npos + 1 is 0.
    if (std::atoi(name.c_str() + name.rfind('-') + 1) > 0) return fail(info, -3, "it is still kept");
    return fs::remove(poolOf(info).folder + "/" + name) ? 0 : fail(info, -2, "there is no such clip");
}

// ---- Tags: below the top one there is only the blob ----------------------------------------------------------------

enum : std::uint64_t { topTag = 1, firstTag = 2, imageTag = 3 };

ROUTINE CENTERA_ClipGetTopTag(CenteraInfo* info)
{
    info->topTag = topTag;
    return 0;
}

ROUTINE CENTERA_TagCreateW(CenteraInfo* info)
{
    info->foundTag = imageTag;
    return 0;
}

ROUTINE CENTERA_TagGetFirstChild(CenteraInfo* info)
{
    info->tag = firstTag;
    return 0;
}

ROUTINE CENTERA_TagGetSibling(CenteraInfo* info)
{
    // A walk from the first child meets tag 2, named OTHER, then tag 3, named KVS_IMAGE, and then
    // 0 for the end, so a caller has to look at the names to find the image.
    info->siblingTag = info->tag == firstTag ? std::uint64_t{imageTag} : 0;
    return 0;
}

ROUTINE CENTERA_TagGetTagName(CenteraInfo* info)
{
    std::snprintf(info->tagName, sizeof info->tagName, "%s", info->tag == imageTag ? "KVS_IMAGE" : "OTHER");
    return 0;
}

NOTHING(CENTERA_TagClose)
NOTHING(CENTERA_StreamCreateGenericStream)
NOTHING(CENTERA_StreamGetInfo)
NOTHING(CENTERA_StreamClose)
NOTHING(CENTERA_GetNumTags)
NOTHING(CENTERA_GetTotalSize)

// ---- Blobs ---------------------------------------------------------------------------------------------------------

ROUTINE CENTERA_BlobWrite(CenteraInfo* info)
{
    std::ofstream out(clipOf(info).file, std::ios::binary);
    char* buffer = nullptr;
    std::uint32_t length = 0;
    // A length of 0 ends the data, as does a callback that returns nonzero. After a failed write
    // the loop still empties the buffers, and the stream's error shows up in flush() below.
    while (server->waitForFull(info->session) == 0 && server->nextBuffer(info->session, &buffer, &length) == 0 &&
           length) {
        out.write(buffer, length);
        server->tellEmpty(info->session);
    }
    return out.flush() ? 0 : fail(info, -4, "the folder is full");
}

static int readFrom(CenteraInfo* info, std::uint64_t offset)
{
    std::ifstream in(clipOf(info).file, std::ios::binary);
    in.seekg(static_cast<std::streamoff>(offset));
    char* buffer = nullptr;
    std::uint32_t length = 0;
    while (server->waitForEmpty(info->session) == 0 && server->nextBuffer(info->session, &buffer, &length) == 0 &&
           length) {
        in.read(buffer, length);
        server->tellFull(info->session, static_cast<std::uint32_t>(in.gcount()));
        server->switchBuffers(info->session);
        // A short read means the end of the file. With buffers of 100 bytes, a clip of 250 fills
        // them with 100, 100 and 50; one of 200 with 100, 100 and then 0.
        if (in.gcount() < static_cast<std::streamsize>(length)) break;
    }
    return 0;
}

ROUTINE CENTERA_BlobRead(CenteraInfo* info) { return readFrom(info, 0); }
ROUTINE CENTERA_BlobReadPartial(CenteraInfo* info) { return readFrom(info, info->offset); }

// Restores images, or single files from them. A differential image is restored on top of its full one.
#include <algorithm>
#include <map>

#include "inventory/imgroups.h"
#include "inventory/imvfs.h"
#include "messages/bitfile.h"
#include "nas/images/nasprocess.h"
#include "output/displayname.h"
#include "output/format.h"
#include "output/outmsg.h"

namespace
{
using Names = std::map<std::string, NasFile>; // by name, without "/" at either end

// Holds what bringBack() needs for one image. An empty `files` means two things: the whole image
// when no single files are wanted, otherwise that this image has nothing to give, and run() skips
// it.
struct Image {
    std::uint64_t id = 0;
    bool isKnown = false; // a table of contents has told which of the wanted files the image has
    // Starts as the wanted files as they were requested. A table of contents that could be read
    // replaces them by those found in it, with their numbers and positions.
    Names files{};
    std::string token{};
    std::uint32_t headerSize = 0;
    std::uint64_t size = 0;
};

class Restore final : public NasProcess
{
public:
    // The base class keeps a reference to `*what`, and this class then takes over the pointer. The
    // reference stays valid because moving the pointer leaves the object where it is.
    Restore(const NasWords& words, std::unique_ptr<const NasRestore> what)
        : NasProcess(*what, words, true), restore(std::move(what))
    {
    }
    std::string text() override;
    BfRc run() override;

private:
    [[nodiscard]] BfRc plan(std::vector<Image>& images);
    [[nodiscard]] BfRc takeChosen(std::vector<Image>& images);
    [[nodiscard]] static BfRc describe(Image& image);
    [[nodiscard]] BfRc look(Image& image);
    void lookForFiles(Image& image, std::uint64_t contents);
    [[nodiscard]] BfRc bringBack(const Image& image);

    const std::unique_ptr<const NasRestore> restore;
};
} // namespace

static bool isOfFiles(const NasRestore& restore) { return !restore.files.empty() || !restore.chosen.empty(); }

std::string Restore::text()
{
    const Message<Text, Text, Text, Text> status = isOfFiles(*restore) ? BF_RESTORE_NAS_SEL_BYTES_STATUS
                                                   : restore->delta    ? BF_RESTORE_NAS_DIFF_STATUS
                                                                       : BF_RESTORE_NAS_FULL_STATUS;
    return outGetMsgText(status, restore->nodeName, outDisplayName(restore->filespace), restore->place.path(),
                         outFmtNumber64(bytes));
}

// Brings names to the form of the keys in Names, so that names from a request and from a table of
// contents compare equal. "/vol/a/" has its first other character at 1 and its last at 5, which
// gives the 5 characters "vol/a". A name of slashes alone becomes empty.
static std::string withoutRoot(const std::string& name)
{
    const std::size_t begin = name.find_first_not_of('/'), last = name.find_last_not_of('/');
    return begin == name.npos ? "" : name.substr(begin, last + 1 - begin);
}

// Collects the matches in a list of its own, so that a failed read leaves the requested files in
// the image and `isKnown` false. If a name occurs twice in the table of contents, the later entry
// counts.
void Restore::lookForFiles(Image& image, std::uint64_t contents)
{
    Names found;
    const TocRc rc =
        tocReadToc(contents, restore->nodeName, restore->filespace, restore->out, [&](const TocFile& file) {
            const std::string name = withoutRoot(file.path + file.name);
            if (image.files.count(name)) found[name] = {name, file.isDirectory, file.number, file.position};
            return !isCancelled();
        });
    image.isKnown = !rc;
    if (image.isKnown) image.files = std::move(found);
}

BfRc Restore::describe(Image& image)
{
    TmTxn txn(HERE);
    StoredObject stored;
    ImRc rc = imGetObject(txn, image.id, stored);
    if (!rc) rc = imGetDependentAttribs(txn, image.id, image.token);
    image.headerSize = stored.headerSize.value_or(0);
    image.size = stored.size;
    return nasResultOf(rc);
}

BfRc Restore::look(Image& image)
{
    if (const BfRc rc = describe(image)) return rc;
    if (restore->files.empty()) return bfOk;
    for (const NasFile& file : restore->files) image.files[withoutRoot(file.name)] = file;
    // Stays 0 if the image has no table of contents, which is no failure: the image then keeps all
    // wanted files. The block closes the transaction before the table of contents is read.
    std::uint64_t contents = 0;
    {
        TmTxn txn(HERE);
        const ImGroupMember member{restore->node, restore->fs, image.id};
        const ImRc rc = imGetObjAttr(txn, member, ImObject::tableOfContents, contents);
        if (rc && rc != imNotFound) return nasResultOf(rc);
    }
    if (contents) lookForFiles(image, contents);
    return bfOk;
}

BfRc Restore::bringBack(const Image& image)
{
    NdmpRestore what;
    what.sourcePath = restore->source.path();
    what.targetPath = restore->place.path();
    // Tells the differential image by its id, since both kinds come through here.
    what.isDifferential = image.id == restore->delta;
    what.isSnapMirror = restore->isSnapMirror;
    what.token = image.token;
    what.headerSize = image.headerSize;
    for (const auto& [name, file] : image.files)
        what.names.push_back({name, file.number, file.position, file.position != tocNoPosition});
    what.progress = [this](std::uint64_t soFar) { return advance(soFar); };
    const BfRc rc = ndmpRestoreImage(storage, restore->mover, image.id, what);
    // A whole image counts with its recorded size once it is restored, whatever the last progress
    // call said. The next image counts on from there: after a full image of 500 bytes, progress of
    // 20 in the differential one shows 520.
    if (!rc && image.files.empty()) bytes = bytesBefore + image.size;
    bytesBefore = bytes;
    if (!rc) items += image.files.empty() ? 1 : image.files.size();
    return rc;
}

// Finds the images to restore, and their files.
BfRc Restore::plan(std::vector<Image>& images)
{
    // The order matters: run() restores from front to back, and the differential image must come
    // after the full one on which it builds.
    images.push_back({restore->base});
    if (restore->delta) images.push_back({restore->delta});
    for (Image& image : images)
        if (const BfRc rc = look(image)) return rc;
    // A file that the differential image has need not be taken from the full one too. Folders stay
    // in both lists. If file "a" and folder "d" are in both images, the full one gives only "d",
    // and the differential one "a" and "d". Without a differential image, front and back would be
    // the same image and lose its own files.
    if (images.back().isKnown && restore->delta)
        for (const auto& [name, file] : images.back().files)
            if (!file.isFolder) images.front().files.erase(name);
    // A file that no image has is reported, but does not stop the restore of the others. An image
    // without a readable table of contents still lists all wanted files, so nothing is reported
    // then.
    for (const NasFile& file : restore->files) {
        const auto has = [name = withoutRoot(file.name)](const Image& image) { return image.files.contains(name); };
        if (std::none_of(images.begin(), images.end(), has))
            outTextLogf(restore->out, BF_RESTORE_NAS_NO_FILE, outDisplayName(file.name), restore->nodeName,
                        outDisplayName(restore->filespace));
    }
    return bfOk;
}

// Here the request itself says which files to take from which image. No table of contents is read,
// so the numbers and positions are used as they were given.
BfRc Restore::takeChosen(std::vector<Image>& images)
{
    for (const auto& [id, files] : restore->chosen) {
        Image& image = images.emplace_back(Image{id});
        if (const BfRc rc = describe(image)) return rc;
        for (const NasFile& file : files) image.files[withoutRoot(file.name)] = file;
    }
    return bfOk;
}

BfRc Restore::run()
{
    std::vector<Image> images;
    if (const BfRc rc = restore->chosen.empty() ? plan(images) : takeChosen(images)) return rc;
    bool isAnythingThere = false, isAnythingLost = false;
    for (const Image& image : images) {
        if (isCancelled()) return bfCancelled;
        // Without this check bringBack() would take the empty list for a wish to restore the whole
        // image.
        if (image.files.empty() && isOfFiles(*restore)) continue;
        const BfRc rc = bringBack(image);
        // Lost files do not keep the remaining images from being restored; another failure ends
        // the run at once.
        if (rc && rc != bfFilesLost) return rc;
        isAnythingThere |= !rc;
        isAnythingLost |= rc == bfFilesLost;
    }
    // One image with lost files decides the result, even if another was restored completely.
    // bfNotFound means that each image was skipped.
    return isAnythingLost ? bfSinkFailed : isAnythingThere ? bfOk : bfNotFound;
}

// `place` is first set to the name itself, so it is usable when no virtual file space is found,
// though the return code is not imOk. For a virtual one on "/vol" with the path "dir/", it becomes
// "/vol" and "/dir".
ImRc nasFindPlace(TmTxnDesc* txn, std::uint32_t node, const std::string& name, NasPlace& place)
{
    VirtualFilespace vfs;
    place = {name};
    if (const ImRc rc = getVFSEntry(txn, node, name, vfs)) return rc;
    place = {vfs.fsName, "/" + withoutRoot(vfs.path)};
    return imOk;
}

BfRc nasBegin(NasRestore restore, NasProcessPointer& process)
{
    static constexpr NasWords full{"NAS Restore", BF_RESTORE_NAS_FULL, BF_RESTORE_NAS_FULL_STARTED},
        differential{"NAS Restore", BF_RESTORE_NAS_DIFF, BF_RESTORE_NAS_DIFF_STARTED},
        files{"NAS Restore", BF_RESTORE_NAS_SEL, BF_RESTORE_NAS_SEL_STARTED},
        mirror{"NAS SnapMirror Restore", BF_NASSMT_RESTORE, BF_NASSMT_RESTORE_STARTED};
    // Must be chosen before `restore` is moved away below. The order of the cases decides: a
    // SnapMirror restore goes before one of files, and that before a differential one.
    const NasWords& words = restore.isSnapMirror ? mirror
                            : isOfFiles(restore) ? files
                            : restore.delta      ? differential
                                                 : full;
    process = std::make_shared<Restore>(words, std::make_unique<const NasRestore>(std::move(restore)));
    return process->begin(process);
}

// BACKUP NODE: makes images of filespaces, each in a process of its own.
#include <algorithm>

#include "admin/fsnames.h"
#include "admin/images/filers.h"
#include "inventory/imfs.h"
#include "kernel/strings.h"
#include "kernel/unicode.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/command.h"
#include "messages/node.h"
#include "messages/policy.h"
#include "policy/pmtables.h"
#include "policy/policy.h"

namespace
{
struct Operands {
    std::string node{}, names{}, className{};
    // Unset when MODE isn't given, which checkMirror must tell apart from an explicit
    // DIFFERENTIAL.
    std::optional<bool> isFull{};
    bool isSnapMirror = false, waits = false;
    NasToc toc = NasToc::preferred;
};
// One image to make. addNamed and addSystem fill in the name, place and file system; `fs` stays 0
// until registerFilespace has found or created the filespace, which must happen before backUp uses
// it.
struct Wanted {
    std::string name{};
    // An empty folder means the whole file system; otherwise this is a virtual filespace, a folder
    // below `fileSystem`.
    NasPlace place{};
    FilerFileSystem system{};
    std::uint32_t fs = 0;
};
} // namespace

static AdmRc readOperands(AdmCmdDesc& cmd, Operands& operands)
{
    if (const AdmRc rc = admOperands(
            cmd, 1, {aName(operands.node), aText(operands.names, SIZE_MAX)},
            {{"MGMTCLASS", aName(operands.className, pmLongestName), PM_INV_MC_NAME},
             {"MODE", aWord<bool>(operands.isFull, {{"FULL", 4, true}, {"DIFFERENTIAL", 4, false}})},
             {"WAIT", aYesNo(operands.waits)},
             {"TOC",
              aWord<NasToc>(operands.toc,
                            {{"YES", 1, NasToc::yes}, {"PREFERRED", 1, NasToc::preferred}, {"NO", 1, NasToc::no}})},
             {"TYPE", aMirrorType(operands.isSnapMirror)}}))
        return rc;
    return admMayWait(cmd, operands.waits);
}

// ---- File systems --------------------------------------------------------------------------------------------------

// Renames a virtual filespace that has the name of one of the file server's file systems.
static AdmRc renameMapping(const AdmCmdDesc& cmd, const AdmFilerNode& node, const NasFiler& filer,
                           const std::string& name)
{
    // The new name must not match another file system of the filer, or the same conflict would
    // come back.
    std::set<std::string> taken;
    std::string newName;
    for (const FilerFileSystem& system : filer.systems) taken.insert(system.name);
    outTextf(cmd.out, ADM_VFS_NAME_CONFLICT_WARN, cmd.name, name);
    if (const ImRc rc = imAutoRenameVirtualFSMapping(node.open.id, name, taken, newName)) return admReplyIm(cmd, rc);
    return admTell(cmd, RC_OK, NAS_VFS_RENAME_FS, cmd.name, name, node.name, newName);
}

// Adds one image unless its name is already on the list, so naming a filespace twice makes a
// single image. A restricted file system is refused, also when it only lies below a virtual
// filespace.
static AdmRc addSystem(const AdmCmdDesc& cmd, const FilerFileSystem& system, Wanted one, std::vector<Wanted>& wanted)
{
    if (system.isRestricted) return admRefuse(cmd, RC_SYNTAX, ADM_NASFS_RESTRICT_ERR, system.name);
    one.system = system;
    const auto isSame = [&one](const Wanted& other) { return other.name == one.name; };
    if (std::none_of(wanted.begin(), wanted.end(), isSame)) wanted.push_back(std::move(one));
    return RC_OK;
}

// Finds out whether a name means a file system of the filer or a virtual filespace. The file
// system wins if both exist, and the virtual filespace is then renamed out of the way.
static AdmRc addNamed(const AdmCmdDesc& cmd, const AdmFilerNode& node, const NasFiler& filer, const std::string& name,
                      bool isSnapMirror, std::vector<Wanted>& wanted)
{
    Wanted one{name};
    // The temporary transaction ends with this statement, so it is no longer open when
    // renameMapping changes the mapping.
    const ImRc missing = nasFindPlace(TmTxn(HERE), node.open.id, name, one.place);
    if (missing && missing != imNotFound) return admReplyIm(cmd, missing);
    if (const FilerFileSystem* const system = filer.find(name)) {
        // Replaces the place that the virtual filespace may have supplied with the whole file
        // system.
        one.place = {name};
        if (!missing)
            if (const AdmRc rc = renameMapping(cmd, node, filer, name)) return rc;
        return addSystem(cmd, *system, std::move(one), wanted);
    }
    if (missing) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, name);
    // A mirror image copies a whole file system, so virtual filespaces are out.
    if (isSnapMirror) return admRefuse(cmd, RC_INVALIDUSE, ADM_NASSMT_NOVFS);
    // The mapping comes from the server's own records, so the file system it points to may be
    // absent from what the filer reports.
    const FilerFileSystem* const below = filer.find(one.place.fileSystem);
    if (!below) return admRefuse(cmd, RC_NOTFOUND, ADM_VFS_BACKUP_FSNOTDEFINED, one.place.fileSystem, node.name);
    return addSystem(cmd, *below, std::move(one), wanted);
}

static AdmRc choose(const AdmCmdDesc& cmd, const AdmFilerNode& node, const NasFiler& filer, const Operands& operands,
                    std::vector<Wanted>& wanted)
{
    std::vector<std::string> names;
    // Without names, all unrestricted file systems are taken. Restricted ones are passed over
    // quietly here, whereas naming one makes addSystem refuse the command.
    if (operands.names.empty())
        for (const FilerFileSystem& system : filer.systems)
            if (!system.isRestricted) names.push_back(system.name);
    std::string_view rest = operands.names;
    for (std::string_view name; strNextCommaItem(rest, name);) names.emplace_back(name);
    for (const std::string& name : names)
        if (const AdmRc rc = addNamed(cmd, node, filer, name, operands.isSnapMirror, wanted)) return rc;
    // Reached with an empty list when no names were given and the filer has no unrestricted file
    // system.
    return wanted.empty() ? admRefuse(cmd, RC_ERROR, ADM_CMD_FAILED_SEE_PREV) : RC_OK;
}

// Fits the operands to a mirror image, which is full and has no table of contents. It changes
// `operands`, so it must run before findPolicy reads `toc` and before `isFull` is copied to the
// backup.
static AdmRc checkMirror(const AdmCmdDesc& cmd, const NasFiler& filer, Operands& operands)
{
    if (!operands.isSnapMirror) return RC_OK;
    if (!filer.info.canSnapMirror) return admRefuse(cmd, RC_INVALIDUSE, ADM_NASSMT_NOSUPPORT, filer.mover->name);
    // An unset optional isn't equal to false, so only an explicit MODE=DIFFERENTIAL is refused. A
    // missing MODE becomes full below.
    if (operands.isFull == false) return admRefuse(cmd, RC_SYNTAX, ADM_NASSMT_DIFFMSG);
    if (operands.toc == NasToc::yes) return admRefuse(cmd, RC_SYNTAX, ADM_NASSMT_TOCMSG);
    // PREFERRED is also the default, so it gets a message instead of a refusal.
    if (operands.toc == NasToc::preferred) outTextf(cmd.out, ADM_NASSMT_DISABLETOC, cmd.name);
    operands.toc = NasToc::no;
    operands.isFull = true;
    return RC_OK;
}

// ---- Node and policy -----------------------------------------------------------------------------------------------

static std::string typeOf(const Wanted& one)
{
    static constexpr std::string_view mark = " (VFS)";
    if (one.place.folder.empty()) return one.system.type.substr(0, imLongestFsType);
    // Cuts the type by the 6 characters of the mark before adding it, so the mark stays complete
    // and the result keeps within imLongestFsType.
    return one.system.type.substr(0, imLongestFsType - mark.size()) + std::string(mark);
}

// Brings the filespace up to date or creates it, and leaves its id in `one.fs`. The steps share
// `rc`, so each update runs only if the ones before it succeeded, and imNoFs leads to the
// creation.
static ImRc registerFilespace(TmTxnDesc* txn, std::uint32_t node, Wanted& one)
{
    // The explicit length is needed because the text contains zero bytes; without it the view
    // would end at the first of them, after 7 characters.
    static constexpr std::string_view info{"3333333\0\4\30\55\3\0\0\0\0", 16}; // fixed: read by clients
    const bool isWhole = one.place.folder.empty(), isUnicode = hasUnicodeTag(one.name);
    ImRc rc = imGetFsId(txn, node, one.name, one.fs);
    if (!rc) rc = imUpdateFsCapacity(txn, node, one.fs, one.system.capacity);
    // The occupancy describes the whole file system, so it isn't written to an existing virtual
    // filespace. A zero leaves the stored value alone.
    if (!rc && isWhole && one.system.occupancy) rc = imUpdateFsOccupancy(txn, node, one.fs, one.system.occupancy);
    if (rc == imNoFs) {
        Filespace fs{node, 0, one.name, typeOf(one), std::string(info)};
        fs.delimiter = '/';
        fs.nameCode = isUnicode ? imUnicodeFs : 0;
        fs.capacity = one.system.capacity;
        fs.occupancy = one.system.occupancy;
        rc = imAddFs(txn, fs);
        // The filespace was set up with id 0; imAddFs puts the new id into `fs`.
        one.fs = fs.id;
    }
    // New and existing filespaces alike get their backup start recorded.
    return rc ? rc : imUpdateFsBackupStart(txn, node, one.fs);
}

// Copies what the backup needs from the node's active policy: domain, management class, copy group
// and pool. Then it settles whether a table of contents is made, from the operand and from whether
// the class has a destination for it.
static AdmRc findPolicy(const AdmCmdDesc& cmd, const Operands& operands, NasBackup& backup)
{
    const PolicyPointer policy = pmOpenDomain(backup.node);
    if (!policy || !policy->isActivated()) return admRefuse(cmd, RC_ERROR, ADM_CMD_FAILED);
    // Without MGMTCLASS the domain's default class is used.
    const PolicyClass* const found =
        operands.className.empty() ? policy->findClass(pmDefaultClass) : policy->findClass(operands.className);
    if (!found) return admRefuse(cmd, RC_SYNTAX, PM_INV_MC_NAME, operands.className);
    backup.domain = policy->name;
    backup.className = found->name;
    backup.managementClass = found->id;
    if (!found->backup)
        return admRefuse(cmd, RC_NOTFOUND, PM_BACKUP_COPYGROUP_NOT_DEFINED, "STANDARD", policy->name,
                         policy->activatedSet, found->name);
    backup.copyGroup = found->backup->id;
    backup.pool = found->backup->pool;
    backup.toc = operands.toc;
    if (backup.toc == NasToc::no) return RC_OK;
    if (tocFindDestination(backup.node, found->name, backup.contents) == TocPolicy::found) return RC_OK;
    // Without a destination, YES fails the command, while PREFERRED gives a warning and goes on
    // without a table of contents.
    if (backup.toc == NasToc::yes) return admRefuse(cmd, RC_INVDEST, ADM_NO_TOCDEST_FAIL);
    outTextf(cmd.out, ADM_NO_TOCDEST_WARN, cmd.name);
    backup.toc = NasToc::no;
    return RC_OK;
}

// ---- The processes -------------------------------------------------------------------------------------------------

// The command's return code is the highest return code of its processes, as for routed commands.
static AdmRc backUp(const AdmCmdDesc& cmd, const NasBackup& like, const std::vector<Wanted>& all, bool waits)
{
    // Holds the processes that did start, each with its own backup, which is needed again to
    // report the result.
    std::vector<std::pair<NasBackup, NasProcessPointer>> begun;
    AdmRc result = RC_OK;
    for (const Wanted& one : all) {
        NasBackup backup = like;
        NasProcessPointer process;
        backup.fs = one.fs;
        backup.filespace = one.name;
        backup.place = one.place;
        backup.occupancy = one.system.occupancy;
        const AdmRc failed = admTellImage(cmd, nasBegin(backup, process), backup, backup.pool);
        result = std::max(result, failed);
        // A process that can't begin doesn't keep the others from starting, but its return code
        // still counts in the result.
        if (failed) continue;
        outTextf(cmd.out, ADM_PROCESS_STARTED, cmd.name, nasNumberOf(*process));
        begun.emplace_back(std::move(backup), std::move(process));
    }
    // Waiting starts only after all processes have begun, so they can run side by side. Without
    // WAIT the result covers just the starts.
    for (const auto& [backup, process] : begun)
        if (waits) result = std::max(result, admTellImage(cmd, nasWait(*process), backup, backup.pool));
    return result;
}

// Gathers everything about the node, filer, filespaces and policy before it registers a filespace
// or starts a process, so that most refusals come before that.
static AdmRc backupNode(AdmCmdDesc& cmd)
{
    Operands operands;
    AdmFilerNode node;
    NasFiler filer;
    std::vector<Wanted> wanted;
    if (const AdmRc rc = readOperands(cmd, operands)) return rc;
    if (const AdmRc rc = admOpenFilerNode(cmd, operands.node, node)) return rc;
    NasBackup backup;
    backup.node = node.open.id;
    backup.nodeName = backup.mover = node.name;
    backup.administrator = cmd.administrator;
    if (const AdmRc rc = admAskFiler(cmd, node.name, filer)) return rc;
    if (const AdmRc rc = checkMirror(cmd, filer, operands)) return rc;
    if (const AdmRc rc = choose(cmd, node, filer, operands, wanted)) return rc;
    if (const AdmRc rc = findPolicy(cmd, operands, backup)) return rc;
    // Without MODE the image is differential, unless checkMirror has made it full.
    backup.isFull = operands.isFull.value_or(false);
    backup.isSnapMirror = operands.isSnapMirror;
    // A process that isn't waited for can outlive the command, so it must not write to the
    // command's output.
    backup.out = operands.waits ? cmd.out : nullptr;
    // Registers the filespaces and notes the filer in one change. This has to succeed before
    // backUp, which copies the filespace ids set here.
    if (const AdmRc rc = admChange(cmd, [&](AdmChange& change) {
            ImRc failed = imOk;
            for (Wanted& one : wanted)
                if (!failed) failed = registerFilespace(change, backup.node, one);
            return failed ? admReplyIm(cmd, failed) : admReply(cmd, admNoteFiler(change, node.name, filer));
        }))
        return rc;
    return backUp(cmd, backup, wanted, operands.waits);
}

static const AdmCommands commands{{"BACKUP NODE", backupNode}};

// Finds changes of backups between two dates. For each type, the inactive versions are read first, and then the active
// ones.
#include "inventory/imbackupscan.h"

#include <algorithm>

#include "accounts/node.h"
#include "inventory/imgroups.h"
#include "kernel/pattern.h"
#include "messages/inventory.h"
#include "output/outmsg.h"

ImBackupScan::ImBackupScan(TmTxnDesc* txn, ImReader reader, ImChangesWanted wanted)
    : txn(txn), reader(std::move(reader)), wanted(std::move(wanted)), types(imTypesOf(this->wanted.types))
{
    std::reverse(types.begin(), types.end());
}

// ---- The begin -----------------------------------------------------------------------------------------------------

static bool isWhole(const AccessRule& rule, char delimiter)
{
    const std::string any(1, anyCharacters);
    return rule.owner.empty() && rule.low == any && (rule.high == any || rule.high == delimiter + any + delimiter);
}

ImRc ImBackupScan::checkReader() const
{
    if (!reader.owner.empty()) return imNotAuthorized;
    if (reader.node == wanted.node) return imOk;
    char delimiter;
    std::vector<AccessRule> rules;
    if (const ImRc rc = imGetFsDirDelimiter(txn, wanted.node, wanted.fs, delimiter)) return rc;
    if (const ImRc rc =
            imGetRulesFor(txn, reader, {.node = wanted.node, .fs = wanted.fs, .copy = ImCopy::backup}, rules))
        return rc;
    const auto isEnough = [delimiter](const AccessRule& rule) { return isWhole(rule, delimiter); };
    return std::any_of(rules.begin(), rules.end(), isEnough) ? imOk : imNotAuthorized;
}

ImRc ImBackupScan::begin()
{
    if (const ImRc rc = checkReader()) return rc;
    if (imIsFsHidden(wanted.node, wanted.fs)) return imEnd;
    locked.emplace(txn, wanted.node, wanted.fs, LockMode::shared);
    if (*locked) return imOk;
    locked.reset();
    outMsgf(IM_OP_LOCK_CONFLICT, "Query Backup", admNodeNameForId(wanted.node));
    return imLockConflict;
}

// ---- Reading -------------------------------------------------------------------------------------------------------

ImRc ImBackupScan::openNext()
{
    if (state == ImState::inactive) {
        state = ImState::active;
    } else {
        hasEnded = types.empty();
        if (hasEnded) return imEnd;
        state = ImState::inactive;
        type = types.back();
        types.pop_back();
    }
    const std::array<TbColValue, 4> key{wanted.node, wanted.fs, tbfield::get(state), tbfield::get(type)};
    if (const ImRc rc = rows.open(txn, {key, key})) return rc;
    const ImRc rc = rows.next(ahead);
    return rc == imEnd ? imOk : rc;
}

ImRc ImBackupScan::next()
{
    if (!locked)
        if (const ImRc rc = begin()) return rc;
    for (;;) {
        while (!ahead)
            if (const ImRc rc = openNext()) return rc;
        const ImRc rc = state == ImState::inactive ? nextOfInactive() : nextOfActive();
        if (rc != imEnd) return rc;
    }
}

bool ImBackupScan::pause()
{
    if (hasEnded) locked.reset();
    return !locked;
}

static bool isCurrent(const BackupObject& version, const Date& then)
{
    return version.inserted <= then && version.end() > then;
}

bool ImBackupScan::isNew(const BackupObject& version) const
{
    return wanted.stored && version.inserted >= wanted.from && isCurrent(version, wanted.to);
}

ImRc ImBackupScan::nextOfActive()
{
    while (ahead) {
        const bool isWanted = imGetGroupMap(*ahead) != imWasGrouped && isNew(*ahead);
        if (isWanted) found = *ahead;
        const ImRc rc = rows.next(ahead);
        if (rc && rc != imEnd) return rc;
        if (isWanted) return imOk;
    }
    return imEnd;
}

ImRc ImBackupScan::nextOfInactive()
{
    while (ahead) {
        bool isGone;
        if (const ImRc rc = readVersions(isGone)) return rc;
        if (found.id) return imOk;
        if (!isGone || !wanted.removed) continue;
        bool isBack;
        if (const ImRc rc = hasActiveVersion(isBack)) return rc;
        if (!isBack) return imOk;
    }
    return imEnd;
}

// Reads all inactive versions of a name. `found` is the new version, if there is one, and otherwise only has the names.
ImRc ImBackupScan::readVersions(bool& isGone)
{
    found = {wanted.node, wanted.fs, state, type, ahead->high, ahead->low, ahead->copyGroup};
    bool wasThere = false, isThere = false;
    ImRc rc = imOk;
    for (; !rc && ahead->high == found.high && ahead->low == found.low; rc = rows.next(ahead)) {
        if (imGetGroupMap(*ahead) == imWasGrouped) continue;
        wasThere |= isCurrent(*ahead, wanted.from);
        isThere |= isCurrent(*ahead, wanted.to);
        if (isNew(*ahead)) found = *ahead;
    }
    isGone = wasThere && !isThere;
    return rc == imEnd ? imOk : rc;
}

ImRc ImBackupScan::hasActiveVersion(bool& has)
{
    BackupObject active = found;
    ImRc rc = imResolveLongName(txn, active.node, active.fs, active.high, active.low);
    if (!rc) rc = imGetActiveBackupRow(txn, active);
    has = !rc && isCurrent(active, wanted.to);
    return rc == imNoActive ? imOk : rc;
}

// The tree of long names. A high-level name is cut into parts of equal length, except the last one, which is shorter
// and may be empty; the low-level name is the next part.
#include "inventory/imlongname.h"

#include "inventory/im_private.h"
#include "inventory/imids.h"
#include "kernel/strings.h"
#include "kernel/unicode.h"
#include "output/trace.h"

static constexpr std::size_t partSize = imLongestHighName; // fixed: stored

ImRc imOpenNameTree(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, ImNameTree& tree)
{
    tree = {nullptr, nullptr, node, fs};
    if (const ImRc rc = imTableRc(HERE, tbShare(txn, nameParts.name, tree.parts))) return rc;
    return imTableRc(HERE, tbShare(txn, namePartsById.name, tree.partsById));
}

ImRc imHasLongNames(const ImNameTree& tree, bool& has)
{
    NamePart part;
    const TbRc rc = nameParts.first(*tree.parts, part, tree.node, tree.fs);
    has = rc == tbOk;
    return imTableRc(HERE, rc, imOk);
}

// ---- References ----------------------------------------------------------------------------------------------------

std::uint64_t imNameIdOf(std::string_view low) { return aToInt64(withoutUnicodeTag(low)); }

void imMakeReference(std::uint64_t id, std::string& high, std::string& low)
{
    const auto replace = [](std::string& name, std::string reference) {
        if (hasUnicodeTag(name)) reference += unicodeTag;
        name = std::move(reference);
    };
    replace(high, imLongNameMark);
    replace(low, std::to_string(id));
}

// ---- Storing names -------------------------------------------------------------------------------------------------

std::vector<std::string> imPartsOfName(std::string_view high)
{
    std::vector<std::string> parts;
    for (std::size_t at = 0; at <= high.size(); at += partSize) parts.emplace_back(high.substr(at, partSize));
    return parts;
}

static ImRc insertPart(const ImNameTree& tree, const NamePart& part)
{
    return imTableRc(HERE, nameParts.insert(*tree.parts, part));
}

static ImRc insertNewPart(const ImNameTree& tree, NamePart& part)
{
    for (TbRc rc = tbExists; rc;) { // an id from an older release may be in use
        if (const ImRc failed = imAssignObjId(part.id)) return failed;
        rc = namePartsById.insert(*tree.partsById, {tree.node, tree.fs, part.id, part.parent, part.text});
        if (rc && rc != tbExists) return imTableRc(HERE, rc);
    }
    part.uses = 0;
    return insertPart(tree, part);
}

// Follows the parts down the tree to the last one. Without `inserts`, a missing part leads to imNotFound.
static ImRc findParts(const ImNameTree& tree, std::vector<std::string> parts, bool inserts, NamePart& last)
{
    last = {tree.node, tree.fs};
    for (std::string& text : parts) {
        last.parent = last.id;
        last.text = std::move(text);
        const TbRc rc = nameParts.fetch(*tree.parts, last);
        if (rc == tbNotFound && !inserts) return imNotFound;
        if (const ImRc failed = rc == tbNotFound ? insertNewPart(tree, last) : imTableRc(HERE, rc)) return failed;
    }
    return imOk;
}

static ImRc findName(const ImNameTree& tree, std::string_view high, std::string_view low, bool inserts, NamePart& last)
{
    std::vector<std::string> parts = imPartsOfName(high);
    parts.emplace_back(low);
    return findParts(tree, std::move(parts), inserts, last);
}

static ImRc writeUses(const ImNameTree& tree, const NamePart& part)
{
    return imTableRc(HERE, nameParts.update(*tree.parts, part, &NamePart::uses));
}

ImRc imInsertLongNameTemp(const ImNameTree& tree, std::string& high, std::string& low)
{
    if (!imIsLongName(high)) return imOk;
    NamePart last;
    if (const ImRc rc = findName(tree, high, low, true, last)) return rc;
    last.uses++;
    TRACE(IMNAMES, "Name %s has %llu uses.", smFormatId(last.id).c_str(), static_cast<unsigned long long>(last.uses));
    if (const ImRc rc = writeUses(tree, last)) return rc;
    imMakeReference(last.id, high, low);
    return imOk;
}

ImRc imInsertLongName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::string& high, std::string& low)
{
    if (!imIsLongName(high)) return imOk;
    ImTxn* const part = imParticipate(txn);
    if (!part) return imNoMemory;
    ImNameTree tree;
    if (imLockFs(txn, node, fs, LockMode::exclusive) != imOk) return imLockConflict;
    if (const ImRc rc = imOpenNameTree(txn, node, fs, tree)) return rc;
    part->longNamesIn.insert({node, fs});
    return imInsertLongNameTemp(tree, high, low);
}

ImRc imResolveLongName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::string& high, std::string& low)
{
    if (!imIsLongName(high)) return imOk;
    const ImFsLocked locked(txn, node, fs);
    if (!locked) return imLockConflict;
    ImNameTree tree;
    NamePart last;
    if (const ImRc rc = imOpenNameTree(txn, node, fs, tree)) return rc;
    if (const ImRc rc = findName(tree, high, low, false, last)) return rc;
    if (!last.uses) return imNotFound;
    imMakeReference(last.id, high, low);
    return imOk;
}

// ---- Reading names -------------------------------------------------------------------------------------------------

static ImRc fetchById(const ImNameTree& tree, std::uint64_t id, NamePartById& part)
{
    part = {tree.node, tree.fs, id};
    return imTableRc(HERE, namePartsById.fetch(*tree.partsById, part), imNotFound);
}

// The texts from the top of the tree down to this part.
static ImRc fetchTexts(const ImNameTree& tree, std::uint64_t id, std::vector<std::string>& texts)
{
    NamePartById part{.parent = id};
    do {
        if (const ImRc rc = fetchById(tree, part.parent, part)) return rc;
        texts.push_back(std::move(part.text));
    } while (part.parent);
    std::reverse(texts.begin(), texts.end());
    return imOk;
}

// The names whose last part has this id.
static ImRc nameOfPart(const ImNameTree& tree, std::uint64_t id, std::string& high, std::string& low)
{
    std::vector<std::string> texts;
    if (const ImRc rc = fetchTexts(tree, id, texts)) return rc;
    low = std::move(texts.back());
    texts.pop_back();
    high.clear();
    for (const std::string& text : texts) high += text;
    return imOk;
}

ImRc imFetchLongNameTemp(const ImNameTree& tree, std::string& high, std::string& low)
{
    return imIsLongNameReference(high) ? nameOfPart(tree, imNameIdOf(low), high, low) : imOk;
}

ImRc imFetchLongName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::string& high, std::string& low)
{
    if (!imIsLongNameReference(high)) return imOk;
    ImNameTree tree;
    if (const ImRc rc = imOpenNameTree(txn, node, fs, tree)) return rc;
    return imFetchLongNameTemp(tree, high, low);
}

// ---- Deleting names ------------------------------------------------------------------------------------------------

static ImRc fetchPart(const ImNameTree& tree, std::uint64_t id, NamePart& part)
{
    NamePartById byId;
    if (const ImRc rc = fetchById(tree, id, byId)) return rc;
    part = {tree.node, tree.fs, byId.parent, std::move(byId.text)};
    return imTableRc(HERE, nameParts.fetch(*tree.parts, part));
}

static ImRc isUsed(const ImNameTree& tree, const NamePart& part, bool& is)
{
    NamePart child;
    const TbRc rc = part.uses ? tbOk : nameParts.first(*tree.parts, child, tree.node, tree.fs, part.id);
    is = rc == tbOk;
    return imTableRc(HERE, rc, imOk);
}

static ImRc removePart(const ImNameTree& tree, const NamePart& part)
{
    if (const ImRc rc = imTableRc(HERE, nameParts.remove(*tree.parts, part))) return rc;
    return imTableRc(HERE, namePartsById.remove(*tree.partsById, {tree.node, tree.fs, part.id}));
}

static ImRc removeUse(const ImNameTree& tree, std::uint64_t id)
{
    NamePart part;
    if (const ImRc rc = fetchPart(tree, id, part)) return rc;
    if (part.uses) part.uses--;
    if (const ImRc rc = writeUses(tree, part)) return rc;
    for (;;) {
        bool isStillUsed;
        if (const ImRc rc = isUsed(tree, part, isStillUsed)) return rc;
        if (isStillUsed) return imOk;
        if (const ImRc rc = removePart(tree, part)) return rc;
        if (!part.parent) return imOk;
        if (const ImRc rc = fetchPart(tree, part.parent, part)) return rc == imNotFound ? imOk : rc;
    }
}

ImRc imDeleteLongName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::string_view high, std::string_view low)
{
    if (!imIsLongNameReference(high)) return imOk;
    ImNameTree tree;
    if (imLockFs(txn, node, fs, LockMode::exclusive) != imOk) return imLockConflict;
    if (const ImRc rc = imOpenNameTree(txn, node, fs, tree)) return rc;
    return removeUse(tree, imNameIdOf(low));
}

// ---- Names of older releases ---------------------------------------------------------------------------------------

// Joins the parts of a name from an older release. If the name begins with a delimiter, the delimiter is the first
// part. Each directory is a part without delimiters. In Unicode names, each part has the Unicode tag.
static StoredNames joinDirectories(const std::vector<std::string>& texts, char delimiter)
{
    const std::string tag(hasUnicodeTag(texts.back()) ? unicodeTag : "");
    if (texts.size() == 1) return {texts[0], tag};
    const std::string_view top = withoutUnicodeTag(texts[0]);
    std::string high(top);
    if (top.size() == 1)
        delimiter = top[0];
    else
        high += delimiter;
    for (std::size_t i = 1; i + 1 < texts.size(); i++) high.append(withoutUnicodeTag(texts[i])) += delimiter;
    return {high + tag, texts.back()};
}

static ImRc fetchOrRestore(const ImNameTree& tree, std::uint64_t id, NamePart& part)
{
    NamePartById byId;
    if (const ImRc rc = fetchById(tree, id, byId)) return rc;
    part = {tree.node, tree.fs, byId.parent, std::move(byId.text), id, 1};
    const TbRc rc = nameParts.fetch(*tree.parts, part);
    return rc == tbNotFound ? insertPart(tree, part) : imTableRc(HERE, rc);
}

// Moves a name from an older release to its new place. An empty part keeps it apart from an equal name there.
static ImRc moveName(const ImNameTree& tree, const NamePart& old, const StoredNames& names)
{
    TbRc missing = tbOk;
    NamePart last;
    for (std::vector<std::string> parts = imPartsOfName(names.high); missing != tbNotFound; parts.emplace_back()) {
        NamePart directory;
        if (const ImRc rc = findParts(tree, parts, true, directory)) return rc;
        last = {tree.node, tree.fs, directory.id, names.low};
        missing = nameParts.fetch(*tree.parts, last);
        if (missing && missing != tbNotFound) return imTableRc(HERE, missing);
        if (!missing && last.id == old.id) return imOk; // both forms are equal
    }
    if (const ImRc rc = removePart(tree, old)) return rc; // removed only now, so that its id is not reused
    last.id = old.id;
    last.uses = old.uses;
    const TbRc rc = namePartsById.insert(*tree.partsById, {tree.node, tree.fs, last.id, last.parent, last.text});
    return rc ? imTableRc(HERE, rc) : insertPart(tree, last);
}

ImRc imConvertNamePart(const ImNameTree& tree, std::uint64_t id, char delimiter)
{
    while (id) {
        std::vector<std::string> texts;
        const ImRc missing = fetchTexts(tree, id, texts);
        if (missing) return missing == imNotFound ? imOk : missing; // deleted with a part below it, or incomplete
        if (texts.front().size() == partSize) return imOk;
        NamePart part, child;
        if (const ImRc rc = fetchOrRestore(tree, id, part)) return rc;
        const TbRc noChild = nameParts.first(*tree.parts, child, tree.node, tree.fs, id);
        if (noChild != tbNotFound) return imTableRc(HERE, noChild);
        const ImRc rc = part.uses ? moveName(tree, part, joinDirectories(texts, delimiter)) : removePart(tree, part);
        if (rc) return rc;
        id = part.parent;
    }
    return imOk;
}

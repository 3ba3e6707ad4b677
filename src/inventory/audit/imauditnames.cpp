// The audit of a filespace's tree of long names. Each part of a name has two rows.
#include "inventory/audit/imaudit_private.h"
#include "inventory/imids.h"
#include "inventory/imlongname.h"
#include "kernel/unicode.h"
#include "messages/inventory.h"

namespace
{
// Rebuilds the name tree of one filespace from the names that its backups and archives refer to.
// Both tables and the uses are read first; then each used id is followed up to the top, and the
// ids on the way get one place each, chosen from the rows or made from the id itself. Only when
// all places are settled are both tables compared with them and corrected. Parts that no object
// needs get no place, so their rows count as wrong.
struct Place {
    std::uint64_t parent = 0;
    std::string text{};
    friend auto operator<=>(const Place&, const Place&) = default;
};

class NameAudit
{
public:
    NameAudit(AuditControl& control, AuditTables& tables, const FsKey& fs) : control(control), tables(tables), fs(fs) {}
    void run();

private:
    void read();
    void countUse(const std::string& high, const std::string& low);
    std::size_t fitOf(const Place& place) const;
    bool choose(std::uint64_t id, Place& place) const;
    void restore(std::uint64_t id);
    std::uint64_t findTop(const std::string& text);
    void correct();

    AuditControl& control;
    AuditTables& tables;
    const FsKey fs;
    std::vector<NamePart> parts{};
    std::vector<NamePartById> partsById{};
    // An id has two equal entries here if the tables agree, which gives that place double weight
    // in choose.
    std::multimap<std::uint64_t, Place> told{}; // the places given by both tables, by id
    // Counts rows by parent, not parts: a child with a row in both tables adds 2.
    std::map<std::uint64_t, std::uint64_t> children{};
    struct Uses {
        std::uint64_t count = 0;
        bool isUnicode = false;
    };
    std::map<std::uint64_t, Uses> uses{};
    // The settled places by id. An id in here ends the walk in run.
    std::map<std::uint64_t, Place> right{};
};
} // namespace

void NameAudit::countUse(const std::string& high, const std::string& low)
{
    // In a long name, low holds the id of the part where the name ends. Other names do not use the
    // tree.
    if (!imIsLongNameReference(high)) return;
    Uses& ofName = uses[imNameIdOf(low)];
    ofName.count++;
    ofName.isUnicode = hasUnicodeTag(low);
}

void NameAudit::read()
{
    parts = tables.all(nameParts, fs.node, fs.fs);
    partsById = tables.all(namePartsById, fs.node, fs.fs);
    for (const NamePart& part : parts) told.emplace(part.id, Place{part.parent, part.text});
    for (const NamePartById& part : partsById) told.emplace(part.id, Place{part.parent, part.text});
    for (const auto& [id, place] : told) children[place.parent]++;
    const auto count = [this](const auto& object) { countUse(object.high, object.low); };
    tables.each(backupObjects, count, fs.node, fs.fs);
    tables.each(archiveObjects, count, fs.node, fs.fs);
}

// ---- Choosing between different rows -------------------------------------------------------------------------------

// How plausible a place in the tree is.
std::size_t NameAudit::fitOf(const Place& place) const
{
    if (!place.parent) return 2;
    if (!told.contains(place.parent)) return 0;
    // The best fit is a parent that no other row and no object refers to, as it would otherwise
    // have no purpose. The lookup with at cannot fail, because read has counted the parent of each
    // told place.
    return children.at(place.parent) == 1 && !uses.contains(place.parent) ? 3 : 1;
}

bool NameAudit::choose(std::uint64_t id, Place& place) const
{
    std::map<Place, std::size_t> fits;
    const auto [begin, end] = told.equal_range(id);
    // Each row adds 10 and its fit, so agreement outweighs plausibility: two equal rows give at
    // least 20, a single one at most 13. Of two different rows, a top place with 12 beats a place
    // with an unknown parent, which has 10.
    for (auto at = begin; at != end; ++at) fits[at->second] += 10 + fitOf(at->second);
    std::size_t best = 0;
    // On a tie the smaller place wins, by parent and then by text, since a later candidate must be
    // strictly better.
    for (const auto& [candidate, fit] : fits)
        if (fit > best) {
            best = fit;
            place = candidate;
        }
    return best > 0;
}

std::uint64_t NameAudit::findTop(const std::string& text)
{
    for (const auto& [id, place] : right)
        if (place == Place{0, text}) return id;
    // A part taken from the tables must be added to right, or correct would treat it as unused and
    // remove its rows.
    for (const auto& [id, place] : told)
        if (place == Place{0, text}) return right[id] = place, id;
    std::uint64_t id = 0;
    if (const ImRc rc = imAssignObjId(id)) tables.fail(rc);
    right[id] = {0, text};
    return id;
}

// If the text of a part is lost, its id becomes the text.
void NameAudit::restore(std::uint64_t id)
{
    Filespace row{fs.node, fs.fs};
    const bool hasDelimiter = tables.find(filespaces, row) && row.delimiter.value_or(0);
    const std::string top(1, hasDelimiter ? static_cast<char>(*row.delimiter) : '/'), number = std::to_string(id);
    const auto node = static_cast<int>(fs.node), filespace = static_cast<int>(fs.fs);
    const auto use = uses.find(id);
    // No object uses this id directly, so it was reached as a parent. It becomes a top of its own:
    // with the default delimiter, 42 gives /42/. The place is set whatever found returns.
    if (use == uses.end()) {
        control.found(IM_AUDIT_NAMEPARENT_FIX, IM_AUDIT_NAMEPARENT_FIX, highOf(id), lowOf(id), node, filespace);
        right[id] = {0, top + number + top};
        return;
    }
    if (!control.found(IM_AUDIT_BKNAMEENT_FIX, IM_AUDIT_BKNAMEENT_FIX, number, node, filespace, top + number)) return;
    const std::string tag(use->second.isUnicode ? unicodeTag : "");
    // The name ends in this part, so it is put below a top that is just the delimiter: 42 becomes
    // the part 42 under /. The Unicode tag goes on both texts if the objects use it.
    const std::uint64_t parent = findTop(top + tag);
    right[id] = {parent, number + tag};
}

// ---- The rows ------------------------------------------------------------------------------------------------------

void NameAudit::correct()
{
    const auto isWrong = [this](const auto& message, std::uint64_t id) {
        return control.found(message, message, highOf(id), lowOf(id), fs.node, fs.fs);
    };
    const auto usesOf = [this](std::uint64_t id) { return uses.contains(id) ? uses.at(id).count : 0; };
    std::set<std::uint64_t> good, goodById;
    const auto isRight = [this](const auto& part) {
        const auto at = right.find(part.id);
        return at != right.end() && at->second == Place{part.parent, part.text};
    };
    // A row stays only if its place and its number of uses are right. Rows of an id without a
    // place are removed and get no successor.
    for (const NamePart& part : parts)
        if (isRight(part) && part.uses == usesOf(part.id))
            good.insert(part.id);
        else if (isWrong(IM_AUDIT_NAMETREE_FIX, part.id))
            tables.remove(nameParts, part);
    for (const NamePartById& part : partsById)
        if (isRight(part))
            goodById.insert(part.id);
        else if (isWrong(IM_AUDIT_NAMETREEV_FIX, part.id))
            tables.remove(namePartsById, part);
    // Inserting follows the removals, because a row with the right place but a wrong count would
    // otherwise still be there beside its successor.
    for (const auto& [id, place] : right) {
        if (!good.contains(id) && isWrong(IM_AUDIT_NAMETREE_FIX, id))
            tables.insert(nameParts, {fs.node, fs.fs, place.parent, place.text, id, usesOf(id)});
        if (!goodById.contains(id) && isWrong(IM_AUDIT_NAMETREEV_FIX, id))
            tables.insert(namePartsById, {fs.node, fs.fs, id, place.parent, place.text});
    }
}

void NameAudit::run()
{
    read();
    // After an incomplete reading, used parts could look unused, and correct would remove their
    // rows.
    if (tables.hasFailed()) return;
    // The walk ends at parent 0 or at an id that already has a place. Each step records its id
    // before going on, so parents that form a circle end it too.
    for (const auto& [used, count] : uses)
        for (std::uint64_t id = used; id && !right.contains(id); id = right[id].parent) {
            Place place;
            if (choose(id, place))
                right[id] = place;
            else
                restore(id);
        }
    correct();
}

void imAuditNames(AuditControl& control, AuditTables& tables, const FsKey& fs) { NameAudit(control, tables, fs).run(); }

// Long texts are stored in pieces. An empty text also has a piece, so that its number is in use.
#include "inventory/imlongtext.h"

#include "inventory/im_private.h"
#include "kernel/strings.h"
#include "output/outmsg.h"

// Splits texts into rows of at most 512 bytes, and gives the caller a short reference to keep in
// their place. The rows are found by owner, number and piece, and numberOf gets the number back
// from a reference for finding, fetching and deleting. Number 0 stands for "no reference"
// throughout, so newNumber starts at 1. Joining a text relies on the scan returning its pieces in
// order.
static constexpr std::size_t pieceSize = 512;                // fixed, like the mark: stored
static constexpr std::string_view mark = "$$KVS_LONGOBJ$$:"; // followed by both halves of the number: "0.17"

// ---- References ----------------------------------------------------------------------------------------------------

static std::uint64_t numberOf(std::string_view text) // 0: not a reference
{
    if (!text.starts_with(mark) || text.size() > imLongestReference) return 0;
    text.remove_prefix(mark.size());
    // Without a point, `point` becomes the size and `low` is empty. "0.17" gives 17, and "1.2"
    // gives 1 * 2^32 + 2 = 4294967298. Halves that do not fit into 32 bits are refused, as they
    // would spill into each other.
    const std::size_t point = std::min(text.find('.'), text.size());
    const std::string_view high = text.substr(0, point), low = text.substr(std::min(point + 1, text.size()));
    if (!strIsNumeric(high) || !strIsNumeric(low)) return 0;
    const std::uint64_t highNumber = aToInt64(high), lowNumber = aToInt64(low);
    return highNumber > UINT32_MAX || lowNumber > UINT32_MAX ? 0 : highNumber << 32 | lowNumber;
}

static std::string referenceTo(std::uint64_t number) { return std::string(mark) + smFormatId(number); }

bool imIsLongObject(std::string_view text) { return numberOf(text) != 0; }
// Leaves out the colon of the mark, so this is also true for texts that imIsLongObject rejects,
// such as an incomplete reference.
bool imLooksLikeLongObject(std::string_view text) { return text.starts_with(mark.substr(0, mark.size() - 1)); }

// ---- Texts ---------------------------------------------------------------------------------------------------------

static ImRc newNumber(TmTxnDesc* txn, const ImTextOwner& owner, std::uint64_t& number)
{
    // Takes the number after the owner's last one, or 1 if the owner has no texts of this kind.
    // When the last text is deleted, its number is given out again, so no reference to it may
    // remain.
    TbRc rc;
    number = 1;
    for (const LongText& last : longTexts.scanBackwards(txn, rc, owner.node, owner.fs, owner.kind)) {
        number = last.number + 1;
        break;
    }
    return imTableRc(HERE, rc);
}

ImRc imInsertLongObject(TmTxnDesc* txn, const ImTextOwner& owner, std::string_view text, std::string& reference,
                        std::uint64_t number)
{
    LongText piece{owner.node, owner.fs, owner.kind, number};
    if (!number)
        if (const ImRc rc = newNumber(txn, owner, piece.number)) return rc;
    // A text of 1100 bytes becomes pieces of 512, 512 and 76 bytes. The test stands at the end so
    // that an empty text still gets its one row.
    do {
        piece.data = text.substr(0, pieceSize);
        piece.size = static_cast<std::uint32_t>(piece.data.size());
        if (const ImRc rc = imTableRc(HERE, longTexts.insert(txn, piece))) return rc;
        text.remove_prefix(piece.size);
        piece.piece++;
    } while (!text.empty());
    reference = referenceTo(piece.number);
    return imOk;
}

// A text that is no reference stays as it is. Otherwise `text` is cleared before the search, and
// is empty after imNotFound. `isThere` tells a stored empty text from a missing one.
ImRc imFindLongObject(TmTxnDesc* txn, const ImTextOwner& owner, std::string& text)
{
    const std::uint64_t number = numberOf(text);
    if (!number) return imOk;
    text.clear();
    TbRc rc;
    bool isThere = false;
    for (const LongText& piece : longTexts.scan(txn, rc, owner.node, owner.fs, owner.kind, number)) {
        text += piece.data;
        isThere = true;
    }
    return rc || isThere ? imTableRc(HERE, rc) : imNotFound;
}

ImRc imFetchLongObject(TmTxnDesc* txn, const ImTextOwner& owner, std::string& text)
{
    // The number is read first, because imFindLongObject clears the reference that the message
    // needs.
    const std::uint64_t number = numberOf(text);
    const ImRc rc = imFindLongObject(txn, owner, text);
    if (rc != imNotFound) return rc;
    outDiagf(HERE, "ImFetchLongObject: No record found in Long.Objects for nodeId=%u, fsId=%u, type=%d, unique=%s",
             owner.node, owner.fs, static_cast<int>(owner.kind), smFormatId(number).c_str());
    return imInternal;
}

// Puts the owner's texts together one after another. A text is complete only when piece 0 of the
// next one appears, so it is compared there. The last text has no successor and is compared after
// the loop, which also confirms a match that ended the loop early.
ImRc imFindMatchingLongObject(TmTxnDesc* txn, const ImTextOwner& owner, std::string_view text, std::string& reference)
{
    LongText candidate;
    TbRc rc;
    for (const LongText& piece : longTexts.scan(txn, rc, owner.node, owner.fs, owner.kind)) {
        if (piece.piece == 0) {
            if (candidate.number && candidate.data == text) break;
            candidate = piece;
        } else {
            candidate.data += piece.data;
        }
    }
    if (rc) return imTableRc(HERE, rc);
    if (!candidate.number || candidate.data != text) return imNotFound;
    reference = referenceTo(candidate.number);
    return imOk;
}

ImRc deleteLongObject(TmTxnDesc* txn, const ImTextOwner& owner, std::string_view reference)
{
    const std::uint64_t number = numberOf(reference);
    if (!number) return imInternal;
    LongText piece;
    TbRc rc;
    // Each removal makes the next piece the first one. Running out of pieces is the normal end, so
    // a reference without any pieces also gives imOk.
    while (!(rc = longTexts.first(txn, piece, owner.node, owner.fs, owner.kind, number)))
        if (const ImRc failed = imTableRc(HERE, longTexts.remove(txn, piece))) return failed;
    return imTableRc(HERE, rc, imOk);
}

// How messages and displays name an object in one line.
#include "inventory/imlongname.h"
#include "kernel/unicode.h"
#include "messages/output.h"
#include "output/outmsg.h"

// Makes the texts by which messages show an object: the kind of data in a set, with "UNKNOWN" for
// values outside 1 to 3, and the object's name in one line. setDisplayName resolves a reference,
// takes off the Unicode tags and joins both names. If the result is too long, shorten drops the
// middle of the path, and a last cut follows if even that is not enough. Cuts are moved to places
// where a character begins.
std::string imDataTypeName(std::uint8_t setData)
{
    static constexpr Message<> names[] = {RESP_OBJECTSET_DTFILE, RESP_OBJECTSET_DTIMAGE, RESP_OBJECTSET_DTAPPL};
    return setData >= 1 && setData <= std::size(names) ? outGetMsgText(names[setData - 1]) : "UNKNOWN";
}

// Finds the first place from `place` on at which a character begins.
static std::size_t characterFrom(std::string_view text, std::size_t place)
{
    std::size_t at = 0;
    while (at < std::min(place, text.size())) at += characterSize(text.substr(at));
    return at;
}

// Keeps a quarter of `room` from each end of the path and the whole low-level name. With no room
// left, "..." and the low-level name remain.
static std::string shorten(std::string_view high, std::string_view low, std::size_t room)
{
    const std::size_t kept = room / 4;
    std::string shown(high.substr(0, characterFrom(high, kept)));
    shown += "...";
    shown += high.substr(characterFrom(high, high.size() - std::min(kept, high.size())));
    return shown.append(low);
}

ImRc setDisplayName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, StoredNames names, std::size_t longest,
                    std::string_view prefix, std::string& shown)
{
    // Without a transaction, a reference is shown as it is.
    if (txn && names.high.starts_with(imLongNameMark))
        if (const ImRc rc = imFetchLongName(txn, node, fs, names.high, names.low)) return rc;
    const bool isUnicode = hasUnicodeTag(names.high) || hasUnicodeTag(names.low);
    const std::string_view high = withoutUnicodeTag(names.high), low = withoutUnicodeTag(names.low);
    if (isUnicode) longest -= std::min(longest, unicodeTag.size());

    shown.assign(high).append(low);
    if (shown.empty()) shown = "?";
    if (shown.size() > longest) {
        // The 3 is for the dots. With `longest` 100, a prefix of 7 and a low-level name of 20, the
        // room is 70, so 17 bytes of the path stay at each end.
        const std::size_t others = prefix.size() + low.size() + 3;
        shown.assign(prefix).append(shorten(high, low, longest - std::min(longest, others)));
    }
    if (shown.size() > longest) { // too long even without the path
        while (longest && isInsideCharacter(shown[longest])) longest--;
        shown.resize(longest);
    }
    if (isUnicode) shown += unicodeTag;
    return imOk;
}

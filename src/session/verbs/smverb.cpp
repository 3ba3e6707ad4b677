// The format of verbs, and the catalogue of all verbs.
#include <algorithm>
#include <array>
#include <cstring>

#include "kernel/check.h"
#include "session/verbs/verbinfo.h"
#include "session/verbs/verbs.h"
#include "session/verbs/verbtable.h"

// ---- The catalogue -------------------------------------------------------------------------------------------------

static constexpr std::array<const VerbInfo*, 256> shortVerbs = [] {
    // Codes below 256 index the table directly, and those without a verb stay null.
    std::array<const VerbInfo*, 256> table{};
    for (const VerbInfo& verb : verbTable)
        if (verb.code < table.size()) table[verb.code] = &verb;
    return table;
}();

// The binary search for longer codes needs verbTable in ascending order of code; an entry out of
// order could become impossible to find.
const VerbInfo* verbFind(std::uint32_t code)
{
    if (code < shortVerbs.size()) return shortVerbs[code];
    const auto* const found =
        std::lower_bound(std::begin(verbTable), std::end(verbTable), code,
                         [](const VerbInfo& verb, std::uint32_t wanted) { return verb.code < wanted; });
    // lower_bound stops at the first entry that is not below the code, so for a missing code it
    // gives the next verb.
    return found != std::end(verbTable) && found->code == code ? found : nullptr;
}

bool verbIsSignOff(std::uint32_t code) { return code == VB_SignOff || code == VB_SignOffEnhanced; }

std::span<const VerbInfo> verbCatalogue() { return verbTable; }

std::span<const VerbFieldInfo> verbFieldsOf(const VerbInfo& verb)
{
    return std::span(verbFields).subspan(verb.firstField, verb.fieldCount);
}

// Never returns null, so the result can go straight into a message.
const char* smGetVerbName(std::uint32_t code)
{
    const VerbInfo* const info = verbFind(code);
    return info && info->name ? info->name : "(Unknown)";
}

bool smIsNormInsertVerb(std::uint32_t code)
{
    return code == VB_BackInsNorm || code == VB_ArchInsNorm || code == VB_MigrInsNorm || code == VB_BackInsNormEnhanced;
}

// ---- Values that differ --------------------------------------------------------------------------------------------

std::uint8_t smObjTypeToWire(std::uint8_t type)
{
    // Types 11 to 23 travel as 13 to 25.
    if (type >= 11 && type <= 23) return type + 2;
    switch (type) {
    case 0:
        return 255;
    case 1:
        return 2;
    case 5:
    case 6:
        return type + 1;
    case 9:
    case 10:
        return type;
    case 97:
        return 251;
    case 98:
        return 253;
    case 99:
        return 254;
    // Type 2 travels as 1. So does each type without a value of its own, which then comes back as
    // 2.
    default:
        return 1;
    }
}

// Undoes smObjTypeToWire for the types that have a wire value of their own. It also reads 5 as 0,
// a value that smObjTypeToWire does not produce.
std::uint8_t smObjTypeFromWire(std::uint8_t type)
{
    if (type >= 13 && type <= 25) return type - 2;
    switch (type) {
    case 2:
        return 1;
    case 5:
    case 255:
        return 0;
    case 6:
    case 7:
        return type - 1;
    case 9:
    case 10:
        return type;
    case 251:
        return 97;
    case 253:
        return 98;
    case 254:
        return 99;
    default:
        return 2;
    }
}

// The values 1, 2 and 4 are the same on both sides and others become 0, so one function serves
// both directions.
std::uint8_t smGroupTypeToWire(std::uint8_t type) { return type == 1 || type == 2 || type == 4 ? type : 0; }
std::uint8_t smGroupTypeFromWire(std::uint8_t type) { return smGroupTypeToWire(type); }

// Types 1, 2 and 3 travel as 0, 1 and 2, and 128 as 255. Others become 0 and so come back as 1.
std::uint8_t smDataTypeToWire(std::uint8_t type)
{
    if (type == 128) return 255;
    return type == 2 || type == 3 ? type - 1 : 0;
}

std::uint8_t smDataTypeFromWire(std::uint8_t type)
{
    if (type == 255) return 128;
    return type <= 2 ? type + 1 : 1;
}

// ---- Headers -------------------------------------------------------------------------------------------------------

static constexpr std::byte longVerbMark{8}; // in the place of a short verb's code

// A short verb has its size in the first two bytes and its code in the third: 300 bytes give 01
// 2C. A long verb has zeros and the mark there, with code and size following as four bytes each.
// The caller must keep a short verb's size within 16 bits, since the cast would cut it.
void verbWriteHeader(std::byte* verb, std::uint32_t code, std::size_t size)
{
    verb[3] = verbMagic;
    if (!verbIsLong(code)) {
        putBe16(verb, static_cast<std::uint16_t>(size));
        verb[2] = static_cast<std::byte>(code);
        return;
    }
    putBe16(verb, 0);
    verb[2] = longVerbMark;
    putBe32(verb + 4, code);
    putBe32(verb + 8, static_cast<std::uint32_t>(size));
}

VerbHeader verbReadHeader(const std::byte* header)
{
    const bool hasMagic = header[3] == verbMagic;
    if (header[2] != longVerbMark)
        return {static_cast<std::uint32_t>(header[2]), be16(header), shortVerbHeader, hasMagic};
    const std::uint32_t code = be32(header + 4);
    // A code that belongs to short verbs is not accepted in a long header.
    return {verbIsLong(code) ? code : 0, be32(header + 8), longVerbHeader, hasMagic}; // 0: no verb
}

// ---- Reading -------------------------------------------------------------------------------------------------------

static std::size_t areaBegin(const VerbInfo& info, std::span<const std::byte> verb)
{
    static constexpr std::size_t firstVersionSize = 70;
    static constexpr std::uint16_t versionPlace = vb::ArchInsNorm::version.offset;
    // The size is tested first, because a cut-off verb may end before its version byte. Version 0
    // has its variable area at byte 70, whatever the catalogue says.
    const bool isFirstVersion =
        info.code == VB_ArchInsNorm && verb.size() > versionPlace && verb[versionPlace] == std::byte{0};
    return isFirstVersion ? firstVersionSize : info.fixedSize;
}

// Stays empty if the bytes cannot hold the header or the header gives a size smaller than itself.
// Otherwise the view ends at the verb's own size, because receive buffers are often larger, or at
// the end of the bytes if that comes first.
Verb::Verb(std::span<std::byte> all)
{
    if (all.size() < shortVerbHeader || (all[2] == longVerbMark && all.size() < longVerbHeader)) return;
    const VerbHeader header = verbReadHeader(all.data());
    if (header.size < header.headerSize) return;
    itsBytes = all.first(std::min(all.size(), header.size));
    itsCode = static_cast<VerbCode>(header.code);
    const VerbInfo* const info = verbFind(header.code);
    areaOffset = info ? areaBegin(*info, itsBytes) : header.headerSize;
}

const char* Verb::name() const { return smGetVerbName(itsCode); }

// A pair holds an offset and a length of two bytes each, and the offset counts from the variable
// area. With the area at 40, the pair 10 and 5 means bytes 50 to 54.
std::span<std::byte> Verb::area(std::size_t pairOffset) const
{
    if (pairOffset + 4 > itsBytes.size()) return {};
    const std::byte* const pair = itsBytes.data() + pairOffset;
    return part(areaOffset + be16(pair), be16(pair + 2));
}

Date Verb::operator[](VerbDate field) const
{
    const std::span<std::byte> date = part(field.offset, verbDateSize);
    // A verb too short to contain the field reads as having no date.
    return date.empty() ? noDate : smVerbToDate(date.data());
}

void verbWipe(std::span<std::byte> secret) { std::fill(secret.begin(), secret.end(), verbMagic); }

// ---- Building ------------------------------------------------------------------------------------------------------

VerbBuilder::VerbBuilder(VerbCode code) : itsCode(code), info(verbFind(code))
{
    KORB_CHECK(info, "VERB002");
    // The new bytes are zero, so a field that is never set is sent as zero.
    buffer.resize(info->fixedSize);
}

// Adds a value to the variable area and notes its place in the pair: after 12 bytes of earlier
// values the offset is 12. The value must not lie in this builder's own buffer, which may move as
// it grows.
VerbBuilder& VerbBuilder::append(std::size_t pairOffset, const void* value, std::size_t size)
{
    const std::size_t offset = buffer.size() - info->fixedSize;
    // Offset and size must each fit in 16 bits. After the closing zero nothing may follow, or the
    // zero would no longer be last.
    KORB_CHECK(!isEnded && offset <= 0xFFFF && size <= 0xFFFF, "VERB003");
    putBe16(buffer.data() + pairOffset, static_cast<std::uint16_t>(offset));
    putBe16(buffer.data() + pairOffset + 2, static_cast<std::uint16_t>(size));
    const auto* const from = static_cast<const std::byte*>(value);
    buffer.insert(buffer.end(), from, from + size);
    return *this;
}

VerbBuilder& VerbBuilder::set(VerbDate field, Date value)
{
    smDateToVerb(value, buffer.data() + field.offset);
    return *this;
}

VerbBuilder& VerbBuilder::set(VerbFixed field, std::span<const std::byte> value)
{
    KORB_CHECK(value.size() <= field.size, "VERB004");
    // A shorter value leaves the rest of the field as it was.
    std::copy(value.begin(), value.end(), buffer.begin() + field.offset);
    return *this;
}

// Appends bytes without a pair, so nothing in the verb tells their length apart from the verb's
// size.
VerbBuilder& VerbBuilder::set(VerbRest field, std::span<const std::byte> value)
{
    KORB_CHECK(!isEnded && field.offset <= buffer.size(), "VERB005");
    buffer.insert(buffer.end(), value.begin(), value.end());
    return *this;
}

// May be called again: the closing zero is added once, and the header is written anew with the
// present size. The span points into the builder and becomes invalid when more is appended.
std::span<std::byte> VerbBuilder::finish()
{
    if (info->endsInZero && !isEnded) buffer.push_back(std::byte{0});
    isEnded = info->endsInZero;
    verbWriteHeader(buffer.data(), itsCode, buffer.size());
    return buffer;
}

// ---- Dates ---------------------------------------------------------------------------------------------------------

static constexpr std::uint16_t foreverYear = 0xFFFF, otherForeverYear = 0xFF00;

// No date is all zeros, and forever is the year FFFF with zeros after it. March 5, 2024 begins 07
// E8 03 05.
void smDateToVerb(Date date, std::byte* to)
{
    std::memset(to, 0, verbDateSize);
    if (date.isNone()) return;
    if (date.isForever()) return putBe16(to, foreverYear);
    putBe16(to, static_cast<std::uint16_t>(date.fullYear()));
    const std::uint8_t rest[] = {date.month, date.day, date.hour, date.minute, date.second};
    std::memcpy(to + 2, rest, sizeof rest);
}

Date smVerbToDate(const std::byte* from)
{
    const std::uint16_t year = be16(from);
    if (year == 0) return noDate;
    if (year == foreverYear || year == otherForeverYear) return foreverDate;
    const auto at = [from](int offset) { return static_cast<std::uint8_t>(from[offset]); };
    // Date counts years from 1900, so 2024 becomes 124. A year below 256 is taken as such a count
    // already.
    return {static_cast<std::uint8_t>(year < 256 ? year : year - 1900), at(2), at(3), at(4), at(5), at(6)};
}

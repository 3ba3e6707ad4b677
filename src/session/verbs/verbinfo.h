// The catalogue of verbs, for code that works on all of them.
#pragma once

#include <cstdint>
#include <span>

enum class VerbType : std::uint8_t { u8, u16, u32, u64, date, text, block, fixed, rest };

struct VerbCondition { // the condition under which a field is checked
    enum Kind : std::uint8_t {
        always,
        capability, // the peer has the function `value`
        mask16,     // the number at the offset has a bit of `value`
        equals32,
        above8,
        storesImage, // for RemoteOpInit only
    };
    Kind kind = always;
    std::uint16_t offset = 0;
    std::uint16_t value = 0;
};

inline constexpr std::uint32_t verbLongName = 0xFFFFFFFF; // as `longest`: 512 if the peer can take this, else 256
inline constexpr std::uint32_t verbSegments = 0xFFFFFFFE; // as `longest`: the size of all the verb's segments

struct VerbFieldInfo {
    std::uint16_t offset;
    VerbType type;
    const char* name;
    std::uint32_t longest; // length of a text or block, 0: as long as the verb allows; size of a fixed field
    const char* checkedAs; // the field's name in reports of the check; null: it is not checked
    VerbCondition when;
    bool isSecret; // only its length may be shown
};

struct VerbInfo {
    std::uint32_t code;
    const char* name;        // null: displays show "(Unknown)"
    std::uint16_t fixedSize; // of the header and the fields at fixed places
    bool endsInZero;         // one zero byte follows the variable area
    bool isCovered;          // traces show only its fields, and no dump of the whole verb
    bool isAlwaysChecked;    // also with VERBCHECK off
    std::uint16_t firstField, fieldCount;
};
const VerbInfo* verbFind(std::uint32_t code);
std::span<const VerbInfo> verbCatalogue(); // in the order of their codes
std::span<const VerbFieldInfo> verbFieldsOf(const VerbInfo& verb);

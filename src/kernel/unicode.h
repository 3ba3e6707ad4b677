// Names in Unicode: UTF-8 followed by a tag of eight bytes. A name without the tag is in the code page of the machine
// that it came from.
#pragma once

#include <string_view>

inline constexpr std::string_view unicodeTag{"\x01\xFF\xFE\x11\xFF\xFF\xFF\xFE", 8}; // fixed: stored and sent

inline bool hasUnicodeTag(std::string_view name) { return name.ends_with(unicodeTag); }

inline std::string_view withoutUnicodeTag(std::string_view name)
{
    return hasUnicodeTag(name) ? name.substr(0, name.size() - unicodeTag.size()) : name;
}

inline bool isInsideCharacter(char byte) { return (static_cast<unsigned char>(byte) & 0xC0) == 0x80; }

// Length of a text's first character in bytes.
inline std::size_t characterSize(std::string_view text)
{
    std::size_t size = 1;
    if (static_cast<unsigned char>(text[0]) >= 0xC0)
        while (size < text.size() && isInsideCharacter(text[size])) size++;
    return size;
}

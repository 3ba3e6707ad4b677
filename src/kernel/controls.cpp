/*
 * Walks through a text one UTF-8 character at a time and puts a blank in place of each control
 * character, except line feeds if the caller keeps them.
 */
#include "kernel/controls.h"

#include <algorithm>

#include "kernel/unicode.h"

// Control characters: below the blank, DEL, and 0x80 to 0x9F, as a character of UTF-8 or as a single byte.
static bool isControlCharacter(std::string_view character)
{
    const auto first = static_cast<unsigned char>(character.front()),
               last = static_cast<unsigned char>(character.back());
    if (first < 0x80) return first < ' ' || first == 0x7F;
    // The bytes C2 85 and a lone 85 are controls, but C3 85 is a letter.
    return last < 0xA0 && (character.size() == 1 || first == 0xC2);
}

std::string strWithoutControls(std::string_view text, bool keepsLines)
{
    const auto isPlain = [](unsigned char byte) { return byte >= ' ' && byte < 0x7F; };
    if (std::all_of(text.begin(), text.end(), isPlain)) return std::string(text);
    std::string harmless;
    while (!text.empty()) {
        const auto first = static_cast<unsigned char>(text.front());
        // The first byte limits the length: 2 from C0, 3 from E0, 4 from F0. A stray byte from 80
        // to BF is thus judged alone.
        const std::size_t most = 1u + (first >= 0xC0) + (first >= 0xE0) + (first >= 0xF0);
        const std::string_view character = text.substr(0, std::min(characterSize(text), most));
        if (isControlCharacter(character) && !(keepsLines && first == '\n'))
            harmless += ' ';
        else
            harmless += character;
        text.remove_prefix(character.size());
    }
    return harmless;
}

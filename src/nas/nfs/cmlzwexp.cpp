#include "nas/nfs/cmlzwexp.h"

#include <algorithm>
#include <array>

// ---- Codes ---------------------------------------------------------------------------------------------------------

// Reads the next group of codes: first the bytes that clear() has kept in `replay`, then new input.
bool CmExpander::nextGroup()
{
    group.assign(bits, std::byte{});
    const std::size_t again = std::min<std::size_t>(replay.size(), bits);
    std::copy_n(replay.begin(), again, group.begin());
    replay.erase(replay.begin(), replay.begin() + static_cast<std::ptrdiff_t>(again));
    const std::size_t size = again + source(std::span(group).subspan(again));
    bitAt = 0;
    bitEnd = size * 8 >= bits ? size * 8 - bits + 1 : 0;
    noteGroup();
    return bitEnd > 0;
}

void CmExpander::noteGroup()
{
    if (isGrouped && ++groups == 1u << (mostBits - 4)) savedGroup = group;
}

bool CmExpander::nextCode(unsigned& code)
{
    const bool isFull = nextFree > (bits == mostBits ? 1u << mostBits : (1u << bits) - 1);
    if (isCleared || isFull || bitAt >= bitEnd) {
        if (isFull && bits < mostBits) {
            bits++;
            groups = 0;
        }
        if (isCleared) {
            bits = leastBits;
            groups = 0;
        }
        isCleared = false;
        if (!nextGroup()) return false;
    }
    code = 0;
    for (unsigned i = 0; i < bits; i++, bitAt++)
        code |= (std::to_integer<unsigned>(group[bitAt / 8]) >> (bitAt % 8) & 1) << i;
    return true;
}

// Clears the table of strings. Behind the clear code, its group can have more codes, which are kept and read again.
void CmExpander::clear()
{
    constexpr std::ptrdiff_t codeBytes = 2;
    std::fill_n(prefixes.begin(), 256, std::uint16_t{0});
    isCleared = true;
    nextFree = clearCode;
    if (!isGrouped || bits != mostBits) return;
    savedGroup.resize(group.size());
    if (!std::equal(group.begin() + codeBytes, group.end(), savedGroup.begin() + codeBytes))
        replay.assign(group.begin() + codeBytes, group.end());
}

// ---- Strings -------------------------------------------------------------------------------------------------------

bool CmExpander::begin()
{
    constexpr std::byte magic[] = {std::byte{0xF1}, std::byte{0xD9}}, widthBits{0x1F}, notGrouped{0x40};
    std::array<std::byte, 3> head{};
    if (source(head) != head.size() || !std::equal(std::begin(magic), std::end(magic), head.begin())) return false;
    const unsigned dataBits = std::to_integer<unsigned>(head[2] & widthBits);
    if (dataBits > mostBits || dataBits < leastBits) return false;
    mostBits = dataBits;
    isGrouped = (head[2] & notGrouped) == std::byte{};
    prefixes.resize(std::size_t{1} << mostBits);
    suffixes.resize(std::size_t{1} << mostBits);
    for (unsigned i = 0; i < 256; i++) suffixes[i] = static_cast<std::byte>(i);
    hasBegun = true;
    if (!nextCode(previous)) {
        hasEnded = true;
        return true;
    }
    first = static_cast<std::byte>(previous);
    stack.push_back(first);
    return previous < clearCode;
}

// Pushes the string of a code, its last byte first. A code that is not in the table yet means the previous string and
// its first byte again. The length is limited, since damaged data can give a string without an end.
void CmExpander::pushString(unsigned code)
{
    const unsigned whole = code;
    if (code >= nextFree) {
        stack.push_back(first);
        code = previous;
    }
    for (; code >= clearCode && stack.size() < suffixes.size(); code = prefixes[code]) stack.push_back(suffixes[code]);
    first = suffixes[code];
    stack.push_back(first);
    if (nextFree < 1u << mostBits) {
        prefixes[nextFree] = static_cast<std::uint16_t>(previous);
        suffixes[nextFree++] = first;
    }
    previous = std::min(whole, nextFree - 1);
}

bool CmExpander::read(std::span<std::byte> to, std::size_t& got)
{
    got = 0;
    if (!hasBegun && !begin()) return false;
    while (got < to.size()) {
        if (!stack.empty()) {
            to[got++] = stack.back();
            stack.pop_back();
            continue;
        }
        unsigned code = 0;
        if (hasEnded || !nextCode(code)) {
            hasEnded = true;
            return true;
        }
        if (code == clearCode) {
            clear();
            if (!nextCode(code)) continue;
        }
        pushString(code);
    }
    return true;
}

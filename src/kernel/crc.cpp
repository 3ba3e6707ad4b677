// CRC-32. Long data is folded: a block can be replaced by a shorter one further on that gives the same checksum, which
// takes two carry-less multiplications a block. What is left of the data then is short and goes through tables.
#include "kernel/crc.h"

#include <array>
#include <cstring>

#ifdef __x86_64__
#include <immintrin.h>
#endif

#include "kernel/bytes.h"

// -O2 leaves short loops as they are, which costs half of the speed here.
#define UNROLLED _Pragma("GCC unroll 16")

static constexpr std::uint32_t polynomial = 0x04C11DB7;

static constexpr std::uint32_t timesX(std::uint32_t value) { return value << 1 ^ (value >> 31 ? polynomial : 0); }

// tables[n][b] is the checksum of the byte b with n zero bytes behind it.
static constexpr auto tables = [] {
    std::array<std::array<std::uint32_t, 256>, 16> result{};
    for (std::uint32_t byte = 0; byte < 256; byte++) {
        std::uint32_t crc = byte << 24;
        for (int zeros = 0; zeros < 16; zeros++) {
            for (int bit = 0; bit < 8; bit++) crc = timesX(crc);
            result[zeros][byte] = crc;
        }
    }
    return result;
}();

static std::uint32_t bySlices(std::uint32_t crc, const std::byte* data, std::size_t size)
{
    for (; size >= 16; data += 16, size -= 16) {
        const std::uint32_t first = crc ^ be32(data);
        crc = 0;
        UNROLLED for (int i = 0; i < 4; i++) crc ^= tables[15 - i][first >> (24 - 8 * i) & 255];
        UNROLLED for (int i = 4; i < 16; i++) crc ^= tables[15 - i][std::to_integer<int>(data[i])];
    }
    for (; size > 0; data++, size--) crc = crc << 8 ^ tables[0][crc >> 24 ^ std::to_integer<std::uint32_t>(*data)];
    return crc;
}

#ifdef __x86_64__
#define HAS_128 __attribute__((target("pclmul,ssse3")))
#define HAS_256 __attribute__((target("pclmul,avx2,vpclmulqdq")))
#define HAS_512 __attribute__((target("pclmul,avx512f,avx512bw,vpclmulqdq")))

static constexpr std::uint64_t powerOfX(int exponent)
{
    std::uint32_t value = 1;
    for (; exponent > 0; exponent--) value = timesX(value);
    return value;
}

// The factors that move a block of 128 bits ahead: one for its upper half, one for its lower.
template <int bits> static inline __m128i ahead()
{
    static constexpr std::uint64_t lower = powerOfX(bits), upper = powerOfX(bits + 64);
    return _mm_set_epi64x(upper, lower);
}

static inline __m128i lastByteFirst() { return _mm_set_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15); }
static inline __m128i atFront(std::uint32_t crc) { return _mm_set_epi32(static_cast<int>(crc), 0, 0, 0); }

// Ends a way whose data is down to one folded block and less than a block behind it. Zeros in front of data change
// no checksum that starts with 0, so the narrower way always gets two whole blocks.
template <std::size_t width>
static std::uint32_t finish(decltype(CrcWay::update) narrower, const std::byte (&folded)[width], const std::byte* data,
                            std::size_t size)
{
    std::byte rest[2 * width]{};
    std::memcpy(rest + width - size, folded, width);
    std::memcpy(rest + 2 * width - size, data, size);
    return narrower(0, rest, sizeof rest);
}

HAS_128 static inline __m128i reverse128(__m128i block) { return _mm_shuffle_epi8(block, lastByteFirst()); }

HAS_128 static inline __m128i load128(const std::byte* data)
{
    return reverse128(_mm_loadu_si128(reinterpret_cast<const __m128i*>(data)));
}

HAS_128 static inline __m128i fold128(__m128i block, __m128i factors, __m128i next)
{
    return _mm_clmulepi64_si128(block, factors, 0x11) ^ _mm_clmulepi64_si128(block, factors, 0x00) ^ next;
}

HAS_128 static std::uint32_t by128(std::uint32_t crc, const std::byte* data, std::size_t size)
{
    if (size < 64) return bySlices(crc, data, size);
    __m128i blocks[4];
    UNROLLED for (int i = 0; i < 4; i++) blocks[i] = load128(data + 16 * i);
    blocks[0] ^= atFront(crc);
    for (data += 64, size -= 64; size >= 64; data += 64, size -= 64)
        UNROLLED for (int i = 0; i < 4; i++) blocks[i] = fold128(blocks[i], ahead<512>(), load128(data + 16 * i));
    UNROLLED for (int i = 1; i < 4; i++) blocks[0] = fold128(blocks[0], ahead<128>(), blocks[i]);
    for (; size >= 16; data += 16, size -= 16) blocks[0] = fold128(blocks[0], ahead<128>(), load128(data));
    std::byte folded[16];
    _mm_storeu_si128(reinterpret_cast<__m128i*>(folded), reverse128(blocks[0]));
    return finish(bySlices, folded, data, size);
}

HAS_256 static inline __m256i reverse256(__m256i block)
{
    return _mm256_shuffle_epi8(block, _mm256_broadcastsi128_si256(lastByteFirst()));
}

HAS_256 static inline __m256i load256(const std::byte* data)
{
    return reverse256(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(data)));
}

HAS_256 static inline __m256i fold256(__m256i block, __m128i factors, __m256i next)
{
    const __m256i both = _mm256_broadcastsi128_si256(factors);
    return _mm256_clmulepi64_epi128(block, both, 0x11) ^ _mm256_clmulepi64_epi128(block, both, 0x00) ^ next;
}

// Wide registers are cleared at the end: while they are in use, all other code of the thread runs slower.
HAS_256 static std::uint32_t by256(std::uint32_t crc, const std::byte* data, std::size_t size)
{
    if (size < 256) return by128(crc, data, size);
    __m256i blocks[4];
    UNROLLED for (int i = 0; i < 4; i++) blocks[i] = load256(data + 32 * i);
    blocks[0] ^= _mm256_zextsi128_si256(atFront(crc));
    for (data += 128, size -= 128; size >= 128; data += 128, size -= 128)
        UNROLLED for (int i = 0; i < 4; i++) blocks[i] = fold256(blocks[i], ahead<1024>(), load256(data + 32 * i));
    UNROLLED for (int i = 1; i < 4; i++) blocks[0] = fold256(blocks[0], ahead<256>(), blocks[i]);
    for (; size >= 32; data += 32, size -= 32) blocks[0] = fold256(blocks[0], ahead<256>(), load256(data));
    std::byte folded[32];
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(folded), reverse256(blocks[0]));
    _mm256_zeroupper();
    return finish(by128, folded, data, size);
}

// g++ 12 warns falsely of the plain form of this broadcast.
HAS_512 static inline __m512i fourTimes(__m128i block) { return _mm512_maskz_broadcast_i32x4(0xFFFF, block); }

HAS_512 static inline __m512i reverse512(__m512i block)
{
    return _mm512_shuffle_epi8(block, fourTimes(lastByteFirst()));
}

HAS_512 static inline __m512i load512(const std::byte* data) { return reverse512(_mm512_loadu_si512(data)); }

HAS_512 static inline __m512i fold512(__m512i block, __m128i factors, __m512i next)
{
    const __m512i all = fourTimes(factors);
    return _mm512_clmulepi64_epi128(block, all, 0x11) ^ _mm512_clmulepi64_epi128(block, all, 0x00) ^ next;
}

HAS_512 static std::uint32_t by512(std::uint32_t crc, const std::byte* data, std::size_t size)
{
    if (size < 256) return by128(crc, data, size);
    __m512i blocks[4];
    UNROLLED for (int i = 0; i < 4; i++) blocks[i] = load512(data + 64 * i);
    blocks[0] ^= _mm512_zextsi128_si512(atFront(crc));
    for (data += 256, size -= 256; size >= 256; data += 256, size -= 256)
        UNROLLED for (int i = 0; i < 4; i++) blocks[i] = fold512(blocks[i], ahead<2048>(), load512(data + 64 * i));
    UNROLLED for (int i = 1; i < 4; i++) blocks[0] = fold512(blocks[0], ahead<512>(), blocks[i]);
    for (; size >= 64; data += 64, size -= 64) blocks[0] = fold512(blocks[0], ahead<512>(), load512(data));
    std::byte folded[64];
    _mm512_storeu_si512(folded, reverse512(blocks[0]));
    _mm256_zeroupper();
    return finish(by128, folded, data, size);
}

static std::size_t countMissingWays()
{
    if (!__builtin_cpu_supports("pclmul") || !__builtin_cpu_supports("ssse3")) return 3;
    if (!__builtin_cpu_supports("avx2") || !__builtin_cpu_supports("vpclmulqdq")) return 2;
    return __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") ? 0 : 1;
}
#endif

std::span<const CrcWay> crcWays()
{
#ifdef __x86_64__
    static constexpr CrcWay ways[] = {
        {"512-bit folding", by512}, {"256-bit folding", by256}, {"128-bit folding", by128}, {"slices", bySlices}};
    return std::span(ways).subspan(countMissingWays());
#else
    static constexpr CrcWay ways[] = {{"slices", bySlices}};
    return ways;
#endif
}

std::uint32_t Crc32Update(std::uint32_t crc, std::span<const std::byte> data)
{
    static const auto fastest = crcWays().front().update;
    return fastest(crc, data.data(), data.size());
}

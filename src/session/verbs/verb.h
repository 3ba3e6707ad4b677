// Verbs: the messages of the protocol between this server and clients, agents and other servers. The names and places
// of a verb's fields come from the catalogue (session/verbs/verbs.h):
//
//     const Verb verb = smRecvVerb(sess);
//     if (verb.code() != VB_SignOn) ...
//     const std::string_view id = verb[vb::SignOn::id];
//
//     VerbBuilder reply(VB_SignOnResp);
//     reply.set(vb::SignOnResp::result, 0).set(vb::SignOnResp::platform, "Linux");
//     smSendVerb(sess, reply);
//
// A field that lies outside of a received verb is read as empty or 0.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

#include "kernel/bytes.h"
#include "kernel/date.h"

enum VerbCode : std::uint32_t;
struct VerbInfo;

// The kinds of fields, with their places in the verb.
template <typename T> struct VerbNumber {
    std::uint16_t offset;
};
struct VerbDate {
    std::uint16_t offset;
};
struct VerbText {
    std::uint16_t offset;
};
struct VerbBlock { // any number of bytes
    std::uint16_t offset;
};
struct VerbFixed {
    std::uint16_t offset, size;
};
struct VerbRest { // all bytes from this place to the verb's end
    std::uint16_t offset;
};

inline constexpr std::size_t shortVerbLimit = 32768, longVerbLimit = 1048576; // bytes, with the header
inline constexpr std::size_t shortVerbHeader = 4, longVerbHeader = 12;
inline constexpr std::byte verbMagic{0xA5};

bool verbIsSignOff(std::uint32_t code);
inline bool verbIsLong(std::uint32_t code) { return code > 255; }
inline std::size_t verbHeaderSize(std::uint32_t code) { return verbIsLong(code) ? longVerbHeader : shortVerbHeader; }
void verbWriteHeader(std::byte* verb, std::uint32_t code, std::size_t size);

struct VerbHeader { // the header of a received verb, not checked yet
    std::uint32_t code = 0;
    std::size_t size = 0; // as the peer states it: can be any number
    std::size_t headerSize = 0;
    bool hasMagic = false;
};
VerbHeader verbReadHeader(const std::byte* header); // reads 4 bytes, or 12 if the third byte is 8

// A view of a verb in a buffer, mostly the session's: valid until the session receives its next verb.
class Verb
{
public:
    Verb() = default;                        // no verb
    explicit Verb(std::span<std::byte> all); // `all` can be longer than the verb

    explicit operator bool() const { return !itsBytes.empty(); }
    VerbCode code() const { return itsCode; }
    std::span<std::byte> bytes() const { return itsBytes; }
    const char* name() const;

    template <typename T> T operator[](VerbNumber<T> field) const
    {
        if (field.offset + sizeof(T) > itsBytes.size()) return 0;
        return bytes::big(bytes::load<T>(itsBytes.data() + field.offset));
    }
    Date operator[](VerbDate field) const;
    std::string_view operator[](VerbText field) const { return bytesAsText(area(field.offset)); }
    std::span<std::byte> operator[](VerbBlock field) const { return area(field.offset); }
    std::span<std::byte> operator[](VerbFixed field) const { return part(field.offset, field.size); }
    std::span<std::byte> operator[](VerbRest field) const
    {
        return field.offset < itsBytes.size() ? itsBytes.subspan(field.offset) : std::span<std::byte>();
    }

    // For verbs that state where their variable area begins.
    void setAreaOffset(std::size_t offset) { areaOffset = offset; }

private:
    std::span<std::byte> area(std::size_t pairOffset) const;
    std::span<std::byte> part(std::size_t offset, std::size_t size) const
    {
        return offset + size <= itsBytes.size() ? itsBytes.subspan(offset, size) : std::span<std::byte>();
    }

    std::span<std::byte> itsBytes;
    VerbCode itsCode{};
    std::size_t areaOffset = 0;
};

void verbWipe(std::span<std::byte> secret);

// A verb to be sent. Fields that are not set are zero. A verb that is too long is not sent, and ends the session.
class VerbBuilder
{
public:
    explicit VerbBuilder(VerbCode code);

    template <typename T> VerbBuilder& set(VerbNumber<T> field, std::type_identity_t<T> value)
    {
        bytes::store(buffer.data() + field.offset, bytes::big(value));
        return *this;
    }
    VerbBuilder& set(VerbDate field, Date value);
    VerbBuilder& set(VerbText field, std::string_view value)
    {
        return append(field.offset, value.data(), value.size());
    }
    VerbBuilder& set(VerbBlock field, std::span<const std::byte> value)
    {
        return append(field.offset, value.data(), value.size());
    }
    VerbBuilder& set(VerbFixed field, std::span<const std::byte> value);
    VerbBuilder& set(VerbRest field, std::span<const std::byte> value); // must be set last

    VerbCode code() const { return itsCode; }
    std::span<std::byte> finish(); // the whole verb with its header; it can be sent again

private:
    VerbBuilder& append(std::size_t pairOffset, const void* value, std::size_t size);

    const VerbCode itsCode;
    const VerbInfo* info;
    std::vector<std::byte> buffer;
    bool isEnded = false; // has the zero byte that ends some verbs
};

// ---- The catalogue -------------------------------------------------------------------------------------------------

const char* smGetVerbName(std::uint32_t code); // "(Unknown)" when it has none
bool smIsNormInsertVerb(std::uint32_t code);   // the verbs that are stored in front of an object's data

// Convert values that are different in verbs and in the inventory.
std::uint8_t smObjTypeToWire(std::uint8_t type);
std::uint8_t smObjTypeFromWire(std::uint8_t type);
std::uint8_t smGroupTypeToWire(std::uint8_t type);
std::uint8_t smGroupTypeFromWire(std::uint8_t type);
std::uint8_t smDataTypeToWire(std::uint8_t type);
std::uint8_t smDataTypeFromWire(std::uint8_t type);

// Dates as verbs carry them.
inline constexpr std::size_t verbDateSize = 7;
void smDateToVerb(Date date, std::byte* to);
Date smVerbToDate(const std::byte* from);

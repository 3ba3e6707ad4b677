// How a table of contents is stored: a header as every stored object has it, a record with the number of entries, the
// begin of an export stream, a record for each filespace and object in the form that exports have, and a last one. The
// files of an image have records of the same form, with other fields.
//
//     header, 48 bytes 'T', 18 bytes of stream header, filespaces and objects in any order, 13 bytes of trailer
//
// Numbers stand with their highest byte first. Texts are described by their place behind the fixed part, and a length.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "inventory/imgroups.h"
#include "inventory/imtables.h"
#include "movement/toc/toc.h"
#include "session/verbs/verb.h"

// ---- Writing -------------------------------------------------------------------------------------------------------

struct TocBegin {
    std::vector<std::byte> bytes{}; // all that stands in front of the entries
    std::uint16_t headerSize = 0;
    std::string info{}; // of the object that it is
};
TocBegin tocBegin(const TocOf& of, std::uint64_t entries, std::uint64_t entryBytes);
// Of a verb that describes an object or a filespace in a backup set. An object's place is added when it is known.
std::vector<std::byte> tocRecordOf(const Verb& entry);
void tocAddPlace(std::vector<std::byte>& record, std::uint64_t number, std::uint32_t volume, std::string_view place);
inline constexpr std::size_t tocPlaceSize = 20; // that it adds, besides the place itself
std::vector<std::byte> tocRecordOf(const TocFile& file);
std::string tocInfoOf(const TocFile& file); // in the form in which clients give it for what they store
std::vector<std::byte> tocEnd();
inline constexpr std::size_t tocEndSize = 13;

// ---- Reading -------------------------------------------------------------------------------------------------------

struct TocObject {
    BackupObject backup{}; // without node and filespace id
    std::string filespace{};
    std::vector<ImGroupRole> groups{};
    std::uint64_t number = 0; // in the set's order
    std::uint32_t volume = 0;
    std::string place{};  // in the words of whoever reads the set
    bool hasGone = false; // the node had it no longer when the set was made: it is only named there
};
class TocRecords // of one stored table, which comes piece by piece
{
public:
    std::function<TocRc(const Filespace&)> takeFilespace;
    std::function<TocRc(TocObject&)> takeObject;
    std::function<TocRc(const TocFile&)> takeFile; // in place of the others, when it is the table of an image

    [[nodiscard]] TocRc take(std::span<const std::byte> piece); // tocDamaged, which has been told
    bool isComplete() const { return part == Part::behindEnd; }
    std::uint64_t objects = 0;

private:
    [[nodiscard]] TocRc takeRecord(std::span<const std::byte> record);
    [[nodiscard]] TocRc checkBegin(std::span<const std::byte> record);

    enum class Part { header, count, streamHeader, entries, behindEnd } part = Part::header;
    std::uint16_t version = 0; // of the stream
    std::vector<std::byte> rest;
};

// The stored form of a table of contents: a record for each filespace and object in the form that exports have. The
// files of an image have records of the same form, with other fields.
//
//     header, number of entries (48 bytes), stream header (18 bytes), filespaces and objects, trailer (13 bytes)
//
// Numbers are big-endian. The fixed part of a record has the place and length of each text that follows it.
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
    std::vector<std::byte> bytes{}; // everything before the entries
    std::uint16_t headerSize = 0;
    std::string info{}; // of the table's own object
};
TocBegin tocBegin(const TocOf& of, std::uint64_t entries, std::uint64_t entryBytes);
// The record for a verb that describes an object or a filespace in a backup set. tocAddPlace() adds the object's place.
std::vector<std::byte> tocRecordOf(const Verb& entry);
void tocAddPlace(std::vector<std::byte>& record, std::uint64_t number, std::uint32_t volume, std::string_view place);
inline constexpr std::size_t tocPlaceSize = 20; // bytes that tocAddPlace() adds, besides the place itself
std::vector<std::byte> tocRecordOf(const TocFile& file);
std::string tocInfoOf(const TocFile& file); // the information about the file, in the form of backups
std::vector<std::byte> tocEnd();
inline constexpr std::size_t tocEndSize = 13;

// ---- Reading -------------------------------------------------------------------------------------------------------

struct TocObject {
    BackupObject backup{}; // without node and filespace id
    std::string filespace{};
    std::vector<ImGroupRole> groups{};
    std::uint64_t number = 0; // position in the order of the set
    std::uint32_t volume = 0;
    std::string place{};  // as BfSetPlace is stored
    bool hasGone = false; // only named in the set: the node no longer had the object
};
class TocRecords // reads one stored table, piece by piece
{
public:
    std::function<TocRc(const Filespace&)> takeFilespace;
    std::function<TocRc(TocObject&)> takeObject;
    std::function<TocRc(const TocFile&)> takeFile; // for the table of an image, instead of the other two

    [[nodiscard]] TocRc take(std::span<const std::byte> piece); // tocDamaged: a record is invalid
    bool isComplete() const { return part == Part::behindEnd; }
    std::uint64_t objects = 0;

private:
    [[nodiscard]] TocRc takeRecord(std::span<const std::byte> record);
    [[nodiscard]] TocRc checkBegin(std::span<const std::byte> record);

    enum class Part { header, count, streamHeader, entries, behindEnd } part = Part::header;
    std::uint16_t version = 0;
    std::vector<std::byte> rest;
};

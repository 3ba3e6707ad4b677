// The table of contents of an image, from what its file server says while it sends that: first the names, each with the
// number of its folder, and then what is known of each number. Paths are made of it at the end.
#pragma once

#include <atomic>

#include "movement/toc/toc.h"

class TocHistory final : public TocSource
{
public:
    TocHistory(std::string nodeName, std::string filespace, outStreamDesc* out);
    void begin(); // anew: the image is made once more

    // The root is its own parent. False: there can be no table, which has been told; the image may be good all the
    // same.
    [[nodiscard]] bool addName(std::uint64_t number, std::uint64_t parent, std::string_view name);
    [[nodiscard]] bool addFile(const TocFile& file); // whose names are there already; once under each of them
    bool isGood() const { return !failure; }
    // Others may ask how much of it is stored; -1: that has not begun.
    int percent() const
    {
        const std::uint64_t all = files;
        return !isWriting ? -1 : all ? static_cast<int>(written * 100 / all) : 0;
    }

    [[nodiscard]] TocRc finish() override;
    [[nodiscard]] TocRc next(std::vector<std::byte>& record) override;
    std::uint64_t count() const override { return files; }
    std::uint64_t bytes() const override { return files * roughlyEach; }

private:
    static constexpr std::uint64_t roughlyEach = 300;
    [[nodiscard]] bool fail(TocRc why);
    [[nodiscard]] bool fail(int tableRc, const char* table);
    [[nodiscard]] TocRc findPath(std::uint64_t folder);

    const std::string nodeName, filespace;
    outStreamDesc* const out;
    TocRc failure = tocOk;
    std::unique_ptr<tbHandle> names;    // by number, parent and name
    std::unique_ptr<tbHandle> contents; // by parent, number and name: what is in a folder stands together
    std::atomic<std::uint64_t> files{0}, written{0};
    std::atomic<bool> isWriting{false};

    tbRow row; // the next one
    bool hasRow = false;
    std::optional<std::uint64_t> folder; // whose path this is
    std::string path;
};

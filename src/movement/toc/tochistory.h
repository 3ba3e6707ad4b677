// Makes the table of contents of an image from what the file server reports while it sends the image: first all names,
// each with the number of its folder, and then the attributes of each number.
#pragma once

#include <atomic>

#include "movement/toc/toc.h"

class TocHistory final : public TocSource
{
public:
    TocHistory(std::string nodeName, std::string filespace, OutStreamDesc* out);
    void begin(); // begins anew, when the image is sent again

    // Adds a name in the folder `parent`; the root is its own parent. False, after a message: the image gets no table.
    [[nodiscard]] bool addName(std::uint64_t number, std::uint64_t parent, std::string_view name);
    // All names of the file must have been added before.
    [[nodiscard]] bool addFile(std::uint64_t number, const TocFile& file);
    bool isGood() const { return !failure; }
    // How much of the table is stored; -1: storing has not begun.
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
    [[nodiscard]] bool fail(TbRc tableRc, const char* table);
    [[nodiscard]] TocRc findPath(std::uint64_t folder);

    const std::string nodeName, filespace;
    OutStreamDesc* const out;
    TocRc failure = tocOk;
    std::unique_ptr<TbHandle> names;    // key: number, parent, name
    std::unique_ptr<TbHandle> contents; // key: parent, number, name
    std::atomic<std::uint64_t> files{0}, written{0};
    std::atomic<bool> isWriting{false};

    TbRow row;
    bool hasRow = false;
    std::optional<std::uint64_t> folder; // the folder that `path` belongs to
    std::string path;
};

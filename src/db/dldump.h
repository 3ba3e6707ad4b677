// Writing a dump: the pages come from the volumes, which are open while the database is not. So rows can be saved of a
// database that does not start any more. What cannot be read is told, counted and left out.
#pragma once

#include <functional>

#include "db/dlstream.h"
#include "kernel/pkmem.h"

class DlDump
{
public:
    // Up to date: the database was halted in order, so that its log has nothing that its pages lack.
    DlDump(IcOutput& output, const char* command, bool isUpToDate);

    // Both false: the output has failed.
    [[nodiscard]] bool writePages(); // every page in use, whatever else is damaged
    [[nodiscard]] bool writeByKey(); // each table in the order of its keys, found from the directory

    std::uint32_t pagesRead = 0, badPages = 0;
    const DlWriter& written() const { return writer; }

private:
    using Visit = std::function<bool(PageAddr, std::byte*)>; // false: the output has failed
    void skip(PageAddr page);
    [[nodiscard]] bool visitEach(std::span<const PageAddr> pages, const Visit& visit);
    [[nodiscard]] bool visitLeaves(PageAddr root, const Visit& visit);
    [[nodiscard]] bool readNode(PageAddr page, int level);
    std::vector<PageAddr> pagesInUse(PageAddr map);
    [[nodiscard]] bool put(PageAddr address, std::byte* page);
    [[nodiscard]] bool putVector(PageAddr first, const std::string& name);
    void tellProgress();

    DlWriter writer;
    const char* const command;
    const std::uint32_t capacity; // pages
    const CheckedBuffer batch;
    const PagePointer node; // one outside the batch
    std::uint64_t told;     // when
};

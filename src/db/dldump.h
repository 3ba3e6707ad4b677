// Writing a dump: the pages come from the volumes, which are open while the database is not. So rows can be saved of a
// database that does not start any more. What cannot be read is told, counted and left out.
#pragma once

#include <functional>

#include "db/dlstream.h"
#include "kernel/pkmem.h"

enum DumpRc { // as messages show them
    dumpOk = 0,
    dumpFailed = -1,
    dumpCancelled = -9,
    dumpStreamFailed = -10,
    dumpIncomplete = -15 // damaged pages were left out
};

class DbSnapshot;

class DlPages // reads them, for one thread
{
public:
    explicit DlPages(const char* command, DbSnapshot* moment = nullptr); // of which they are; null: nobody changes them
    virtual ~DlPages() = default;

    // Both false: a visit has answered that.
    using Visit = std::function<bool(PageAddr, std::byte*)>;
    [[nodiscard]] bool visitEach(std::span<const PageAddr> pages, const Visit& visit);
    [[nodiscard]] bool visitGroup(PageAddr map, const Visit& visit); // every page in use that the space map tells of

    virtual void skip(PageAddr page); // a damaged one
    std::uint32_t pagesRead = 0, badPages = 0;
    const std::uint32_t capacity; // pages
    bool areBlankLost = false;    // the log is not used, which has what never came to them

protected:
    const char* const command;
    const PagePointer node; // one outside the batch

    bool read(PageAddr page, std::byte* buffer);

private:
    std::vector<PageAddr> pagesInUse(PageAddr map);
    bool wasKept(PageAddr page, std::byte* buffer);
    DbSnapshot* const moment;
    const CheckedBuffer batch;
};

class DlDump final : public DlPages
{
public:
    // Up to date: the database was halted in order, so that its log has nothing that its pages lack. Table: only this
    // one; empty: all of the database.
    DlDump(IcOutput& output, const char* command, bool isUpToDate, std::string table = {},
           DbSnapshot* moment = nullptr);

    // Both false: the output has failed.
    [[nodiscard]] bool writePages(); // every page in use, whatever else is damaged
    [[nodiscard]] bool writeByKey(); // each table in the order of its keys, found from the directory

    void skip(PageAddr page) override;
    const DlWriter& written() const { return writer; }
    bool hasTable() const { return isTableFound; }

private:
    [[nodiscard]] bool visitLeaves(PageAddr root, const Visit& visit);
    [[nodiscard]] bool readNode(PageAddr page, int level);
    [[nodiscard]] bool put(PageAddr address, std::byte* page);
    [[nodiscard]] bool putVector(PageAddr first, const std::string& name);
    void tellProgress();

    bool isWanted(std::string_view name)
    {
        const bool isIt = table.empty() || name == table;
        isTableFound |= isIt;
        return isIt;
    }

    DlWriter writer;
    const std::string table;
    bool isTableFound = false;
    std::uint64_t told; // when
};
void dlReportDumpCounts(const DlDump& dump);

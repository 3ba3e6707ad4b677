// Writes a dump of the database. The pages are read from the volumes; the database need not be open.
#pragma once

#include <functional>

#include "db/dlstream.h"
#include "kernel/pkmem.h"

enum DumpRc { // fixed: shown in messages
    dumpOk = 0,
    dumpFailed = -1,
    dumpCancelled = -9,
    dumpStreamFailed = -10,
    dumpIncomplete = -15 // damaged pages were left out
};

class DbSnapshot;

class DlPages // reads pages; each thread needs its own
{
public:
    explicit DlPages(const char* command, DbSnapshot* moment = nullptr); // `moment`: reads the pages of this snapshot
    virtual ~DlPages() = default;

    // The routines below call `visit` for each undamaged page, and end with false when it returns false.
    using Visit = std::function<bool(PageAddr, std::byte*)>;
    [[nodiscard]] bool visitEach(std::span<const PageAddr> pages, const Visit& visit);
    [[nodiscard]] bool visitGroup(PageAddr map, const Visit& visit); // the pages in use that this space map covers

    virtual void skip(PageAddr page); // reports and counts a damaged page
    std::uint32_t pagesRead = 0, badPages = 0;
    const std::uint32_t capacity; // of the database, in pages
    bool areBlankLost = false;    // pages never written count as damaged

protected:
    const char* const command;
    const PagePointer node;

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
    // isUpToDate: the pages are complete without the log. table: only this table is written; empty: all tables.
    DlDump(IcOutput& output, const char* command, bool isUpToDate, std::string table = {},
           DbSnapshot* moment = nullptr);

    // The write routines return false when the output has failed.
    [[nodiscard]] bool writePages(); // page by page: also finds rows whose tree is damaged
    [[nodiscard]] bool writeByKey();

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
    std::uint64_t told;
};
void dlReportDumpCounts(const DlDump& dump);

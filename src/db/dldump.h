// Writes a dump of the database. The pages are read from the volumes; the database need not be open, so that rows can
// be saved from a database that no longer starts. Unreadable pages are reported, counted and left out.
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

class DlPages // reads pages, for one thread
{
public:
    explicit DlPages(const char* command, DbSnapshot* moment = nullptr); // null: the database does not change
    virtual ~DlPages() = default;

    // The routines below call `visit` for each page, and end with false when it returns false.
    using Visit = std::function<bool(PageAddr, std::byte*)>;
    [[nodiscard]] bool visitEach(std::span<const PageAddr> pages, const Visit& visit);
    [[nodiscard]] bool visitGroup(PageAddr map, const Visit& visit); // visits every page in use of the map's group

    virtual void skip(PageAddr page); // called for a damaged page
    std::uint32_t pagesRead = 0, badPages = 0;
    const std::uint32_t capacity; // pages
    bool areBlankLost = false;    // unwritten pages count as lost, since the log with their content is not used

protected:
    const char* const command;
    const PagePointer node; // buffer for a page that is read alone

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
    // isUpToDate: the pages are complete without the log, as after a normal halt. table: only this table; empty: all.
    DlDump(IcOutput& output, const char* command, bool isUpToDate, std::string table = {},
           DbSnapshot* moment = nullptr);

    // The write routines return false when the output has failed.
    [[nodiscard]] bool writePages(); // writes every page in use, whatever other pages are damaged
    [[nodiscard]] bool writeByKey(); // writes each table in key order, beginning with the object directory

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
    std::uint64_t told; // time of the last progress message
};
void dlReportDumpCounts(const DlDump& dump);

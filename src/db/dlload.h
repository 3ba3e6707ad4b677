// Loads a dump: creates its tables and bit vectors, and inserts its rows.
#pragma once

#include <memory>
#include <optional>

#include "db/dlstream.h"
#include "db/tm.h"

struct DbTxnDesc;
struct DbObjDesc;

class DlLoad
{
public:
    explicit DlLoad(const char* command) : command(command) {}

    // add() and end() return false after a message.
    [[nodiscard]] bool add(const DlReader& record);
    [[nodiscard]] bool end();

    DlCounts counts;
    std::uint32_t badRows = 0;    // invalid, or their columns do not fit the table
    std::uint32_t badRecords = 0; // rows whose key exists with other data

private:
    [[nodiscard]] bool begin();
    [[nodiscard]] bool commit();
    [[nodiscard]] bool fail(int rc, const std::string& name);
    [[nodiscard]] bool addRows(const DlReader& record);
    [[nodiscard]] int addRow(DbObjDesc& table, TbBytes data);
    [[nodiscard]] bool addBits(const DlReader& record);
    std::shared_ptr<DbObjDesc> openTable(const DlReader& record, int& rc);

    const char* const command;
    std::optional<TmTxn> txn;
    DbTxnDesc* participant = nullptr;
    std::vector<std::byte> key;
};
// Names a table with rows, a bit vector or a lost page in the database, for a message. Empty: there is no data.
std::string dlFindContent();

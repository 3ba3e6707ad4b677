// Exports definitions.
#pragma once

#include <set>

#include "accounts/tables.h"
#include "export/xi_private.h"
#include "export/xidefinitions.h"
#include "messages/export.h"

// Writes a definition. If it is too long for a record, it is reported, counted and left out.
template <typename Row>
[[nodiscard]] XiRc xiPut(XiExport& run, const XiLayout<Row>& layout, const std::type_identity_t<Row>& row,
                         const std::string& name, std::optional<XiCount> count = std::nullopt)
{
    XiParms& parms = run.parms;
    if (const XiRc stop = parms.whyStop()) return stop;
    const std::vector<std::byte> record = layout.put(row);
    if (record.empty()) {
        outMsgf(XI_DEFINITION_TOO_LONG, parms.command, name);
        parms.count(xiErrors);
        return xiOk;
    }
    if (const XiRc rc = run.write(record)) return rc;
    if (count && !run.isRepeated) parms.count(*count);
    return xiOk;
}

// Calls `work` for all rows whose key begins with these columns. Reads all rows first, since `work` can take long.
template <typename Row, typename Work, typename... Key>
[[nodiscard]] XiRc xiForEach(const Table<Row>& table, Work work, const Key&... key)
{
    std::vector<Row> rows;
    {
        TmTxn txn(HERE);
        if (const TbRc rc = table.list(txn, rows, key...)) {
            tbTell(HERE, rc);
            return xiInternal;
        }
    }
    for (const Row& row : rows)
        if (const XiRc rc = work(row)) return rc;
    return xiOk;
}

[[nodiscard]] XiRc xiExportPolicy(XiExport& run);
[[nodiscard]] XiRc xiExportSchedules(XiExport& run); // of clients, with the nodes that run them
[[nodiscard]] XiRc xiExportServerSchedules(XiExport& run);

[[nodiscard]] XiRc xiExportOptionSets(XiExport& run, const std::set<std::string>* wanted); // null: all
[[nodiscard]] XiRc xiExportAdmins(XiExport& run);
std::vector<Node> xiFindNodes(const XiParms& parms);
[[nodiscard]] XiRc xiExportNodes(XiExport& run, const std::vector<Node>& wanted); // adds their filespaces to `run`

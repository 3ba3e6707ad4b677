// Queries on the contents of libraries: QUERY DRIVE and QUERY LIBVOLUME.
#pragma once

#include "admin/admquery.h"
#include "command/change.h"
#include "command/names.h"
#include "db/table.h"

// Runs either query. `look` turns a row into what is displayed.
template <typename Shown, typename Row, typename Look>
AdmRc admQueryInLibraries(AdmCmdDesc& cmd, const Table<Row>& rows, std::span<const AdmColumn<Shown>> columns, Look look)
{
    std::string libraryPattern = "*", pattern = "*";
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc =
            admOperands(cmd, 0, {aPattern(libraryPattern), aPattern(pattern)}, {{"FORMAT", aFormat(format)}}))
        return rc;
    TmTxn txn(HERE);
    const AdmNames libraryNames = admNames(libraryPattern), names = admNames(pattern);
    AdmTable<Shown> table(cmd, columns, format);
    TbRc rc;
    for (const Row& row : rows.scan(txn, rc))
        if (libraryNames.fits(row.library) && names.fits(row.name) && !table.put(look(row))) break;
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

// Size and performance of the database and the recovery log, for QUERY and SELECT.
#pragma once

#include "admin/database/dbestimate.h"
#include "db/buf.h"
#include "db/db.h"
#include "db/ic.h"
#include "log/log.h"
#include "log/lvm.h"

// Collects the figures once, when an object is made, so each query needs a new object. The base
// reads the pages and volumes of one logical volume, and the derived types choose the database or
// the log and add their own figures. The values are read one after another and need not belong to
// the same moment.
struct AdmLvFigures {
    explicit AdmLvFigures(LvId volume)
        : defined(lvmGetDefinedPages(volume)), allocated(lvmGetAllocatedPages(volume)),
          volumes(lvmQueryVolumes(volume).size())
    {
    }
    std::uint32_t defined, allocated; // pages
    std::size_t volumes;
};
// Making one also runs a transaction, because the estimate is read from a table.
struct AdmDbFigures : AdmLvFigures {
    AdmDbFigures() : AdmLvFigures(lvDb) {}
    const DbUsage usage = dbGetUsage();
    const BufStats buffers = bufGetStats();
    const std::uint32_t changed = icGetChangedPages();
    const std::optional<ReorgEstimate> reorg = admGetReorgEstimate();
};
struct AdmLogFigures : AdmLvFigures {
    AdmLogFigures() : AdmLvFigures(lvLog) {}
    const LogSpace log = logQuerySpace();
};

// Offsite volumes are kept at another place. They are emptied without being brought back: their files are written anew
// from other copies.
#pragma once

#include <vector>

#include "movement/restoreplan.h"
#include "storage/ss.h"

class OffsiteVolumes // of one pool; the caller holds leases of them
{
public:
    OffsiteVolumes(std::int32_t pool, std::int32_t target, std::vector<PoolVolume> volumes, PlanMessages messages,
                   OutStreamDesc* out);

    const std::vector<PoolVolume> volumes;
    const BfLost lost;
    RestorePlan plan;
};

// Why a file of an offsite volume cannot be written anew: its copy in the primary pool is damaged or not readable.
struct OffsiteLoss {
    std::string pool{};
    bool isDamaged = false;
};
OffsiteLoss bfExplainLoss(std::uint64_t bitfile);

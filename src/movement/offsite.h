// Offsite volumes: copy pools have volumes that are kept elsewhere. They are emptied without being brought back: what
// is on them is written anew from the other copies of the same files.
#pragma once

#include <memory>
#include <vector>

#include "movement/restoreplan.h"
#include "storage/ss.h"

struct ImObjectNames;

class OffsiteVolumes // of one pool, which nobody else empties while this lives
{
public:
    OffsiteVolumes(std::int32_t pool, std::int32_t target, std::vector<PoolVolume> volumes, PlanMessages messages,
                   outStreamDesc* out);

    const std::vector<PoolVolume> volumes;
    const BfLost lost;
    RestorePlan plan;
};

// Where the file of an offsite volume should be read: its primary pool does not have it, or what it has is damaged.
struct OffsiteLoss {
    std::string pool{};
    bool isDamaged = false;
};
OffsiteLoss BfExplainLoss(std::uint64_t bitfile);

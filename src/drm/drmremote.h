// Recovery plans that lie on other servers, each a volume of a device class of the type SERVER. They can be found from
// both sides: by the server that has made them, and on the one that keeps them. When the first is lost, the second one
// tells how to bring it back.
#pragma once

#include <string>
#include <vector>

#include "bitfile/bf.h"
#include "device/pvrclass.h"
#include "drm/drmplantext.h"
#include "inventory/im.h"
#include "storage/ss.h"

struct DrmStoredPlan {
    std::string name{}, node{}, deviceClass{}; // the class of the server that has made it
    std::string managementClass{};             // only the server that keeps it knows its name
    bool isSnapshot = false;                   // it begins with a snapshot of the database
    bool isMarked = false;                     // for deletion
    Date marked{};
    std::uint64_t bytes = 0;              // of its text
    std::vector<std::uint64_t> objects{}; // that hold it, in their order
};

// Plans of this server that went through the class; what was found before an error stays. As ServRc.
[[nodiscard]] int drmListPlansThere(const DevClass& devClass, std::vector<DrmStoredPlan>& plans);
// Plans of another server here, which is a node. A node that is none has no plans.
[[nodiscard]] ImRc drmListPlansHere(tmTxnDesc* txn, const std::string& node, std::vector<DrmStoredPlan>& plans);

// The text is complete when they answer with 0; else a part of it can have been taken.
[[nodiscard]] SsRc drmReadPlanThere(const DevClassPointer& devClass, const std::string& name, DrmPlanText& text);
[[nodiscard]] BfRc drmReadPlanHere(const DrmStoredPlan& plan, DrmPlanText& text); // bfDamaged: it is no plan

class DrmPrParms;
struct DrmPlan;
enum DrmPrRc : int;
// Stores the plan on the other server, and enters its volumes in the volume history. `name` gets its name there.
[[nodiscard]] DrmPrRc DrmPrStoreRPFInVirtualVol(const DrmPlan& plan, const std::string& text, std::string& name);

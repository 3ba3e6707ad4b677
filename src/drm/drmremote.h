// Recovery plans on other servers: volumes of a device class of the type SERVER.
#pragma once

#include <string>
#include <vector>

#include "bitfile/bf.h"
#include "device/pvrclass.h"
#include "drm/drmplantext.h"
#include "inventory/im.h"
#include "storage/ss.h"

struct DrmStoredPlan {
    std::string name{}, node{}, deviceClass{}; // deviceClass: a class of the server that has made the plan
    std::string managementClass{};             // known only to the server that keeps the plan
    bool isSnapshot = false;
    bool isMarked = false; // marked for deletion
    Date marked{};
    std::uint64_t bytes = 0;              // size of the plan's text
    std::vector<std::uint64_t> objects{}; // the objects that hold the plan's text, in order
};

// Lists this server's plans that were stored through the class; an error can cut the list short. Result: ServRc.
[[nodiscard]] int drmListPlansThere(const DevClass& devClass, std::vector<DrmStoredPlan>& plans);
// Lists the plans that another server keeps here, by the name of its node.
[[nodiscard]] ImRc drmListPlansHere(TmTxnDesc* txn, const std::string& node, std::vector<DrmStoredPlan>& plans);

// Read a plan's text. It is only complete when the result is 0.
[[nodiscard]] SsRc drmReadPlanThere(const DevClassPointer& devClass, const std::string& name, DrmPlanText& text);
[[nodiscard]] BfRc drmReadPlanHere(const DrmStoredPlan& plan, DrmPlanText& text); // bfDamaged: the plan is not complete

struct DrmPlan;
enum DrmPrRc : int;
// Stores the plan on the other server, and enters its volumes in the volume history. `name` gets the plan's name.
[[nodiscard]] DrmPrRc drmPrStoreRPFInVirtualVol(const DrmPlan& plan, const std::string& text, std::string& name);

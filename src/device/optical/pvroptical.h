// Device types whose volumes are optical disks: a row for each.
#pragma once

#include <span>

#include "device/pvr.h"

std::span<const PvrTypeRow> pvrOpticalTypes();

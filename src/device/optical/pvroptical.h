// Device types whose volumes are optical disks: a row for each, all of them over the same code.
#pragma once

#include <span>

#include "device/pvr.h"

std::span<const PvrTypeRow> pvrOpticalTypes();

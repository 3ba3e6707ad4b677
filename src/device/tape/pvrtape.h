// Device types whose volumes are tapes: a row for each, all of them over the same code.
#pragma once

#include <span>

#include "device/pvr.h"

std::span<const PvrTypeRow> pvrTapeTypes();

// The device type CENTERA: each part of an object is stored as a clip, which is found by its name. A volume is only a
// name for clips that belong together.
#pragma once

#include "device/pvr.h"

extern const PvrTypeRow pvrCenteraType;

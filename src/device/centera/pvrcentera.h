// The device type CENTERA: each part of an object becomes a clip, and its place is the clip's name. Volumes are only
// names for what belongs together.
#pragma once

#include "device/pvr.h"

extern const PvrTypeRow pvrCenteraType;

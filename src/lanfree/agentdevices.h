// The device classes and libraries that a storage agent can use by itself. Its server describes them.
#pragma once

#include "device/pvrclass.h"

// Finds a device class of the server by its id, and may ask the server. Null: the server has not described it.
DevClassPointer lfFindClass(std::uint32_t id);

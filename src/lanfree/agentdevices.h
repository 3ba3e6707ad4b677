// The device classes and libraries that a storage agent can use by itself. Its server describes them.
#pragma once

#include "device/pvrclass.h"

// The one of a volume that the server has named. Null: the server has not described it.
DevClassPointer smFindAgentClass(std::uint32_t id);

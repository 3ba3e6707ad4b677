// The device classes and libraries that a storage agent can use by itself. Its server describes them.
#pragma once

#include "device/pvrclass.h"

// The device class with this id, which the server has named for a volume. Null: the server has not described it.
DevClassPointer smFindAgentClass(std::uint32_t id);

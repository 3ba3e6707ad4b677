// Finds the object ids assigned within a time span. Since ids ascend with time, a binary search is sufficient.
#pragma once

#include <cstdint>

#include "inventory/im.h"

struct ImDatedObject {
    std::uint64_t id = 0;
    Date inserted{};
};
struct ImObjectSpan {
    ImDatedObject first{}, last{};
};
// Sets the range used by some commands; see imGetObjectRange. It always includes an object, if necessary the nearest
// one. imNotFound: there are no objects.
[[nodiscard]] ImRc imSetObjectRange(tmTxnDesc* txn, const Date& begin, const Date& end, ImObjectSpan& found);

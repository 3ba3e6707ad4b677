// Which object ids were given out in a span of time. Ids grow with time, so the ends of the span are found in a few
// steps, however many objects there are.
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
// Stores the range that some commands keep to; see imGetObjectRange. It always has an object, be it the nearest one.
// imNotFound: there is none at all.
[[nodiscard]] ImRc imSetObjectRange(tmTxnDesc* txn, const Date& begin, const Date& end, ImObjectSpan& found);

// Finds the range of ids that has all objects of a time span.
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
// Sets the range of SET OBJECTRANGE to the objects stored between these dates or, if there are none, to the next one
// or else the last one. imNotFound: there are no objects at all.
[[nodiscard]] ImRc imSetObjectRange(TmTxnDesc* txn, const Date& begin, const Date& end, ImObjectSpan& found);

// Finds the object ids assigned within a time span.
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
// Sets the range of SET OBJECTRANGE to the objects stored between these dates. imNotFound: there are no objects at all.
[[nodiscard]] ImRc imSetObjectRange(tmTxnDesc* txn, const Date& begin, const Date& end, ImObjectSpan& found);

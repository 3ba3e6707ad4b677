// Storage pools as policy names them: a name can stand in a rule before its pool exists.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "db/tb.h"

struct PolicyPool {
    std::int32_t id = 0;
    unsigned format = 0;
    bool isPrimary() const { return id > 0; }
    bool isActiveData() const { return id < -999999; }
    bool takesContents() const { return format == 0 || format == 2; } // tables of contents need NATIVE or NONBLOCK
};
[[nodiscard]] TbRc pmFindPool(TmTxnDesc* txn, const std::string& name, std::optional<PolicyPool>& pool);
std::string pmPoolName(TmTxnDesc* txn, std::int32_t id); // empty: no pool has this id

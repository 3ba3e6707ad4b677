// The options that a server can give to clients. They travel by their numbers.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "command/admanswer.h"

class tmTxnDesc;

bool admIsClientOption(std::string_view name); // in capitals

struct GivenOption {
    std::uint16_t number = 0;
    bool isForced = false; // the client cannot override it
    std::string value{};
};
// Those of the node's option set, in the order in which they count. None: also when the node has no set.
[[nodiscard]] AdmAnswer admGetClientOptions(tmTxnDesc* txn, std::string_view node, std::vector<GivenOption>& options);

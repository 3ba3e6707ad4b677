// The options that the server can set for clients.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/answer.h"

class TmTxnDesc;

bool admIsClientOption(std::string_view name); // `name`: in capitals

struct GivenOption {
    std::uint16_t number = 0;
    bool isForced = false; // the client cannot override it
    std::string value{};
};
// Reads the options in the node's option set, sorted by name.
[[nodiscard]] AdmAnswer admGetClientOptions(TmTxnDesc* txn, std::string_view node, std::vector<GivenOption>& options);

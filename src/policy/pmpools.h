// Active-data pools: storage pools with copies of active backups. A domain lists the pools for its nodes.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "accounts/answer.h"

class TmTxnDesc;
struct PolicyDomain;

inline constexpr std::size_t pmMostActivePools = 10;
using PoolIds = std::vector<std::int32_t>;

std::string pmEncodePools(const PoolIds& pools);
PoolIds pmDecodePools(std::string_view bytes);
std::vector<std::string> pmGetPoolNames(TmTxnDesc* txn, const PolicyDomain& domain); // sorted

bool pmTestActiveDataPool(std::int32_t pool);                                      // whether any domain lists the pool
std::vector<std::uint32_t> pmGetActiveDataNodeList(std::int32_t pool);             // nodes whose domains list the pool
[[nodiscard]] AdmAnswer pmDeleteActiveDataPool(TmTxnDesc* txn, std::int32_t pool); // removes the pool from all lists

// Replaces the pool's name in the classes and copy groups of all domains.
[[nodiscard]] AdmAnswer pmRenamePool(TmTxnDesc* txn, const std::string& from, const std::string& to);

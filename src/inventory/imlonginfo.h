// What clients tell of their objects can be too long to stand in one row with the names. Then it stands among the long
// texts, and the row has a reference, which every copy of the row keeps. These work on all kinds of objects.
#pragma once

#include "inventory/im.h"

// What clients can send with an object, and take back.
inline constexpr std::size_t imLongestInfo = 1536, imLongestPathName = 8192, imLongestOwner = 64,
                             imLongestDescription = 255, imLongestExternalId = 64;

// Before a row is written whose texts come from its client.
template <typename Row> [[nodiscard]] ImRc imStoreInfo(tmTxnDesc* txn, Row& row);
// For one who reads it.
template <typename Row> [[nodiscard]] ImRc imFetchInfo(tmTxnDesc* txn, Row& row);
// Before the object goes, or gets other texts and is stored again.
template <typename Row> [[nodiscard]] ImRc imTakeInfo(tmTxnDesc* txn, Row& row);

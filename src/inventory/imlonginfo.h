// Clients' information about objects may be too long for the object's row. It is then stored as a long text, and the
// row has a reference.
#pragma once

#include "inventory/im.h"

inline constexpr std::size_t imLongestInfo = 1536, imLongestPathName = 8192, imLongestOwner = 64,
                             imLongestDescription = 255, imLongestExternalId = 64;

// Replaces information that is too long by a reference. To be called before a row with texts from a client is written.
template <typename Row> [[nodiscard]] ImRc imStoreInfo(TmTxnDesc* txn, Row& row);
// Replaces a reference by the information.
template <typename Row> [[nodiscard]] ImRc imFetchInfo(TmTxnDesc* txn, Row& row);
// Like imFetchInfo, but also deletes the long text.
template <typename Row> [[nodiscard]] ImRc imTakeInfo(TmTxnDesc* txn, Row& row);

// Texts that may be too long for their column. A long text is stored in pieces in another table, and the column has a
// reference.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "inventory/im.h"

inline constexpr std::size_t imLongestReference = 40;

struct ImTextOwner {
    std::uint32_t node = 0, fs = 0;
    ImLongText kind = ImLongText::accessPattern;
};

bool imIsLongObject(std::string_view text); // a complete reference, not only its beginning
// Texts by clients that begin like a reference must be stored as long texts.
bool imLooksLikeLongObject(std::string_view text);

[[nodiscard]] ImRc imInsertLongObject(TmTxnDesc* txn, const ImTextOwner& owner, std::string_view text,
                                      std::string& reference, std::uint64_t number = 0); // 0: assigns a new number
[[nodiscard]] ImRc imFindMatchingLongObject(TmTxnDesc* txn, const ImTextOwner& owner, std::string_view text,
                                            std::string& reference); // imNotFound: no stored text is equal
// Replaces a reference with its text, and does not change other texts.
[[nodiscard]] ImRc imFetchLongObject(TmTxnDesc* txn, const ImTextOwner& owner, std::string& text);
// Like imFetchLongObject, but returns imNotFound for a missing text, without a message.
[[nodiscard]] ImRc imFindLongObject(TmTxnDesc* txn, const ImTextOwner& owner, std::string& text);
[[nodiscard]] ImRc deleteLongObject(TmTxnDesc* txn, const ImTextOwner& owner, std::string_view reference);

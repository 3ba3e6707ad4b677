// Texts that can be longer than their column. A long one stands in pieces elsewhere, and the column has a reference of
// it; short ones stand in the column themselves.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "inventory/im.h"

inline constexpr std::size_t imLongestReference = 40;

struct ImTextOwner { // each has texts of its own
    std::uint32_t node = 0, fs = 0;
    ImLongText kind = ImLongText::accessPattern;
};

bool imIsLongObject(std::string_view text); // a reference, not the beginning of one
// Whoever stores a text that clients choose puts it elsewhere when it begins like a reference, however short it is.
bool imLooksLikeLongObject(std::string_view text);

[[nodiscard]] ImRc imInsertLongObject(tmTxnDesc* txn, const ImTextOwner& owner, std::string_view text,
                                      std::string& reference, std::uint64_t number = 0); // 0: the next one
[[nodiscard]] ImRc imFindMatchingLongObject(tmTxnDesc* txn, const ImTextOwner& owner, std::string_view text,
                                            std::string& reference); // imNotFound
// Puts the text in place of its reference; others stay. A reference that leads to nothing is an error.
[[nodiscard]] ImRc ImFetchLongObject(tmTxnDesc* txn, const ImTextOwner& owner, std::string& text);
// The same where it may lead to nothing, which nobody is told of: imNotFound.
[[nodiscard]] ImRc imFindLongObject(tmTxnDesc* txn, const ImTextOwner& owner, std::string& text);
[[nodiscard]] ImRc DeleteLongObject(tmTxnDesc* txn, const ImTextOwner& owner, std::string_view reference);

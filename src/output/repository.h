// The texts of all messages. They are loaded when the server starts, and never change after that.
#pragma once

#include <span>
#include <string>

#include "kernel/message.h"

class OutStreamDesc;

// Loads the texts from a repository file; no other thread may run yet. The result is empty, or an error text for the
// console.
[[nodiscard]] std::string outLoadMessages(const std::string& fileName);

// Composes a message with inserts only known at run time.
std::string outComposeMsg(std::uint16_t number, std::span<const Insert> inserts);

// "KVQ0123E", the prefix of the text; empty for unknown numbers, parts of texts and headings.
std::string outMsgIdentifier(std::uint16_t number);
std::string outMsgIdentifier(std::uint16_t number, char severity); // for a text that is not in the repository

// I, W, E or S; R: a question to confirm; T: a part of a text; L: a heading; blank: an unknown number.
char outMsgSeverity(std::uint16_t number);

int outGetMsgInsertCount(std::uint16_t number); // -1 for an unknown number

void outShowLanguages(OutStreamDesc* out);

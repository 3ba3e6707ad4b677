// The texts of all messages, loaded once when the server starts and never changed after that: any thread composes
// messages from them without a lock.
#pragma once

#include <span>
#include <string>

#include "kernel/message.h"

class outStreamDesc;

// Takes the texts from a repository file, in place of those loaded before; no other thread may run yet. Answers an
// empty text, or what is wrong with the file, written for the console: without its texts the server must not start.
[[nodiscard]] std::string outLoadMessages(const std::string& fileName);

// As in outmsg.h, for inserts that are only known at run time. An unknown number gives "<<message 123>>"; inserts that
// do not fit the message are reported as a diagnostic and left out. Lines within the text end with '\n'.
std::string outComposeMsg(std::uint16_t number, std::span<const Insert> inserts);

// "KVQ0123E", as it stands before the text; empty for unknown numbers, pieces of text and headings, which have none.
std::string outMsgIdentifier(std::uint16_t number);
std::string outMsgIdentifier(std::uint16_t number, char severity); // of an event whose text came with it

// I, W, E or S; R asks for a confirmation; T is a piece of text, L a heading; a blank for an unknown number.
char outMsgSeverity(std::uint16_t number);

int outGetMsgInsertCount(std::uint16_t number); // -1 for an unknown number

constexpr char outGetNewlineChar() { return '\n'; } // what ends the lines of a text with several

void outShowLanguages(outStreamDesc* out);

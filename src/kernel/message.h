// Numbered messages. Each has the types of its inserts, so that wrong inserts do not compile:
//
//     inline constexpr Message<Text, Text> ADM_INV_ARG{2020};    generated from the files in messages/
//     outTextf(cmd.out, ADM_INV_ARG, cmd.name, token);
//
// A message whose first inserts are the source file and line takes HERE for both.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "kernel/here.h"

template <typename... Inserts> struct Message {
    std::uint16_t number;
};

// One insert of a message. A text that it refers to must live until the call returns.
struct Insert {
    enum Kind : std::uint8_t { text, number, count, hexadecimal, message, here };
    Kind kind;
    std::string_view string; // the text; for `here` the file
    std::uint64_t value = 0; // the number; for `here` the line
};

struct Text : Insert {
    Text(const char* value) : Insert{text, value ? std::string_view(value) : std::string_view()} {}
    Text(std::string_view value) : Insert{text, value} {}
    Text(const std::string& value) : Insert{text, value} {}
    Text(Message<> value) : Insert{message, {}, value.number} {}
};
struct Int : Insert {
    Int(long long value) : Insert{number, {}, static_cast<std::uint64_t>(value)} {}
};
struct UInt : Insert {
    UInt(unsigned long long value) : Insert{count, {}, value} {}
};
struct Hex : Insert {
    Hex(unsigned long long value) : Insert{hexadecimal, {}, value} {}
};
struct Here : Insert {
    Here(SourceLine value) : Insert{here, value.file, static_cast<std::uint64_t>(value.line)} {}
};

// Two forms of an event: the record of output streams, and the record of fixed length, for files and user exits.
#pragma once

#include <array>
#include <cstddef>
#include <span>
#include <vector>

#include "output/events.h"

std::vector<std::byte> eventStreamRecord(const Event& event); // begins with the record kind
Event eventOfStreamRecord(std::span<const std::byte> record); // a record from a stream, without its kind

std::string eventText(const Event& event);

using EventRecord = std::array<std::byte, 3412>;
EventRecord eventRecord(const Event& event);

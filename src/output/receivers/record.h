// The two forms in which events leave: the record of output streams, which other servers' events and consoles share,
// and the record of fixed length that files and user exits get.
#pragma once

#include <array>
#include <cstddef>
#include <span>
#include <vector>

#include "output/events.h"

std::vector<std::byte> eventStreamRecord(const Event& event); // its kind first
Event eventOfStreamRecord(std::span<const std::byte> record); // as it was read from a stream, without its kind

// For people: those of clients and other servers tell behind their identifier where they come from.
std::string eventText(const Event& event);

using EventRecord = std::array<std::byte, 3412>;
EventRecord eventRecord(const Event& event);

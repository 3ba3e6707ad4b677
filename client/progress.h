#pragma once

#include <cstddef>

// Counts what has been sent or received, and shows the sums once a second, on a terminal only. The next message takes
// the place of that line.
void addProgress(std::size_t files, std::size_t bytes);

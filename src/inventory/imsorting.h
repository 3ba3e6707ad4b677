// Sorts a node's archives anew. That takes time in proportion to their number, with the node locked.
#pragma once

#include "inventory/im.h"

class ProcStatus;

enum class ImSorting { byNames, byDescriptions, byDescriptionsAndNames };

[[nodiscard]] ImRc imSortArchives(std::uint32_t node, ImSorting sorting, ProcStatus& status);

// Sorts the archives by descriptions, if necessary. Runs as a process in the calling thread.
[[nodiscard]] ImRc imSortByDescriptions(std::uint32_t node);

std::string imCauseOf(ImRc rc); // the text of a failure, for messages

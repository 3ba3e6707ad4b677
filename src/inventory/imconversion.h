// Changes the order of a node's archives. That takes time in proportion to their number, with the node locked.
#pragma once

#include "inventory/im.h"

class ProcStatus;

enum class ImArchiveOrder { byNames, byDescriptions, byDescriptionsAndNames };

[[nodiscard]] ImRc imOrderArchives(std::uint32_t node, ImArchiveOrder order, ProcStatus& status);

// Sorts the archives by descriptions, if necessary. Runs as a process in the calling thread.
[[nodiscard]] ImRc imStartArchiveConversion(std::uint32_t node);

std::string imCauseOf(ImRc rc); // the text of a failure, for messages

// Work on all archives of a node, which takes as long as there are many. The node is locked meanwhile; what has been
// done when it is cancelled stays.
#pragma once

#include "inventory/im.h"

class procStatus;

enum class ImArchiveOrder { byNames, byDescriptions, byDescriptionsAndNames };

// Brings the archives into this order. People are told how that went.
[[nodiscard]] ImRc imOrderArchives(std::uint32_t node, ImArchiveOrder order, procStatus& status);

// For a session whose client wants to see descriptions, unless the archives are sorted by them already. A process on
// the calling thread, which ends with the session, too.
[[nodiscard]] ImRc imStartArchiveConversion(std::uint32_t node);

std::string imCauseOf(ImRc rc); // for messages about such work

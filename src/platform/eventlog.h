// The machine's own log, for what its administrator must see even when nobody looks at this system.
#pragma once

#include <string_view>

void eventReportError(std::string_view text);
void eventReportInformation(std::string_view text);

// The machine's own log, for events that its administrator must see.
#pragma once

#include <string_view>

void eventReportError(std::string_view text);
void eventReportInformation(std::string_view text);

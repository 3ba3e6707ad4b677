// The machine's own log, for events that its administrator must see without looking at this server.
#pragma once

#include <string_view>

void eventReportError(std::string_view text);
void eventReportInformation(std::string_view text);

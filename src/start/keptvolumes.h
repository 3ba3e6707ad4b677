// Volumes that hold what the database does not know: dumps that start modes have written, and whatever is newer than
// the state to which it was restored. They stand in a file until the next start enters them in the volume history.
// There all but exports count as dumps, so that they are not overwritten until an administrator deletes these entries.
#pragma once

#include <string>
#include <vector>

struct StartRequest;
struct VolHistRow;

std::vector<VolHistRow> readHistory(); // the volume history from its files, if there are any

// Add volumes to the file. False after a message.
[[nodiscard]] bool keepVolumes(const std::vector<VolHistRow>& entries); // the volumes of these entries
[[nodiscard]] bool keepVolumes(const std::string& deviceClass, const std::vector<std::string>& volumes);

int startKeptVolumes(const StartRequest&);

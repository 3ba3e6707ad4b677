// Volumes that the database does not know. They are listed in a file, and the next start enters them in the volume
// history, so that they are not overwritten.
#pragma once

#include "db/tb.h"

#include <string>
#include <vector>

struct StartRequest;
struct VolHistRow;
class TmTxnDesc;

std::vector<VolHistRow> readHistory(); // the volume history from its files, if there are any

// Add volumes to the file. False after a message.
[[nodiscard]] bool keepVolumes(const std::vector<VolHistRow>& entries);
[[nodiscard]] bool keepVolumes(const std::string& deviceClass, const std::vector<std::string>& volumes);

// After a restore: keeps those volumes that this server has written since the backup, whatever their names are. Their
// ids are left out from now on, and an entry of the volume history has them.
[[nodiscard]] TbRc keepNewerVolumes(TmTxnDesc* txn);

int startKeptVolumes(const StartRequest&);

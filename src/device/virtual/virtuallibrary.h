// A folder that answers like a tape library. It begins with one file, `library`:
//
//     serial VL1               of the library
//     slots 10
//     ports 2
//     drive LTO5 VD1           a line for each drive: its generation, LTO1 to LTO9, K7X6-2, K7X6, DLTS4 or 9840,
//                              and its serial number
//     drive LTO5 VD2 3000000000000002     with a world-wide name
//
//     drive UDO2 OD1           takes disks: UDO1, UDO2, MO9100 or MO23G, or the write-once WORM12 or WORM14
//
// The server is given the folder's `changer`, `drive0`, `drive1`... as devices. Drives, `slot0`... and `port0`... are
// folders for one cartridge each: a file whose name is the barcode. People move cartridges by renaming the files. A new
// cartridge is an empty file, or one with a text: "megabytes 20", "worm". A barcode may end in the medium type (L5; LV:
// write-once); barcodes of cleaning cartridges begin with CLN. A file without write permission is a write-protected
// cartridge. What lies in the folder `drive0.next` is in the drive's own loader. A disk lies with its side B up while
// its file's name ends in .B.
//
// The folder can be a library with a manager of its own, the device `manager`. Its cartridges have names of up to six
// characters.
//
// For tests, each line of the file `faults` has a device report a fault once:
//
//     drive0 0A 3/0C/00        the next WRITE (operation code; *: any command) ends with this sense key and code
//     drive0 0A 3/0C/00 deferred    the same, reported for blocks that the drive has taken before
//     drive0 16 reserved       another system has the drive; "busy": the drive has no time
//     drive0 alert 20          the drive reports alert 20 when it is asked for its alerts next
//     manager 1 69             the next mount fails with this sense byte (2: demount, 4: category, 7: query, 8: wait)
//     manager state 0200       the library is in this state when it is asked next
//
// Several processes may use a library at once, but not the same drive.
#pragma once

#include "platform/controlpoint.h"
#include "platform/scsi.h"
#include "platform/scsidevices.h"

// Open a virtual device; `error` is the result, as of scsiOpen. False: the name is not that of a virtual device.
bool virtualOpen(const std::string& name, std::unique_ptr<ScsiLink>& link, int& error);
bool virtualOpen(const std::string& name, std::unique_ptr<ControlPoint>& point, int& error);
// The changer and the drives of the folder that has this device; empty: the device is not virtual.
std::vector<ScsiDevice> virtualList(const std::string& name);

// Tape drives and changers that are connected to a file server, which passes on this server's SCSI commands.
#pragma once

#include <memory>
#include <string>

#include "platform/scsi.h"

std::string ndmpDeviceName(const std::string& mover, const std::string& device);           // "//NAS1/rst0"
std::string ndmpNameAtFiler(const std::string& name);                                      // "rst0" again
bool ndmpOpenDevice(const std::string& name, std::unique_ptr<ScsiLink>& link, int& error); // as ScsiOpenRemote

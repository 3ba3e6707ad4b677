// The program that manages the media of an EXTERNAL library. The server says a line and gets one in answer:
//
//     MOUNT LIB VOL001 READWRITE LTO_ULTRIUM5,LTO_ULTRIUM4 60 korb 1
//     MOUNT LIB VOL001 COMPLETE ON /dev/nst0, RESULT=SUCCESS
//
// docs/external.md tells them all, for who writes such a program.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "device/mms/mms.h"
#include "platform/program.h"

class ExtManager // one run of the program, for one thread at a time
{
public:
    ~ExtManager();
    // By the path to the library, and ready for its requests. After a message when it fails.
    [[nodiscard]] static MmsRc start(const std::string& library, std::unique_ptr<ExtManager>& manager);

    // Each returns after a message when it fails. mmsTold: this volume cannot be used; mmsCancelled, mmsFailed.
    //
    // The volume, or any scratch one when the mount names none, into a drive that the manager chooses.
    [[nodiscard]] MmsRc mount(const MmsMount& mount, std::string& volume, std::string& device);
    [[nodiscard]] MmsRc dismount(const std::string& volume);
    [[nodiscard]] MmsRc release(const std::string& volume); // it is a scratch one again
    [[nodiscard]] MmsRc eject(const std::string& volume, const std::string& location);
    [[nodiscard]] MmsRc query(const std::string& volume, bool& isInLibrary);
    [[nodiscard]] MmsRc beginBatch(); // what follows belongs together
    [[nodiscard]] MmsRc endBatch();

private:
    explicit ExtManager(std::string library) : library(std::move(library)) {}
    int exchange(const std::string& request, std::string& told, std::uint32_t minutes = 0);
    MmsRc order(const char* request, const std::string& subject, const std::string& details = {});
    MmsRc orderFor(const char* request, const std::string& volume, const std::string& details = {});
    MmsRc answerOf(const char* request, int code) const;

    const std::string library;
    Program program{};
};

// The media of a device type, as managers call them, on which the format is read or written; 0: any format. Empty:
// there are none.
std::string ExtMediaTypeList(std::uint32_t deviceType, std::uint32_t format, bool writes);

// The program that manages the media of an EXTERNAL library. The server sends a line and gets one in answer:
//
//     MOUNT LIB SCRTCH READWRITE LTO_ULTRIUM5,LTO_ULTRIUM4 60 korb 1
//     MOUNT LIB VOL001 COMPLETE ON /dev/nst0, RESULT=SUCCESS
//
// docs/external.md describes all requests.
#pragma once

#include <memory>
#include <string>

#include "device/mms/mms.h"
#include "platform/program.h"

class ExtManager // one run of the program, for one thread at a time
{
public:
    ~ExtManager();
    // Starts the program that the library's path names, and waits until it is ready.
    [[nodiscard]] static MmsRc start(const std::string& library, std::unique_ptr<ExtManager>& manager);
    [[nodiscard]] static MmsRc startFrom(const std::string& path, const std::string& library,
                                         std::unique_ptr<ExtManager>& manager);

    // All routines report their errors. mmsTold: this volume cannot be used.
    //
    // Mounts the volume of `mount`, or any scratch volume if it has none, in a drive that the manager chooses.
    [[nodiscard]] MmsRc mount(const MmsMount& mount, std::string& volume, std::string& device);
    [[nodiscard]] MmsRc dismount(const std::string& volume);
    [[nodiscard]] MmsRc release(const std::string& volume); // makes the volume a scratch one
    [[nodiscard]] MmsRc eject(const std::string& volume, const std::string& location);
    [[nodiscard]] MmsRc query(const std::string& volume, bool& isInLibrary);
    [[nodiscard]] MmsRc beginBatch(); // for requests that belong together
    [[nodiscard]] MmsRc endBatch();

private:
    explicit ExtManager(std::string library) : library(std::move(library)) {}
    int exchange(const std::string& request, std::string& told, std::uint32_t minutes = 0);
    int await(std::string& answer, std::uint32_t minutes); // 0, or the system's error number
    MmsRc order(const char* request, const std::string& subject, const std::string& details = {});
    MmsRc orderFor(const char* request, const std::string& volume, const std::string& details = {});
    MmsRc answerOf(const char* request, int code) const;

    const std::string library;
    Program program{};
    bool owesAnswer = false; // the last request was given up; its answer can still come
};

// The names of the media that drives of this type can read or write in this format (0: any format).
std::string extMediaTypeList(std::uint32_t deviceType, std::uint32_t format, bool writes);

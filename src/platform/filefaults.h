// What a test can do to the files of this process: let single operations fail, fill the disk, cut the power. Only
// builds with KORB_POINTS know this; as long as no test uses it, each operation costs the test of a flag.
//
// A real process takes the same from outside, by the environment variable KORB_FAULTS: words, separated by ";".
//
//     KORB_FAULTS="unsynced /tmp/x/journal; end log.force.beforeSync 3"
//
//     end POINT [PASS]            the process ends there as if the power had failed
//     fail POINT ERROR [PASS]     the point answers that error number
//     open|read|write|sync NAME ERROR [PASS]    so does that operation on files with NAME in their path
//     space BYTES                 the disk takes only so much more
//     unsynced JOURNAL            what the process before this one had not synced is lost; this one keeps a journal too
//     clock SECONDS               the wall clock jumps
#pragma once

#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <string>

enum class FileOperation { open, read, write, sync };

struct FileFault {
    FileOperation operation;
    std::string name;            // in the path of the file
    int error = EIO;             // 0: only a short transfer, which no caller may notice
    unsigned pass = 1;           // which of these operations from now on
    bool lasts = false;          // all later ones fail too
    std::size_t bytesBefore = 0; // so much of a transfer is done before it fails
};
void fileFail(const FileFault& fault);
void filesSetSpace(std::uint64_t bytes); // by which files may still grow; counts down
void filesForgetFaults();                // of both kinds

// A power failure: files go back to what was synced last. What was not is kept in a journal, so that it can be lost by
// this process, or by the next one if this one was killed. A process that ends normally removes the journal.
void filesKeepUnsynced(const std::string& journal);
// From here on nothing reaches the disk, though the process is told so: whatever a test still has to end may end.
void filesCutPower();
// Puts the files back and ends the journal. With a seed some pages that were not synced have reached the disk after
// all.
void filesLoseUnsynced(const std::string& journal, unsigned seed = 0);

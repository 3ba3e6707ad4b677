// Faults that a test can cause in the files of this process: failing operations, a full disk, a power failure. Only
// builds with KORB_POINTS have them.
//
// A program that a test starts takes its faults from the environment variable KORB_FAULTS, where ";" separates them:
//
//     KORB_FAULTS="unsynced /tmp/x/journal; end log.force.beforeSync 3"
//
//     end POINT [PASS]            the process ends at the point; PASS 3: when a thread gets there for the third time
//     fail POINT ERROR [PASS]     the code at the point gets this error number
//     open|read|write|sync NAME ERROR [PASS]    the operation fails on files with NAME in their path
//     space BYTES                 so many bytes are free on the disk
//     unsynced JOURNAL [SEED]     undoes what the process before this one had not synced, then keeps a new journal
//     clock SECONDS               the wall clock is set ahead
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

enum class FileOperation { open, read, write, sync };

struct FileFault {
    FileOperation operation;
    std::string name;
    int error = EIO;             // 0: no failure, only a short transfer
    unsigned pass = 1;           // which of these operations fails
    bool lasts = false;          // all later operations fail, too
    std::size_t bytesBefore = 0; // so many bytes are transferred before the failure
};
void fileFail(const FileFault& fault);
void filesSetSpace(std::uint64_t bytes); // free space for files that grow; counts down
void filesForgetFaults();

// Notes unsynced changes in a journal, so that filesLoseUnsynced can simulate a power failure.
void filesKeepUnsynced(const std::string& journal);
// From here on writes succeed but do not reach the disk.
void filesCutPower();
// Undoes unsynced changes and ends the journal. With a seed, some of the pages stay.
void filesLoseUnsynced(const std::string& journal, unsigned seed = 0);

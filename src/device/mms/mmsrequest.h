// Requests to the operator, for what only a person can do:
//
//     OpRequest request({.what = OpAsk::mount, .volume = name, .drive = mmsGetDriveName(drive), .minutes = 60});
//     while (!isInDrive())
//         if (MmsRc rc = request.await()) return rc;
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "device/mms/mms.h"

class OutStreamDesc;

enum class OpAsk {
    mount,
    mountSide,
    insertIntoSlot,
    removeFromSlot,
    insertIntoPort,
    removeFromPort,
    insertIntoLibrary,
    fetch, // fetch the volume and check it in
    exchangeInPort,
    nameVolume, // tell the volume's name by REPLY LABEL=
    fillPorts,
    emptyPorts,
};

// Nearly a week, which messages show as 0 minutes. Of these requests only emptyPorts can be cancelled.
inline constexpr std::uint32_t mmsNoTimeLimit = 10'000;

struct OpQuestion {
    OpAsk what = OpAsk::mount;
    std::string deviceType = "ANY";
    std::string volume{};
    bool writes = false;
    bool isSideB = false;
    std::string drive{}; // its name in messages
    std::string library{};
    std::string location{};
    unsigned slot = 0;
    std::uint32_t minutes = 60; // until the request is given up
};

class OpRequest
{
public:
    explicit OpRequest(OpQuestion question);
    ~OpRequest();
    OpRequest(const OpRequest&) = delete;
    OpRequest& operator=(const OpRequest&) = delete;

    // Waits until the caller should look whether the request is met: after a reply, and every few seconds.
    // mmsTold: the request's time is over, or it was cancelled with PERMANENT. The caller must hold no mutex.
    [[nodiscard]] MmsRc await();
    // The label in the reply that ended the last await(). Null: no reply came.
    const std::string* reply() const { return itsReply ? &*itsReply : nullptr; }
    void remindNow() { isReminderDue = true; } // the next await() reminds the operators at once

    const OpQuestion question;
    const int number;

private:
    friend int mmsQueryOpRequests(OutStreamDesc*, int);
    friend int mmsShowOpRequests(OutStreamDesc*, int);
    friend bool mmsReplyOpRequest(int, const std::string&);
    friend std::vector<struct OpCancelled> mmsCancelOpRequest(int, bool);
    int minutesLeft() const;
    bool canBeCancelled() const;
    MmsRc lookAfter();

    // Changed only by the waiting thread.
    std::optional<std::string> itsReply{};
    bool isReminderDue = true;
    const std::uint64_t beganNs;
    std::uint64_t remindedNs = 0;

    // Protected by the mutex of all requests.
    std::optional<std::string> given{}; // a reply that await() has not returned yet
    MmsRc ended = mmsOk;
    bool isWaiting = false;
};

// While it exists, `tell` is called each time that the operators are reminded of a request of this thread.
class OpNotice
{
public:
    explicit OpNotice(std::function<void()> tell);
    ~OpNotice();
    OpNotice(const OpNotice&) = delete;
    OpNotice& operator=(const OpNotice&) = delete;
};

// For the commands of operators. The number 0 stands for all requests, except in a reply.
bool mmsHasOpRequests();
int mmsQueryOpRequests(OutStreamDesc* out, int number); // returns how many it has shown
int mmsShowOpRequests(OutStreamDesc* out, int number);
bool mmsReplyOpRequest(int number, const std::string& label);
struct OpCancelled {
    int number;
    std::string volume;
    bool isRefused;
};
std::vector<OpCancelled> mmsCancelOpRequest(int number, bool isPermanent);

// Objects on their way between clients and the storage. Most stored objects begin with a header: the verb that
// describes the object.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "session/verbs/verb.h"

struct SmSession;

// ---- From the client -----------------------------------------------------------------------------------------------

// Begins to receive the client's next object. smRecvVerb must not be called until the object has ended or was dropped.
// The storage gets `header` in front of the data. 0, or -1: the session has ended.
[[nodiscard]] int smBeginDataRecv(SmSession& sess, std::span<const std::byte> header = {});

// Fills the buffer for the storage. Fewer bytes: the object has ended. -1: the object has not arrived completely.
[[nodiscard]] int smRecvNextData(SmSession& sess, std::span<std::byte> buffer, std::size_t& received);

// Drops what is left of the object. A client that asks whether it shall go on is told not to.
[[nodiscard]] int smAbsorbData(SmSession& sess);

// Whether a verb that came since the last call had a wrong checksum. True: the transaction must not be committed.
bool smTakeCrcFailure(SmSession& sess);

// ---- To the client -------------------------------------------------------------------------------------------------

struct ObjectSend {
    std::uint16_t headerSize = 0; // of the stored header; 0: not known
    bool sendsHeader = false;
    bool isPartial = false;      // only a part of the data is sent, without the stored header
    std::uint64_t confirmAt = 0; // after so many bytes the client is asked once whether it wants more; 0: not asked
    bool isBegun = false;        // the stored header has been handled already
};

// Begins to send an object. smSetRetrieveLength then gets the stored size, header included.
void smBeginDataSend(SmSession& sess, const ObjectSend& object);
[[nodiscard]] int smSetRetrieveLength(SmSession& sess, std::uint64_t storedSize); // -1: the session has ended

enum SendDataRc {
    sendDataFailed = -1, // the session has ended, or the client gets no more of the object
    sendDataOk = 0,
    sendDataBadHeader = 13,
    sendDataInvalidHeader = 14,
    sendDataShredded = 24,
};
// Sends the object's next piece.
[[nodiscard]] int smSendData(SmSession& sess, std::span<const std::byte> piece);

// Asks the client whether it wants the data that comes next. 0: yes.
[[nodiscard]] int smSendConfirm(SmSession& sess);

// The 4 bytes that replace a stored object whose data was shredded.
std::span<const std::byte> smGetDummyShredVerb();

// ---- No-query restores ----------------------------------------------------------------------------------------------

// In these restores the server chooses the order of the objects, and describes each one to the client before its data.

struct ObjectNow { // the present attributes of an object, which can differ from its stored header
    std::string highLevel, lowLevel, owner, objInfo, alias, mgmtClass, copyGroup;
    std::uint8_t state = 1; // 1 active, 2 inactive
    std::uint8_t type = 0;  // the object's type in the inventory
    std::uint64_t baseObjId = 0;
    bool bypassToken = false;
    bool isSpaceManaged = false; // the client recalls the file from space management
    bool fromEbcdic = false;     // the names in the stored header must be converted
};

enum class NqrState : std::uint8_t {
    none = 0,
    begun = 1,
    described = 2, // the client has got the description
    skipped = 3,   // the client does not want the object
    ended = 4,     // the client wants no more objects
    announced = 5, // the client has got a description from the inventory, and does not get the stored header
};

// The objects that the client must confirm before it gets them. nextObject: the next object, and then only large ones.
enum class ConfirmMode : std::uint8_t { everyObject = 0, largeObjects = 1, nextObject = 2 };

// The settings and the progress of a no-query restore.
struct SmRestore {
    bool isRunning = false;
    NqrState state = NqrState::none;
    ConfirmMode confirm = ConfirmMode::everyObject;
    std::uint64_t confirmSize = 0;     // the limit for large objects
    std::uint32_t confirmInterval = 0; // after so many data verbs the client is asked if it wants more; 0: not asked
    std::uint32_t sinceConfirm = 0;
    std::uint64_t objectBytes = 0;

    std::function<bool(ObjectNow&)> describe = nullptr; // false: the object cannot be sent, which has been reported
    std::function<bool()> sendBackupVerb = nullptr;     // describes the object as the inventory knows it
    std::function<bool()> sendMigratedVerb = nullptr;   // describes a space-managed file
};
SmRestore& smRestoreOf(SmSession& sess);

// ---- Storage agents ------------------------------------------------------------------------------------------------

// Keeps a storage agent's session with the server alive. False: the server is lost.
extern bool (*const smKeepServerAwake)();

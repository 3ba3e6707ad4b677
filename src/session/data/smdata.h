// Objects on their way between clients and the storage. A stored object consists of its header, the verb that describes
// it (see smIsNormInsertVerb), and the client's data. Over the connection the data travels in a run of data verbs,
// which ends with whatever verb comes next.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "session/verbs/verb.h"

struct SESSDESC;

// ---- From the client -----------------------------------------------------------------------------------------------

// Begins to receive the client's next object. Until the object has come to its end, or has been dropped, the session
// receives no verbs. The storage gets `header` in front of the data. 0, or -1: the session has ended.
[[nodiscard]] int SmBeginDataRecv(SESSDESC& sess, std::span<const std::byte> header = {});

// The source that the storage reads from: fills the buffer. Fewer bytes: the object has ended. -1: the session has, or
// the client gave the object up.
[[nodiscard]] int SmRecvNextData(SESSDESC& sess, std::span<std::byte> buffer, std::size_t& received);

// Drops what is left of the object, so that the next verb can be received. A client that asks whether it shall go on
// gets the status as its answer: 1 yes, 2 no.
[[nodiscard]] int SmAbsorbData(SESSDESC& sess, std::uint8_t confirmStatus);

// Whether data that came since the last call had a wrong checksum. Then the transaction must not be committed.
bool smTakeCrcFailure(SESSDESC& sess);

// ---- To the client -------------------------------------------------------------------------------------------------

struct ObjectSend {
    int headerSize = 0;          // of the stored header, as the inventory knows it; 0, -1: not known
    bool sendsHeader = false;    // the client gets it, too, as it was stored
    bool isPartial = false;      // a part of the data, for PartialObjData; there is no header in front
    std::uint64_t confirmAt = 0; // after so many bytes the client is asked whether it wants more; 0: never
    bool isBegun = false;        // what stands in front of the data has passed already
};

// Called before the first piece of each object. The storage then tells the object's stored size, header included.
void SmBeginDataSend(SESSDESC& sess, const ObjectSend& object);
[[nodiscard]] int SmSetRetrieveLength(SESSDESC& sess, std::uint64_t storedSize); // -1: the session has ended

enum SendDataRc {
    sendDataFailed = -1, // the session has ended, or the client wants no more
    sendDataOk = 0,
    sendDataBadHeader = 13,
    sendDataInvalidHeader = 14,
    sendDataShredded = 24,
};
// The sink that the storage writes to, in the order of the object's bytes.
[[nodiscard]] int SmSendData(SESSDESC& sess, std::span<const std::byte> piece);

// Asks the client whether it wants what comes next. 0: yes.
[[nodiscard]] int SmSendConfirm(SESSDESC& sess);

// What stands in place of a stored object whose data was destroyed on purpose; 4 bytes.
std::span<const std::byte> smGetDummyShredVerb();

// ---- No-query restores ----------------------------------------------------------------------------------------------

// Here the server chooses the order of the objects, and tells the client of each one before its data.

struct ObjectNow { // what became of an object since its header was stored
    std::string highLevel, lowLevel, owner, objInfo, alias, mgmtClass, copyGroup;
    std::uint8_t state = 1; // 1 active, 2 inactive
    std::uint8_t type = 0;  // as the inventory numbers it; 10 needs its base object
    std::uint64_t baseObjId = 0;
    bool bypassToken = false;
    bool isSpaceManaged = false; // the client gets it as it would from space management, without data
    bool fromEbcdic = false;     // the names in its header are to be converted
};

enum class NqrState : std::uint8_t {
    none = 0,
    begun = 1,
    described = 2, // with the first data
    skipped = 3,   // the client does not want it
    ended = 4,     // the client wants no more at all
    announced = 5, // described and confirmed before the data
};

enum class ConfirmMode : std::uint8_t { everyObject = 0, largeObjects = 1, nextObject = 2 }; // after that large ones

// The restore fills this when it begins, and sets the state for each object.
struct SmRestore {
    bool isRunning = false;
    NqrState state = NqrState::none;
    ConfirmMode confirm = ConfirmMode::everyObject;
    std::uint64_t confirmSize = 0;     // from which on an object is large
    std::uint32_t confirmInterval = 0; // data verbs between two questions, as the client wants it; 0: none
    std::uint32_t sinceConfirm = 0;    // data verbs
    std::uint64_t objectBytes = 0;     // data of the object that were sent

    std::function<bool(ObjectNow&)> describe = nullptr; // false: it cannot be sent, which has been reported
    std::function<int()> sendBackupVerb = nullptr;      // describes the object as the inventory knows it; 0: sent
    std::function<int()> sendMigratedVerb = nullptr;    // the same for one that is space-managed
};
SmRestore& smRestoreOf(SESSDESC& sess);

// ---- Storage agents ------------------------------------------------------------------------------------------------

// What a storage agent does for its own session with the server before every piece of a client's data. False: the
// server is lost.
extern bool (*const smKeepServerAwake)();

// Stores and restores images that a file server makes. They come over the network into a storage pool of this server,
// or go to tapes of the file server.
#include <algorithm>

#include "messages/nas.h"
#include "nas/ndmp/ndmptape.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "storage/ssformat.h"

static constexpr const char* dumpDate = "DUMP_DATE"; // what the next backup needs to find the changes

// ---- Parameters for the file server --------------------------------------------------------------------------------

static NdmpRc chooseType(NdmpSession& session, bool isSnapMirror, std::string& type)
{
    std::vector<std::string> types;
    const NdmpRc rc = session.getBackupTypes(types);
    // A file server that can't list its types is no failure here: the list stays empty and "dump"
    // is assumed below. With a list, "dump" is preferred, then "tar", then whatever comes first.
    if (rc && rc != ndmpNotSupported) return rc;
    const auto has = [&types](const char* name) { return std::find(types.begin(), types.end(), name) != types.end(); };
    if (isSnapMirror) {
        type = ndmpSnapMirrorType;
        return has(ndmpSnapMirrorType) ? ndmpOk : ndmpNotSupported;
    }
    type = types.empty() || has("dump") ? "dump" : has("tar") ? "tar" : types.front();
    return ndmpOk;
}

// A token tells the type and the date of an image.
static std::string makeToken(const std::string& type, const NdmpData::Values& values)
{
    // For type "dump" and date "123" the token is "dump 123". A token that would exceed
    // ndmpTokenSize is dropped rather than cut, because a cut date would be a wrong base for the
    // next backup.
    for (const auto& [name, value] : values)
        if (name == dumpDate && !value.empty() && type.size() + 1 + value.size() <= ndmpTokenSize)
            return type + " " + value;
    return {};
}

static NdmpData::Values valuesFor(const std::string& path, const std::string& type, const std::string& baseToken)
{
    // The base token decides between a full and a differential image. An empty one gives level 0
    // and date 0; "dump 123" gives level 1 and date 123, the part behind the first space.
    const bool isFull = baseToken.empty();
    return {{"TYPE", type},
            {"FILESYSTEM", path},
            {"PREFIX", path},
            {"LEVEL", isFull ? "0" : "1"},
            {"BASE_DATE", isFull ? "0" : baseToken.substr(baseToken.find(' ') + 1)},
            {"UPDATE", "n"}};
}

// Keeps the causes that have a storage code of their own; the others become the caller's
// `otherwise`, which tells which side failed.
static BfRc whyFailed(NdmpRc rc, BfRc otherwise)
{
    switch (rc) {
    case ndmpCancelled:
        return bfCancelled;
    case ndmpNoMemory:
        return bfNoMemory;
    case ndmpNotSupported:
        return bfNotSupported;
    default:
        return otherwise;
    }
}

static BfRc openSession(NdmpSession& session, const std::string& name, MoverPointer& mover)
{
    if (naObtainDmAttr(name, mover) != naOk) {
        outDiagf(HERE, "Data mover %s is not defined.", name.c_str());
        return bfUnavailable;
    }
    if (!mover->isOnline) {
        outMsgf(SPI_NAS_MOVER_OFFLINE, name);
        return bfUnavailable;
    }
    const NdmpRc rc = session.open(*mover);
    // Also called after a success, for which it prints nothing.
    ndmpTellOpen(nullptr, *mover, rc);
    return rc ? whyFailed(rc, bfUnavailable) : bfOk;
}

// ---- Storing -------------------------------------------------------------------------------------------------------

namespace
{
class Incoming // gives the bytes of an image to the storage
{
public:
    // The header is kept as a view, so its text must outlive the storing.
    Incoming(NdmpData& data, std::string_view header) : data(data), header(std::as_bytes(std::span(header))) {}
    int operator()(std::span<std::byte> buffer, std::size_t& received);
    NdmpRc failure() const { return rc; }

private:
    NdmpData& data;
    std::span<const std::byte> header;
    // The storage only sees -1 from the call, so the real cause is kept here for failure().
    NdmpRc rc = ndmpOk;
    bool isOver = false;
};
} // namespace

// Gives the header, then the data of the image. Without any data the header is not given either, so that no object is
// stored.
int Incoming::operator()(std::span<std::byte> buffer, std::size_t& received)
{
    received = 0;
    while (received < buffer.size() && !isOver) {
        std::byte first;
        std::size_t got = 0;
        // The first receive goes into a single separate byte, so the header is written only once
        // it is certain that data follows. With a header of 10 bytes, that byte lands at
        // buffer[10] and `received` becomes 11; the loop then fills the rest. The first buffer
        // must have room for the header and one byte more.
        const bool isFirst = data.bytes() == 0;
        const std::span<std::byte> room = isFirst ? std::span(&first, 1) : buffer.subspan(received);
        if ((rc = data.receive(room, got))) return -1;
        isOver = got == 0;
        // The end of the data does not prove that the backup went well. The result that the file
        // server reports decides whether the image counts as complete.
        if (isOver && (rc = data.awaitEnd())) return -1;
        if (!isFirst || isOver) {
            received += got;
            continue;
        }
        std::copy(header.begin(), header.end(), buffer.begin());
        buffer[header.size()] = first;
        received = header.size() + 1;
    }
    return 0;
}

static NdmpRc start(NdmpData& data, const NdmpBackup& backup, const std::string& type)
{
    NdmpData::Values values = valuesFor(backup.path, type, backup.baseToken);
    values.emplace_back("HIST", backup.history ? "y" : "n");
    values.emplace_back("DIRECT", "y"); // the file server then tells the places of files in the image
    return data.startBackup(type, values, backup.history);
}

static BfRc storeHere(BfSession& storage, TmTxnDesc* txn, const BfNewObject& object, const NdmpBackup& backup,
                      const std::string& type, NdmpData& data)
{
    // The data connection has to exist before the backup is started, as the file server begins to
    // write to it.
    NdmpRc failure = data.connect();
    if (!failure) failure = start(data, backup, type);
    if (failure) return whyFailed(failure, bfSourceFailed);
    Incoming incoming(data, backup.header);
    BfRc rc = bfCreate(storage, txn, object, std::ref(incoming));
    if (!rc) rc = bfEndObject(storage, txn);
    // bfSourceFailed only says that Incoming gave up. Its kept result tells more: a cancelled
    // transfer becomes bfCancelled, for example.
    return rc == bfSourceFailed ? whyFailed(incoming.failure(), rc) : rc;
}

static BfRc storeOnTapes(BfSession& storage, TmTxnDesc* txn, const BfNewObject& object, NdmpTapeImage& image)
{
    bool isTaken = false;
    const std::optional<BfRc> taken = bfCreateByAgent(storage, txn, object, {}, image, isTaken);
    // No value means that no drive could be had, which is reported as bfNoDrive.
    if (!taken) outMsgf(SPI_NAS_NO_DRIVE, image.name(), std::string(object.pool));
    BfRc rc = taken.value_or(bfNoDrive);
    if (!rc) rc = bfEndObject(storage, txn);
    return rc == bfSourceFailed ? whyFailed(image.failure(), rc) : rc;
}

BfRc ndmpStoreImage(BfSession& storage, TmTxnDesc* txn, const std::string& name, const BfNewObject& object,
                    const NdmpBackup& backup, NdmpStored& stored)
{
    NdmpSession session;
    MoverPointer mover;
    std::string type;
    StoragePool pool{std::string(object.pool)};
    // Checked before the sign-on, so that a wrong pool costs no connection to the file server.
    if (ssFindPool(txn, pool) != ssOk) return bfNoPool;
    if (const BfRc rc = openSession(session, name, mover)) return rc;
    if (const NdmpRc rc = chooseType(session, backup.isSnapMirror, type)) return whyFailed(rc, bfSourceFailed);
    // A differential image needs a base of the same type: a base "tar 123" is refused if "dump" is
    // chosen now. The space in the comparison keeps a type from matching a longer one that begins
    // alike.
    if (!backup.baseToken.empty() && !backup.baseToken.starts_with(type + " ")) return bfNotSupported;
    NdmpData data(session, mover->highAddress, backup.progress);
    // The callback connects the data to the open tape before it starts the backup. It holds
    // references to `data`, `backup` and `type`, which is why it must not be used after this
    // function returns. Only the route to tapes uses this object.
    NdmpTapeImage image(session, data, name, [&] {
        const NdmpRc failed = data.connectTape(true, {0, ndmpUnknown});
        return failed ? failed : start(data, backup, type);
    });
    BfNewObject alone = object;
    alone.joinsOthers = false;
    const BfRc rc = ssIsNative(pool) ? storeHere(storage, txn, alone, backup, type, data)
                                     : storeOnTapes(storage, txn, alone, image);
    TRACE(SPI, "Image of %s from data mover %s: %llu bytes, rc=%d.", backup.path.c_str(), name.c_str(),
          static_cast<unsigned long long>(data.bytes()), rc);
    if (rc) return rc;
    NdmpData::Values values;
    (void)data.getValues(values); // without these values there are no differential backups
    stored = {data.bytes(), makeToken(type, values)};
    return bfOk;
}

// ---- Restoring -----------------------------------------------------------------------------------------------------

static NdmpRc start(NdmpSession& session, NdmpData& data, const NdmpRestore& restore)
{
    // The token names the type that made the image: "dump 123" gives "dump". Without a token the
    // type is chosen anew, as for a backup.
    std::string type = restore.token.substr(0, restore.token.find(' '));
    if (type.empty())
        if (const NdmpRc rc = chooseType(session, restore.isSnapMirror, type)) return rc;
    // The token " 0" is not empty, so it gives level 1, and the part behind its space gives the
    // date 0.
    NdmpData::Values values = valuesFor(restore.sourcePath, type, restore.isDifferential ? " 0" : "");
    // Direct access needs a position for each name. The test for an empty list is needed because
    // all_of is true for it, though without names there is no position to go to.
    const bool isDirect = !restore.names.empty() && std::all_of(restore.names.begin(), restore.names.end(),
                                                                [](const NdmpName& name) { return name.hasPosition; });
    values.emplace_back("DIRECT", isDirect ? "y" : "n");
    return data.startRecover(type, values, restore.names, restore.targetPath);
}

// Sends the part of the image that the file server wants to read, and ends the data if it wants more than there is.
static BfRc send(BfSession& storage, std::uint64_t object, std::uint32_t headerSize, const NdmpRange& wish,
                 NdmpData& data, NdmpRc& failure)
{
    const BfSink sink{[&](std::span<const std::byte> piece) { return failure = data.send(piece); }};
    // The file server counts from the start of the image, which lies behind the header in the
    // stored object: with a header of 16 bytes, offset 1000 is read at 1016.
    const std::uint64_t offset = headerSize + wish.offset;
    // Must return here, because a length of 0 would make the storage read up to the end.
    if (wish.length == 0) return bfOk;
    // A sum below one of its parts has overflowed, so the offset can't be in the object.
    if (offset < wish.offset) failure = ndmpFailed;
    if (failure) return bfSinkFailed;
    // An open-ended wish is treated like one that passes the end: the object is read from the
    // offset to its end, and closing the data connection tells the file server that no more will
    // come. A start beyond the end closes it as well, and is no error.
    BfRc rc = wish.length == ndmpUnknown ? bfPastEnd : bfRtrv(storage, object, {offset, wish.length}, sink);
    if (rc != bfPastEnd && rc != bfBeyondEnd) return rc;
    rc = bfRtrv(storage, object, {offset, 0}, sink);
    if (!rc || rc == bfBeyondEnd) data.endSending();
    return rc == bfBeyondEnd ? bfOk : rc;
}

static BfRc restoreFromHere(BfSession& storage, std::uint64_t object, const NdmpRestore& restore, NdmpSession& session,
                            NdmpData& data, NdmpRc& failure)
{
    failure = data.connect();
    if (!failure) failure = start(session, data, restore);
    while (!failure) {
        NdmpRange wish;
        bool hasEnded = false;
        failure = data.awaitReadRequest(wish, hasEnded);
        if (failure || hasEnded) break;
        const BfRc rc = send(storage, object, restore.headerSize, wish, data, failure);
        // Errors of the storage go straight to the caller. bfSinkFailed means that sending failed,
        // and `failure` has the cause.
        if (rc && rc != bfSinkFailed) return rc;
        if (rc && data.isOver()) failure = ndmpOk; // the file server has read all that it needs
    }
    return failure ? bfSinkFailed : bfOk;
}

BfRc ndmpRestoreImage(BfSession& storage, const std::string& name, std::uint64_t object, const NdmpRestore& restore)
{
    NdmpSession session;
    std::optional<NdmpData> data;
    NdmpRc failure = ndmpOk;
    bool isHere = false;
    const auto begin = [&] {
        MoverPointer mover;
        // The old NdmpData stops its work through the session's connection when it is destroyed,
        // so it must go before that connection is closed.
        data.reset();
        session.connection().close();
        const BfRc rc = openSession(session, name, mover);
        if (!rc) data.emplace(session, mover->highAddress, restore.progress);
        return rc;
    };
    if (const BfRc rc = begin()) return rc;
    // Called if the storage itself would deliver the image. The bytes are refused, since the file
    // server has to say which parts it wants; `isHere` then leads to restoreFromHere, which reads
    // the object by those wishes.
    BfSink where{[&](std::span<const std::byte>) {
        isHere = true;
        return -1;
    }};
    where.fetch = [&, isUsed = false](const BfPlace& place, std::uint64_t& taken) mutable -> std::optional<BfRc> {
        // The first call uses the session opened above. A later one can't build on a recovery that
        // was already started, so it signs on anew.
        if (std::exchange(isUsed, true) && begin() != bfOk) return bfSinkFailed;
        const std::optional<BfRc> rc = ndmpReadTapes(
            place, session, *data, name, [&] { return start(session, *data, restore); }, failure);
        if (rc == bfOk) taken = place.length;
        return rc;
    };
    BfRc rc = bfRtrv(storage, object, {}, where);
    if (isHere) rc = restoreFromHere(storage, object, restore, session, *data, failure);
    bfEndRtrv(storage);
    // Delivering the data is not enough: the restore succeeds only if the file server also ends
    // its work without an error.
    if (!rc && (failure = data->awaitEnd())) rc = bfSinkFailed;
    TRACE(SPI, "Image of %s to data mover %s: %llu bytes, rc=%d.", restore.sourcePath.c_str(), name.c_str(),
          static_cast<unsigned long long>(data ? data->bytes() : 0), failure);
    if (!rc && data->lostFiles()) return bfFilesLost;
    return rc == bfSinkFailed ? whyFailed(failure, rc) : rc;
}

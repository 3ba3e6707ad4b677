/*
 * Buffers byte streams so that callers can pass data of any size while the file sees blocks.
 * Writing collects bytes in the stream's block until whole blocks can go out, and closing writes
 * the rest. Reading refills the same block when it is used up, so a stream serves one direction at
 * a time, and opening it again resets it.
 */
#include "start/psio.h"

#include <algorithm>
#include <cstring>

#include "messages/kernel.h"
#include "output/outmsg.h"

static constexpr std::size_t blockSize = 32 * 1024;

static PsioRc openStream(PsioStream& stream, const std::string& fileName, unsigned mode)
{
    stream.block.clear();
    stream.taken = 0;
    if (stream.file.open(fileName, mode) == 0) return psioOk;
    outMsgf(PSIO_OPEN_ERROR, fileName);
    return psioOpenFailed;
}

static PsioRc writeResult(int error)
{
    if (!error) return psioOk;
    outMsgf(PSIO_WRITE_ERROR, error);
    return psioWriteFailed;
}

PsioRc psioOpenWrite(PsioStream& stream, const std::string& fileName)
{
    return openStream(stream, fileName, fileWrite | fileCreate | fileTruncate);
}

PsioRc psioWrite(PsioStream& stream, std::span<const std::byte> data)
{
    stream.block.append(reinterpret_cast<const char*>(data.data()), data.size());
    // Rounds down to whole blocks: of 70,000 collected bytes, 65,536 are written and 4,464 wait
    // for the next call.
    const std::size_t whole = stream.block.size() / blockSize * blockSize;
    const int error = stream.file.write(std::as_bytes(std::span(stream.block)).first(whole));
    stream.block.erase(0, whole);
    return writeResult(error);
}

PsioRc psioCloseWrite(PsioStream& stream)
{
    int error = 0;
    if (!stream.block.empty()) {
        stream.block.resize(blockSize);
        error = stream.file.write(std::as_bytes(std::span(stream.block)));
    }
    // After a failed write the sync is skipped, but the file is still closed, and the first error
    // is the one reported.
    if (!error) error = stream.file.sync();
    const int rc = stream.file.close();
    return writeResult(error ? error : rc);
}

PsioRc psioOpenRead(PsioStream& stream, const std::string& fileName) { return openStream(stream, fileName, fileRead); }

static PsioRc readFailed(int code)
{
    outMsgf(PSIO_READ_ERROR, code);
    return psioReadFailed;
}

PsioRc psioRead(PsioStream& stream, std::span<std::byte> buffer)
{
    while (!buffer.empty()) {
        if (stream.taken == stream.block.size()) {
            std::size_t got = 0;
            stream.block.resize(blockSize);
            const int error = stream.file.read(std::as_writable_bytes(std::span(stream.block)), got);
            // A short read is used as it is. An empty block means an error or the end of the file;
            // the buffer may be partly filled by then.
            stream.block.resize(error ? 0 : got);
            stream.taken = 0;
            if (stream.block.empty()) return readFailed(error ? error : psioReadFailed);
        }
        const std::size_t count = std::min(buffer.size(), stream.block.size() - stream.taken);
        std::memcpy(buffer.data(), stream.block.data() + stream.taken, count);
        stream.taken += count;
        buffer = buffer.subspan(count);
    }
    return psioOk;
}

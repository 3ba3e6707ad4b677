/*
 * Writes 100,000 bytes through a PsioStream, compares the raw file, reads it back in uneven
 * pieces, then provokes failures. One stream object serves every open in turn, so each close must
 * leave it usable again.
 */
#include "start/psio.h"

#include "platform/filefaults.h"
#include "support/testfolder.h"

TEST(Psio, readsWhatWasWrittenInWholeBlocks)
{
    const TestFolder folder;
    const std::string path = folder / "dump";
    std::string data(100'000, ' ');
    for (std::size_t i = 0; i < data.size(); i++) data[i] = static_cast<char>(i * 7 + i / 256);
    PsioStream stream;
    ASSERT_EQ(psioOpenWrite(stream, path), psioOk);
    const auto bytes = std::as_bytes(std::span(data));
    // Pieces grow as 1, 3, 9, 27 and so on, so they straddle block ends; the last is cut to what
    // remains.
    for (std::size_t at = 0, size = 1; at < data.size(); at += size, size = std::min(size * 3, data.size() - at))
        ASSERT_EQ(psioWrite(stream, bytes.subspan(at, size)), psioOk);
    ASSERT_EQ(psioCloseWrite(stream), psioOk);
    std::string content;
    ASSERT_EQ(fileReadAll(path, content), 0);
    EXPECT_EQ(content, data + std::string(131'072 - data.size(), '\0'));

    ASSERT_EQ(psioOpenRead(stream, path), psioOk);
    // The padding is 131,072 - 100,000 = 31,072 bytes, so this asks for one more.
    std::string back(data.size(), ' '), rest(31'073, ' ');
    ASSERT_EQ(psioRead(stream, std::as_writable_bytes(std::span(back)).first(10)), psioOk);
    ASSERT_EQ(psioRead(stream, std::as_writable_bytes(std::span(back)).subspan(10)), psioOk);
    EXPECT_EQ(back, data);
    EXPECT_EQ(psioRead(stream, std::as_writable_bytes(std::span(rest))), psioReadFailed) << "one byte too many";
    (void)stream.file.close();

    EXPECT_EQ(psioOpenRead(stream, folder / "none"), psioOpenFailed);
    ASSERT_EQ(psioOpenWrite(stream, path), psioOk);
    ASSERT_EQ(psioWrite(stream, bytes.first(10)), psioOk);
    // The ten bytes are accepted; only the close reports the failed sync.
    fileFail({.operation = FileOperation::sync, .name = path});
    EXPECT_EQ(psioCloseWrite(stream), psioWriteFailed);
    filesForgetFaults();
}

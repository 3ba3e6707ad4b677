// The tape in a virtual cartridge: a file of blocks and tapemarks, one after the other. Data that were flushed survive
// a power failure.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "platform/crypto.h"
#include "platform/file.h"

struct CartridgeBlock {                // describes a block, or a tapemark
    std::uint64_t offset = 0, end = 0; // in the file
    std::uint64_t number = 0;          // counted from 0, tapemarks too
    std::uint64_t previous = 0;        // where the previous block begins
    std::uint64_t ancestor = 0;        // where block `number & (number - 1)` begins
    std::uint64_t lastMark = 0;        // where the previous tapemark begins
    std::uint32_t marks = 0;           // tapemarks before the block
    std::uint32_t bytes = 0;
    bool isMark = false, isEncrypted = false;
    std::uint64_t salt = 0, keyMark = 0; // of an encrypted block
};

class Cartridge
{
public:
    enum Result {
        done,
        mark,
        endOfData,
        beginning,
        full,
        isProtected,
        isWritten,
        noKey,
        wrongKey,
        notEncrypted,
        failed
    };

    // The properties of a cartridge. An unused file can describe them by a text: "megabytes 20", "worm".
    struct Kind {
        std::uint32_t generation = 0;
        std::uint64_t megabytes = 0;
        bool isWorm = false;
        std::uint32_t unusedShare = 0; // of 65535
    };
    [[nodiscard]] int open(const std::string& path, const Kind& ofNew);
    static Kind kindOf(const std::string& path, const Kind& ofNew);
    void close();
    bool isOpen() const { return file.isOpen(); }

    const Kind& kind() const { return itsKind; }
    bool isReadOnly = false;
    bool isGuarded = false;         // data cannot be overwritten
    std::uint64_t mayCutAt = ~0ULL; // data from this block on can be overwritten once, even if isGuarded is set
    SecretKey key{};
    bool readsClear = false; // reads unencrypted blocks even while a key is set

    std::uint64_t position() const { return before.number + 1; } // of the next block
    bool isNearEnd() const;

    Result read(std::span<std::byte> buffer, std::size_t& size); // size: of the block; the buffer has as much as fits
    Result write(std::span<const std::byte> data);
    Result writeMarks(std::uint32_t count);
    Result flush();
    Result makeWorm();
    Result scale(std::uint32_t share); // uses this share (of 65535); at the beginning only; all data are lost

    void rewind() { before = {}, before.end = firstOffset, before.number = ~0ULL; }
    Result locate(std::uint64_t number);
    Result spaceBlocks(std::int64_t count, std::uint64_t& left); // left: how many were not passed
    void spaceToEnd() { before = last; }

private:
    static constexpr std::uint64_t firstOffset = 4096;

    bool load(std::uint64_t offset, CartridgeBlock& block);
    bool find(std::uint64_t number, CartridgeBlock& block); // the block must exist
    bool findFromBeginning(std::uint64_t number, CartridgeBlock& block);
    bool findMark(std::uint64_t index, CartridgeBlock& mark);
    bool stepBefore(const CartridgeBlock& block); // the tape then stands in front of the block
    void findEnd(std::uint64_t knownOffset);
    [[nodiscard]] int writeHeader();
    std::uint64_t usableBytes() const { return (itsKind.megabytes << 20) / 65535 * (65535 - itsKind.unusedShare); }
    Result cut(); // removes all blocks from the tape's position on
    Result append(CartridgeBlock block, std::span<const std::byte> data);
    static std::uint32_t marksUpTo(const CartridgeBlock& block) { return block.marks + block.isMark; }

    Kind itsKind{};
    File file;
    std::uint64_t fileSize = 0;
    bool isFlushed = true;
    CartridgeBlock before{}; // the block behind which the tape stands; its number is -1 at the beginning
    CartridgeBlock last{};
};

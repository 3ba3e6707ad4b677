// Objects in storage pools. Each has its own bytes.
#pragma once

#include <gtest/gtest.h>

#include "kernel/pkthread.h"
#include "platform/file.h"
#include "process/media.h"
#include "session/session.h"
#include "storage/ss_private.h"
#include "support/engine.h"
#include "support/memoryconnection.h"

// Stores objects in a pool and reads them back without keeping a copy of their data, because each
// byte follows from the object's id and its place. The fixture creates the tables and starts
// storage; a fixture derived from it sets pool before it stores. What store returns in SsStored is
// needed later to read or remove the object. Two free functions serve tests that damage a volume's
// file or need work that is blocked on a mount.
inline constexpr std::uint64_t dataOfFrame = 262'096 - 32;

inline std::byte byteAt(std::uint64_t object, std::uint64_t place)
{
    // The product is computed in 64 bits, and the cast keeps the low eight bits after the shift.
    // For object 1 at place 1, 2654435858 >> 13 is 324027, whose low byte is 187.
    return static_cast<std::byte>((place * 2'654'435'761U + object * 97) >> 13);
}

struct StoredObjects : testing::Test {
    TestEngine engine;
    std::int32_t pool = 0;

    StoredObjects()
    {
        {
            TmTxn txn(HERE);
            EXPECT_EQ(tbCreateDeclared(txn), tbOk);
            EXPECT_EQ(txn.end(), tmOk);
        }
        EXPECT_EQ(ssInit(), 0);
    }
    ~StoredObjects() override { ssHalt(); }
    void restart(const std::function<void()>& whileDown)
    {
        ssHalt();
        engine.halt();
        // Runs while both storage and engine are down, so a test can change files that the server
        // would otherwise hold open.
        whileDown();
        engine.start();
        ASSERT_EQ(ssInit(), 0);
    }

    SsRc store(TmTxnDesc* txn, std::uint64_t id, std::uint64_t size, SsStored& stored, std::uint64_t announced) const
    {
        SsStore output;
        if (const SsRc rc = output.open(txn, pool, {7, id}, announced)) return rc;
        for (std::uint64_t at = 0; at < size;) {
            const std::span<std::byte> room = output.room();
            const std::uint64_t count =
                std::min<std::uint64_t>(room.size(), std::min<std::uint64_t>(size - at, 99'991));
            // The pattern continues over pieces, as it counts from the start of the object and not
            // of the room.
            for (std::uint64_t i = 0; i < count; i++) room[i] = byteAt(id, at + i);
            if (const SsRc rc = output.take(count)) return rc;
            at += count;
        }
        return output.close(stored);
    }
    SsStored storeAlone(std::uint64_t id, std::uint64_t size) const
    {
        TmTxn txn(HERE);
        SsStored stored;
        EXPECT_EQ(store(txn, id, size, stored, size), ssOk);
        EXPECT_EQ(txn.end(), tmOk);
        return stored;
    }
    static void removeAlone(const SsStored& stored)
    {
        TmTxn txn(HERE);
        for (const SsSegment& segment : stored.segments) EXPECT_EQ(ssDealloc(txn, segment), ssOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // Reads until a byte is wrong, and returns how many were read. `rc`: the reader's result.
    static std::uint64_t read(std::uint64_t id, const SsStored& stored, std::uint64_t from, std::uint64_t length,
                              SsRc& rc)
    {
        std::uint64_t at = from;
        TmTxn txn(HERE);
        rc = SsReader(txn, {7, id}, stored).read(from, length, [&](std::span<const std::byte> data) {
            for (const std::byte one : data)
                if (one != byteAt(id, at++)) return 1;
            return 0;
        });
        return at - from;
    }
    static void expectWhole(std::uint64_t id, const SsStored& stored)
    {
        SCOPED_TRACE(id);
        SsRc rc;
        // A length of 0 reads up to the object's end.
        EXPECT_EQ(read(id, stored, 0, 0, rc), ssStoredToDataSize(stored));
        EXPECT_EQ(rc, ssOk);
    }
};

inline void overwrite(const std::string& volume, std::uint64_t place, std::span<const std::byte> bytes)
{
    File file;
    ASSERT_EQ(file.open(volume, fileWrite), 0);
    ASSERT_EQ(file.writeAt(place, bytes), 0);
}

// Starts the work in a thread with its own session, and returns when the work waits for a mount point or a volume.
inline ThreadIndex startWaiting(const std::function<void()>& work)
{
    smInit();
    ThreadIndex thread = -1;
    // Copies the work, because the thread goes on after this function has returned.
    const auto run = [work] {
        const Session session = smBeginSession(MemoryConnection::pair().first);
        work();
        endSession(*session);
        return 0;
    };
    EXPECT_EQ(pkCreateThread("waiting", run, &thread), 0);
    const auto waits = [](const Session& session) { return mediaIsAwaited({.session = session->sessNum}); };
    // The list starts empty, so the sessions are fetched at least once, after a first delay. Any
    // waiting session ends the loop, and work that does not come to wait keeps it running forever.
    for (std::vector<Session> all; std::none_of(all.begin(), all.end(), waits); all = smSessions()) pkDelayThread(1);
    return thread;
}

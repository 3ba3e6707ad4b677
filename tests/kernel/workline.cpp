/*
 * Sends pieces through a pipeline and checks that they come back in the order given, with their
 * work done. A slot from next() may still hold a finished piece, which has to be read before the
 * slot is filled again and handed on with give(); left() then returns the remaining pieces and
 * null at the end.
 */
#include "kernel/pipeline.h"

#include <atomic>
#include <stdexcept>
#include <thread>

TEST(Pipeline, GivesAllPiecesBackInTheirOrder)
{
    static constexpr int count = 2000;
    struct Piece {
        int number = -1, square = -1;
    };
    pkInitThreads();
    for (const int threads : {0, 1, 4}) {
        int seen = 0;
        const auto look = [&](const Piece& piece) {
            EXPECT_EQ(piece.number, seen);
            EXPECT_EQ(piece.square, seen * seen);
            seen++;
        };
        Pipeline<Piece> line("Squares", threads, 5, [](Piece& piece) {
            // May let later pieces overtake this one.
            if (piece.number % 7 == 0) std::this_thread::yield();
            piece.square = piece.number * piece.number;
        });
        EXPECT_EQ(line.left(), nullptr);
        for (int i = 0; i < count; i++) {
            Piece& piece = line.next();
            if (piece.number >= 0) look(piece);
            piece.number = i;
            line.give();
        }
        while (const Piece* const piece = line.left()) look(*piece);
        EXPECT_EQ(seen, count);
    }
}

TEST(Pipeline, TellsWhatTheWorkHasThrownAndFinishesTheRest)
{
    pkInitThreads();
    std::atomic<int> done{0};
    {
        Pipeline<int> line("Work", 2, 4, [&done](int& piece) {
            if (piece == 2) throw std::runtime_error("2");
            done++;
        });
        for (int i = 1; i <= 3; i++) {
            line.next() = i;
            line.give();
        }
        EXPECT_EQ(*line.left(), 1);
        EXPECT_THROW((void)line.left(), std::runtime_error);
    }
    // Pieces 1 and 3; leaving the block waits for the latter.
    EXPECT_EQ(done, 2);
}

/*
 * Feeds the memory trend with invented times and checks which lines its display has. The samples
 * stay between calls, so the empty display must be checked first and later times must grow. A
 * helper runs a display function on a stream and joins the texts of its records.
 */
#include "session/memtrend.h"

#include "output/stream.h"

static std::string shown(const std::function<void(OutStreamDesc*)>& show)
{
    const OutStream stream = outOpenStream("AMENG", catchNothing, StreamType::command);
    show(stream.get());
    outCmdComplete(*stream, 0);
    std::string text;
    StreamRecord record;
    while (outReadRecord(*stream, record) == 0 && record.kind != RecordKind::end) text += record.text;
    outCloseStream(stream);
    return text;
}

TEST(MemoryTrend, HasASampleOfEveryHalfHourOfTheLastDay)
{
    static constexpr std::uint64_t minute = 60'000'000'000;
    EXPECT_EQ(shown(smShowMemoryTrend), "No memory trend data available.");
    // Of the calls for minutes 0 to 58, those at 0 and 30 suffice for two samples, so t-01 is
    // shown and t-02 is not.
    for (std::uint64_t now = 0; now < 59 * minute; now += minute) smNoteMemory(now);
    const std::string two = shown(smShowMemoryTrend);
    EXPECT_NE(two.find("t-01 "), two.npos) << two;
    EXPECT_EQ(two.find("t-02 "), two.npos) << two;
    for (std::uint64_t now = 60 * minute; now < 100 * 60 * minute; now += 30 * minute) smNoteMemory(now);
    EXPECT_EQ(shown(smShowMemoryTrend).find("t-50 "), two.npos);
}

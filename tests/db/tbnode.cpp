// A node of a b-tree, compared with a sorted list.
#include "db/tbnode.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "db/tbcol.h"

namespace
{
struct Row {
    std::uint32_t number;
    std::string text;
};
using Bytes = std::vector<std::byte>;

Bytes encoded(std::initializer_list<TbColValue> columns)
{
    Bytes bytes(tbMaxRecord);
    bytes.resize(static_cast<std::size_t>(tbEncodeCols(std::span(columns.begin(), columns.size()), bytes)));
    return bytes;
}

struct NodeCase {
    const char* name;
    bool words;
    bool partitioned;
};
void PrintTo(const NodeCase& tested, std::ostream* out) { *out << tested.name; }
class Node : public testing::TestWithParam<NodeCase>
{
};
} // namespace

TEST_P(Node, HoldsWhatASortedListHolds)
{
    const auto [name, words, partitioned] = GetParam();
    alignas(8) std::byte page[lvmPageSize] = {};
    TbNode::format(page, pageLeaf, "Some.Table", 0, false, words);
    TbNode node(page);
    const Bytes shared = partitioned ? encoded({"client"}) : Bytes();
    const int columns = partitioned ? 2 : 1;
    if (partitioned) node.setPartitionKey(shared);
    node.setColumns(3, static_cast<std::uint8_t>(columns), partitioned ? 1 : 0);

    std::mt19937 random(7);
    std::vector<Row> rows;
    const auto place = [&](std::uint32_t number) {
        return std::lower_bound(rows.begin(), rows.end(), number,
                                [](const Row& row, std::uint32_t n) { return row.number < n; });
    };
    for (int round = 0; round < 20'000; round++) {
        const std::uint32_t number = random() % 500;
        Bytes key = shared;
        const Bytes own = encoded({number});
        key.insert(key.end(), own.begin(), own.end());
        const auto expected = place(number);
        const TbNode::Found found = node.search(key, columns);
        ASSERT_EQ(found.index, expected - rows.begin());
        ASSERT_EQ(found.equal, expected != rows.end() && expected->number == number);
        if (found.equal) {
            ASSERT_EQ(node.fullKey(found.index), key);
            const int count = random() % 8 == 0 ? std::min<int>(3, node.numRecs() - found.index) : 1;
            rows.erase(expected, expected + count);
            node.remove(found.index, count);
        } else {
            const std::string text(random() % 120, static_cast<char>('a' + number % 26));
            const auto data = std::as_bytes(std::span(text));
            if (!node.fits(own.size(), data.size())) continue;
            rows.insert(expected, {number, text});
            node.insert(found.index, own, data);
        }
        ASSERT_EQ(node.fault(), nullptr);
        ASSERT_EQ(node.numRecs(), static_cast<int>(rows.size()));
        for (std::size_t i = 0; i < rows.size(); i++) {
            const TbBytes data = node.record(static_cast<int>(i)).data;
            ASSERT_EQ(std::string_view(reinterpret_cast<const char*>(data.data()), data.size()), rows[i].text);
        }
    }
    if (partitioned) { // keys of other partitions belong before or behind the whole node
        EXPECT_EQ(node.search(encoded({"a", std::uint32_t{5}}), 2).index, -1);
        EXPECT_EQ(node.search(encoded({"d", std::uint32_t{5}}), 2).index, node.numRecs());
    }
}
INSTANTIATE_TEST_SUITE_P(Kinds, Node,
                         testing::Values(NodeCase{"Words", true, false}, NodeCase{"Bytes", false, false},
                                         NodeCase{"PartitionedWords", true, true},
                                         NodeCase{"PartitionedBytes", false, true}),
                         [](const auto& tested) { return tested.param.name; });

TEST(NodeFault, ADamagedNodeIsRecognisedWithoutReadingOutsideIt)
{
    alignas(8) std::byte page[lvmPageSize] = {};
    TbNode::format(page, pageLeaf, "Some.Table", 0, false);
    TbNode node(page);
    for (std::uint32_t i = 0; i < 20; i++) node.insert(static_cast<int>(i), encoded({i}), encoded({"some text"}));
    std::mt19937 random(3);
    for (int round = 0; round < 5000; round++) {
        alignas(8) std::byte damaged[lvmPageSize];
        std::copy(std::begin(page), std::end(page), damaged);
        for (int i = 0; i < 3; i++) damaged[40 + random() % 4048] = std::byte(random());
        const TbNode other(damaged);
        if (other.fault()) continue;
        for (int i = 0; i < other.numRecs(); i++) {
            const TbRecord record = other.record(i);
            ASSERT_GE(record.key.data(), damaged + 68);
            ASSERT_LE(record.data.data() + record.data.size(), damaged + 4084);
        }
    }
}

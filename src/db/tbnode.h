// Nodes of b-trees: a page with a directory of its records in key order, which grows upwards from byte 68, and the
// records, which grow downwards. A leaf record is a row: its encoded key columns, then the others. An inner node's
// record has a child's page and the highest key that the child may have; keys above the last belong to the last child.
//
// In a leaf with partition columns all keys begin with the same values. These are stored once, at the end of the page,
// and the records have the rest of their keys.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "db/page.h"

using TbBytes = std::span<const std::byte>;

struct TbRecord {
    TbBytes key; // without the partition's columns
    TbBytes data;
};

inline constexpr std::size_t tbMaxRecord = 2000; // bytes of key and data
inline constexpr std::size_t tbNodeArea = 4016;

class TbNode // a view of a page or of its copy. Callers must only ask for existing records
{
public:
    explicit TbNode(std::byte* page) : page(page) {}

    static void format(std::byte* page, DbPageType type, std::string_view name, std::uint8_t level, bool temporary,
                       bool words = true);
    void setColumns(std::uint8_t columns, std::uint8_t keyColumns, std::uint8_t partitionColumns);

    PageAddr leftSib() const { return le32(page + 40); }
    PageAddr rightSib() const { return le32(page + 44); }
    void setLeftSib(PageAddr address) { putLe32(page + 40, address); }
    void setRightSib(PageAddr address) { putLe32(page + 44, address); }
    int numRecs() const { return le16(page + 52); }
    std::uint8_t level() const { return std::uint8_t(page[60]); }
    void setLevel(std::uint8_t level) { page[60] = std::byte{level}; }
    bool isLeaf() const { return level() == 0; }
    std::uint8_t numCols() const { return std::uint8_t(page[61]); }
    void setNumCols(std::uint8_t columns) { page[61] = std::byte{columns}; }
    std::uint8_t keyCols() const { return std::uint8_t(page[62]); }
    std::uint8_t partCols() const { return std::uint8_t(page[63]); }
    bool isTemporary() const { return (std::uint8_t(page[66]) & 0x40) != 0; }
    bool inWords() const { return (std::uint8_t(page[66]) & 0x80) != 0; } // positions are in units of 4 bytes, not 1

    // The columns that are common to all keys of a leaf.
    TbBytes partitionKey() const;
    void setPartitionKey(TbBytes key); // the node must be empty

    TbRecord record(int index) const;
    PageAddr child(int index) const { return le32(record(index).data.data()); }
    std::vector<std::byte> fullKey(int index) const; // including the partition's columns
    bool isNewest(int index) const;                  // probably the last inserted record

    // Sizes are in bytes. The space of a record includes its directory entry.
    std::size_t freeSpace() const;
    std::size_t usedSpace() const;
    std::size_t capacity() const; // of an empty node with this partition key
    std::size_t recordSpace(std::size_t keySize, std::size_t dataSize) const;
    bool fits(std::size_t keySize, std::size_t dataSize) const { return recordSpace(keySize, dataSize) <= freeSpace(); }

    void insert(int index, TbBytes key, TbBytes data); // the record must fit
    void remove(int index, int count = 1);

    struct Found {
        int index; // the first record not below the searched key; -1: the key is in a partition before this one
        bool equal;
    };
    // Searches for a key, which includes the partition's columns; only its first `columns` are compared.
    Found search(TbBytes key, int columns) const;
    int childIndex(TbBytes key, int columns) const;

    // What is wrong with a node that was read from a volume; null: nothing.
    const char* fault() const;

    std::byte* const page;
};

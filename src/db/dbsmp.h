// A view of a space map page: the pages of its group that are taken, and those that have changed since the last backup.
//
// By offset (and size): 40 number of the group (4), 44 number of free pages (4), 48 the first page that can be free
// (4), 72 a bit for each page, set if it is taken (128), 200 the same for pages that have changed since the last backup
// (128). The highest bit of a byte stands for its first page.
#pragma once

#include <bit>

#include "db/page.h"

class DbSmp
{
public:
    explicit DbSmp(std::byte* page) : page(page) {}

    std::uint32_t group() const { return le32(page + 40); }
    void setGroup(std::uint32_t group) { putLe32(page + 40, group); }
    int zeroBits() const { return static_cast<int>(le32(page + 44)); }
    void setZeroBits(int count) { putLe32(page + 44, static_cast<std::uint32_t>(count)); }
    int lowZero() const { return static_cast<int>(le32(page + 48)); } // no page before it is free
    void setLowZero(int bit) { putLe32(page + 48, static_cast<std::uint32_t>(bit)); }

    bool isAllocated(int bit) const { return test(72, bit); }
    int allocatedCount() const { return count(72); }
    void setAllocated(int bit, bool set) { put(72, bit, set); }
    bool isChanged(int bit) const { return test(200, bit); }
    int changedCount() const { return count(200); }
    void setChanged(int bit, bool set) { put(200, bit, set); }

    int firstClear() const // -1: none
    {
        for (int at = 0; at < 128; at += 8) {
            const std::uint64_t taken = be64(page + 72 + at);
            if (~taken) return 8 * at + std::countl_one(taken);
        }
        return -1;
    }
    void allocate(int bit)
    {
        setAllocated(bit, true);
        setZeroBits(zeroBits() - 1);
        setLowZero(bit + 1 < static_cast<int>(dbSmpPages) ? bit + 1 : 1);
    }
    void free(int bit)
    {
        setAllocated(bit, false);
        setZeroBits(zeroBits() + 1);
        if (bit < lowZero()) setLowZero(bit);
    }

private:
    int count(int map) const
    {
        int set = 0;
        for (int at = 0; at < 128; at += 8) set += std::popcount(le64(page + map + at));
        return set;
    }
    static std::byte mask(int bit) { return std::byte(0x80 >> bit % 8); }
    bool test(int map, int bit) const { return (page[map + bit / 8] & mask(bit)) != std::byte{0}; }
    void put(int map, int bit, bool set)
    {
        std::byte& byte = page[map + bit / 8];
        byte = set ? byte | mask(bit) : byte & ~mask(bit);
    }

    std::byte* const page;
};

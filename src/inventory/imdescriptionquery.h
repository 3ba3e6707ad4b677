// The descriptions under which somebody finds archives of a node that is sorted by them.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "inventory/imarchivequery.h"

struct ImDescriptionWanted {
    std::uint32_t node = 0;
    std::string text{}, owner{}; // encoded patterns
    Date from{}, to = foreverDate;
    std::vector<ImObject> types{}; // none: all but object sets
    std::optional<std::uint8_t> setData{};
    bool eachFs = false; // a description comes once for each filespace
};

struct ImFoundDescription {
    ArchiveDescription description{};
    ArchiveObject archive{}; // one that has it
};

class ImDescriptionQuery
{
public:
    ImDescriptionQuery(tmTxnDesc* txn, const ImReader& reader, const ImDescriptionWanted& wanted);
    ~ImDescriptionQuery();
    [[nodiscard]] ImRc next(ImFoundDescription& found); // imEnd; imLockConflict, ...

private:
    struct State;
    const std::unique_ptr<State> state;
};

// Finds descriptions of archives.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "inventory/imarchivequery.h"

struct ImDescriptionWanted {
    std::uint32_t node = 0;
    std::string text{}, owner{}; // encoded patterns
    Date from{}, to = foreverDate;
    std::vector<ImObject> types{}; // empty: all except object sets
    std::optional<std::uint8_t> setData{};
    bool eachFs = false; // returns a description once per filespace
};

struct ImFoundDescription {
    ArchiveDescription description{};
    ArchiveObject archive{}; // one archive with this description
};

class ImDescriptionQuery
{
public:
    ImDescriptionQuery(TmTxnDesc* txn, const ImReader& reader, const ImDescriptionWanted& wanted);
    ~ImDescriptionQuery();
    [[nodiscard]] ImRc next(ImFoundDescription& found);

private:
    struct State;
    const std::unique_ptr<State> state;
};

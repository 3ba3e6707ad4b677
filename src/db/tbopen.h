// The handles of a transaction that can be used again, by their table. Whoever looks here holds the transaction.
#pragma once

#include <map>
#include <string_view>
#include <vector>

#include "db/tb.h"

class tbOpenTables
{
public:
    // The one that is shared, or one that no scan has: the caller's scan has it then. Null: there is none.
    tbHandle* find(std::string_view name, TbUse use) const;
    void add(std::string_view name, TbUse use, tbHandle& table); // the name lasts as long as the handle
    void forget(std::string_view name) { tables.erase(name); }   // before any handle with this name ends

private:
    struct Handles {
        tbHandle* shared = nullptr;
        std::vector<tbHandle*> ofScans{};
    };
    std::map<std::string_view, Handles> tables;
};

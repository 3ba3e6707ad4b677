// The reusable handles of a transaction, by table name. Only one thread at a time may use this object.
#pragma once

#include <map>
#include <string_view>
#include <vector>

#include "db/tb.h"

class TbOpenTables
{
public:
    // Finds the shared handle or, for a scan, a handle that no other scan uses. Null: there is none.
    TbHandle* find(std::string_view name, TbUse use) const;
    void add(std::string_view name, TbUse use, TbHandle& table); // the name must live as long as the handle
    void forget(std::string_view name) { tables.erase(name); }   // call it before any handle with this name ends

private:
    struct Handles {
        TbHandle* shared = nullptr;
        std::vector<TbHandle*> ofScans{};
    };
    std::map<std::string_view, Handles> tables;
};

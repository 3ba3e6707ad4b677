// A map in the order of its names that also finds a name in constant time.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>

template <typename Value> class NameMap : std::map<std::string, Value, std::less<>>
{
    using Ordered = std::map<std::string, Value, std::less<>>;

public:
    using Ordered::begin, Ordered::end, Ordered::lower_bound;
    using typename Ordered::const_iterator;

    const_iterator find(std::string_view name) const
    {
        const auto at = places.find(name);
        return at == places.end() ? Ordered::end() : at->second;
    }
    Value& operator[](const std::string& name)
    {
        const auto [at, isNew] = Ordered::try_emplace(name);
        if (isNew) places.emplace(at->first, at);
        return at->second;
    }
    void erase(const_iterator at)
    {
        places.erase(at->first);
        Ordered::erase(at);
    }
    void clear()
    {
        places.clear();
        Ordered::clear();
    }

private:
    std::unordered_map<std::string_view, const_iterator> places; // its keys are views of the names in the map
};

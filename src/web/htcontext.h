// Where an administrator stands is told by the path of the URL, the oldest element first:
//
//     /group/CLIENTS/class/NODE/object/N1/operation/UPDATE
//
// Behind a web proxy, which knows no cookies, "/ADMIN/name/token" stands before it and proves who asks.
#pragma once

#include <string>
#include <string_view>
#include <vector>

enum class HtType { group, ofClass, object, task, operation };
struct HtElement {
    HtType type;
    std::string name;
};

// What of a long list is shown, and how: "?find=alice&order=-3&skip=500".
struct HtView {
    std::string find{};   // words that stand in each row
    std::string order{};  // the number of a column; with "-" before it: from the end
    std::string day{};    // of what has happened: "2031-05-17"
    std::size_t skip = 0; // so many rows stand on the pages before
};
std::string HtViewToUrl(const HtView& view);

struct HtContext {
    std::vector<HtElement> path{};
    std::string fixed{}; // the name of a page that is none of these: "/COMMAND"
    HtView view{};

    const HtElement* last(std::size_t back = 0) const
    {
        return back < path.size() ? &path[path.size() - 1 - back] : nullptr;
    }
    bool endsIn(HtType type, std::size_t back = 0) const { return last(back) && last(back)->type == type; }
    HtContext with(HtType type, std::string name) const;
    HtContext without(std::size_t count) const;     // the last ones
    HtContext upTo(std::string_view ofClass) const; // its last object on the path; without one it is empty
};

[[nodiscard]] bool HtUrlToContext(std::string_view url, HtContext& context); // false: it has no page
std::string HtContextToUrl(const HtContext& context);

// The names of the objects above the last class, the oldest first.
std::vector<std::string> HtContext2ParentList(const HtContext& context);
// The last object of this class on the path, if there is one.
std::string HtFindObject(const HtContext& context, std::string_view ofClass);

// The path of a URL names a place in the web interface, its outermost element first:
//
//     /group/CLIENTS/class/NODE/object/N1/operation/UPDATE
//
// "/ADMIN/name/token" before the path identifies the administrator if there is no cookie.
#pragma once

#include <string>
#include <string_view>
#include <vector>

enum class HtType { group, ofClass, object, task, operation };
struct HtElement {
    HtType type;
    std::string name;
};

// Which part of a long list a page shows, and in which order: "?find=alice&order=-3&skip=500".
struct HtView {
    std::string find{};   // words that all shown rows contain
    std::string order{};  // the number of a column; with "-" before it: descending
    std::string day{};    // for events: the day to show, as "2031-05-17"
    std::size_t skip = 0; // rows on the pages before
};

struct HtContext {
    std::vector<HtElement> path{};
    std::string fixed{}; // the path of a page outside of the groups and classes: "/COMMAND"
    HtView view{};

    const HtElement* last(std::size_t back = 0) const
    {
        return back < path.size() ? &path[path.size() - 1 - back] : nullptr;
    }
    bool endsIn(HtType type, std::size_t back = 0) const { return last(back) && last(back)->type == type; }
    HtContext with(HtType type, std::string name) const;
    HtContext without(std::size_t count) const;
    HtContext upTo(std::string_view ofClass) const; // up to the last object of this class; empty: none
};

[[nodiscard]] bool htUrlToContext(std::string_view url, HtContext& context);
std::string htContextToUrl(const HtContext& context, const HtView& view = {});

// The names of the objects above the last class, the outermost first.
std::vector<std::string> htContext2ParentList(const HtContext& context);
// The name of the last object of this class on the path; empty: there is none.
std::string htFindObject(const HtContext& context, std::string_view ofClass);

// URLs of pages and what they mean.
#include "web/htcontext.h"

#include "kernel/strings.h"
#include "web/html.h"

namespace
{
// A word of the URL that is followed by a name. `longest` limits that name, and an empty
// abbreviation means there is none.
struct Word {
    std::string_view written, abbreviated;
    HtType type;
    std::size_t longest;
};
} // namespace
static constexpr std::size_t longestName = 30, longestObject = 2048;
// Used in both directions: htUrlToContext() accepts the word or its abbreviation in any case, and
// htContextToUrl() writes the full word in lower case.
static constexpr Word words[] = {{"GROUP", "", HtType::group, longestName},
                                 {"CLASS", "", HtType::ofClass, longestName},
                                 {"OBJECT", "OBJ", HtType::object, longestObject},
                                 {"TASK", "", HtType::task, longestName},
                                 {"OPERATION", "OP", HtType::operation, longestName}};

HtContext HtContext::with(HtType type, std::string name) const
{
    HtContext longer = *this;
    longer.path.push_back({type, std::move(name)});
    return longer;
}

HtContext HtContext::without(std::size_t count) const
{
    HtContext shorter = *this;
    // A count beyond the length gives an empty path; without the limit the subtraction would wrap
    // round to a huge size.
    shorter.path.resize(path.size() - std::min(count, path.size()));
    return shorter;
}

// Takes one slash and the text up to the next slash off the URL. "/group/A" gives "group" and
// leaves "/A".
static std::string_view nextPiece(std::string_view& url)
{
    if (url.starts_with('/')) url.remove_prefix(1);
    const std::string_view piece = url.substr(0, url.find('/'));
    url.remove_prefix(piece.size());
    return piece;
}

static const Word* findWord(std::string_view piece)
{
    // Words without an abbreviation have an empty one, which an empty piece, as from "//", must
    // not match.
    for (const Word& word : words)
        if (strUpper(piece) == word.written || (!piece.empty() && strUpper(piece) == word.abbreviated)) return &word;
    return nullptr;
}

bool htUrlToContext(std::string_view url, HtContext& context)
{
    context = {};
    const std::size_t path = std::min(url.find('?'), url.size());
    // Without a question mark this is an empty text, so all parts of the view are empty.
    const HtForm more(url.substr(std::min(path + 1, url.size())));
    context.view = {std::string(more.get("find")), std::string(more.get("order")), std::string(more.get("day")),
                    static_cast<std::size_t>(aToInt64(more.get("skip")))};
    url = url.substr(0, path);
    while (!url.empty() && url != "/") {
        // Kept from before the word is taken off, because a fixed page needs the whole remainder
        // and not just what follows its first piece.
        const std::string_view rest = url;
        const Word* const word = findWord(nextPiece(url));
        if (!word) {
            context.fixed = htRemoveURLFormat(rest);
            // A fixed page is valid only on its own. "/group/a/other" is refused, since a path
            // comes before the unknown word.
            return context.path.empty();
        }
        const std::string name = htRemoveURLFormat(nextPiece(url));
        // The limit applies to the decoded name, so escapes in the URL do not count towards it.
        if (name.empty() || name.size() > word->longest) return false;
        // Only names of objects keep their case.
        context.path.push_back({word->type, word->type == HtType::object ? name : strUpper(name)});
    }
    return true;
}

// Parts at their default are left out. A search for "a" with 20 skipped gives "?find=a&skip=20",
// and an empty view adds nothing.
static std::string urlOf(const HtView& view)
{
    std::string url;
    const auto add = [&url](const char* name, const std::string& value) {
        if (!value.empty()) url += (url.empty() ? "?" : "&") + std::string(name) + "=" + htConvertToURLFormat(value);
    };
    add("find", view.find);
    add("order", view.order);
    add("day", view.day);
    add("skip", view.skip ? std::to_string(view.skip) : "");
    return url;
}

// The reverse of htUrlToContext(), but with a view of its own, so a page can link to itself with
// another order or position. An empty context gives "/".
std::string htContextToUrl(const HtContext& context, const HtView& view)
{
    std::string url = context.fixed;
    for (const HtElement& element : context.path)
        for (const Word& word : words)
            if (word.type == element.type)
                url += "/" + strLower(word.written) + "/" + htConvertToURLFormat(element.name);
    return (url.empty() ? "/" : url) + urlOf(view);
}

std::vector<std::string> htContext2ParentList(const HtContext& context)
{
    std::vector<std::string> parents;
    // Only objects before the last class are parents. Object A, class B, object C gives just A,
    // and a path without a class gives none.
    std::size_t end = context.path.size();
    while (end > 0 && context.path[end - 1].type != HtType::ofClass) end--;
    for (std::size_t i = 0; i < end; i++)
        if (context.path[i].type == HtType::object) parents.push_back(context.path[i].name);
    return parents;
}

// Drops elements from the end until the path ends in an object directly after the class. Class C,
// object O, task T becomes class C, object O. The result is empty when there is no such pair.
HtContext HtContext::upTo(std::string_view ofClass) const
{
    HtContext context = *this;
    while (!context.path.empty() &&
           !(context.endsIn(HtType::object) && context.endsIn(HtType::ofClass, 1) && context.last(1)->name == ofClass))
        context.path.pop_back();
    return context;
}

// When the class occurs more than once in the path, the object nearest the end is found, as upTo()
// cuts from there.
std::string htFindObject(const HtContext& context, std::string_view ofClass)
{
    const HtContext found = context.upTo(ofClass);
    return found.path.empty() ? "" : found.last()->name;
}

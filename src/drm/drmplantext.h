// The text of a recovery plan, shown as it comes in: all of it, or some of its stanzas.
//
//     DrmPlanText text([&](std::string_view lines) { ... }, {drmFindStanza("SERVER.REQUIREMENTS")});
//     ... text.take(piece) ...
//     text.end();
#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct DrmStanzaName {
    const char *title, *name; // for people, and in plans
    const char* hlxName;      // the short name in plans from the platform HLX; empty: its plans lack the stanza
};
std::span<const DrmStanzaName> drmStanzaNames();      // in the order of a plan
const DrmStanzaName* drmFindStanza(std::string_view); // by any of its names, in capitals; null: there is none
std::string drmSeparator();

class DrmPlanText
{
public:
    using Show = std::function<void(std::string_view lines)>;
    DrmPlanText(Show show, std::vector<const DrmStanzaName*> wanted); // an empty `wanted`: all stanzas
    void setPlatform(std::string_view name);                          // of the plan's server; called before take()
    void take(std::string_view piece);
    std::vector<std::string> end(); // the titles of wanted stanzas that the plan does not have

private:
    struct Wanted {
        const DrmStanzaName* stanza; // null: a further stanza of the recovery script, in plans from HLX
        std::string name;
        bool isFound = false, isDone = false;
    };
    void takeLine(std::string_view line, std::string& shown);

    const Show show;
    std::vector<Wanted> wanted;
    const bool showsAll;
    Wanted* current = nullptr;
    char lineEnd = '\n';
    std::string rest; // a line that has not ended
};

// Sessions of programs that export and import.
#pragma once

#include <functional>
#include <memory>
#include <string>

struct SmSession;
struct SignOn;
class Verb;

class XiExchange // serves one session
{
public:
    using Run = std::function<bool(const std::string& command)>; // runs the command and sends its output to the program
    virtual ~XiExchange() = default;
    virtual bool answer(const Verb& verb, const Run& run) = 0; // false, also from `run`: the session ends
};
std::unique_ptr<XiExchange> xiMakeExchange(SmSession& sess); // to be kept as long as the session

void xiImportSession(SmSession& sess, SignOn&); // another server exports to this one

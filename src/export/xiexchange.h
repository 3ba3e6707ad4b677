// Programs that export and import have administrative sessions of a kind of their own, and verbs besides the commands.
#pragma once

#include <functional>
#include <memory>
#include <string>

struct SESSDESC;
struct SignOn;
class Verb;

class SmExchange // serves one of them
{
public:
    using Run = std::function<bool(const std::string& command)>; // its output goes to the program
    virtual ~SmExchange() = default;
    virtual bool answer(const Verb& verb, const Run& run) = 0; // false, here and there: the session is over
};
std::unique_ptr<SmExchange> smMakeExchange(SESSDESC& sess); // as long as the session

void smXiImportSession(SESSDESC& sess, SignOn&); // another server exports to this one

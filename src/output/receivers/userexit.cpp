// The receiver USEREXIT: a library of the customer. The record is valid until the routine returns:
//
//     extern "C" void korbUserExit(const void* record);
#include "output/receivers/receiver.h"
#include "output/receivers/record.h"
#include "platform/module.h"

using UserExitRoutine = void(const void* record);

namespace
{
class UserExit : public EventWriter
{
public:
    std::string open(const std::string& library)
    {
        static constexpr const char* names[] = {"korbUserExit"};
        void* routines[1];
        std::string error = module.open(library, names, routines);
        routine = reinterpret_cast<UserExitRoutine*>(routines[0]);
        return error;
    }
    std::string write(const Event& event) override
    {
        routine(eventRecord(event).data());
        return {};
    }

private:
    Module module;
    UserExitRoutine* routine = nullptr;
};
} // namespace

std::unique_ptr<EventWriter> openUserExitReceiver(const std::string& target, std::string& reason)
{
    if (target.empty()) return nullptr;
    auto userExit = std::make_unique<UserExit>();
    reason = userExit->open(target);
    if (!reason.empty()) return nullptr;
    return userExit;
}

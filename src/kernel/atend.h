// Does something at the end of a scope, however the scope is left:
//
//     const AtEnd close([&] { admCloseNode(name, session); });
#pragma once

template <typename Routine> class AtEnd
{
public:
    explicit AtEnd(Routine routine) : routine(routine) {}
    ~AtEnd() { routine(); }
    AtEnd(const AtEnd&) = delete;
    AtEnd& operator=(const AtEnd&) = delete;

private:
    const Routine routine;
};

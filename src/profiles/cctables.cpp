/*
 * Ties each row type to its stored table by a name and an ordered list of member pointers, with
 * nullptr in places that are left over.
 */
#include "profiles/cctables.h"

const Table<CcSettings> ccSettings{"Central.Config.Attributes",
                                   1,
                                   {&CcSettings::key, &CcSettings::isManager, &CcSettings::refreshMinutes,
                                    &CcSettings::lastRefresh, nullptr, nullptr, nullptr, nullptr, nullptr}};
const Table<Profile> profiles{"Profiles",
                              2,
                              {&Profile::manager, &Profile::name, &Profile::description, &Profile::version,
                               &Profile::lockedUntil, nullptr, nullptr, nullptr, nullptr}};
const Table<ProfileObject> profileObjects{"Profile.Associations",
                                          4,
                                          {&ProfileObject::manager, &ProfileObject::profile, &ProfileObject::type,
                                           &ProfileObject::name, &ProfileObject::version, nullptr, nullptr, nullptr,
                                           nullptr}};
// Holds the same four fields as the key part of profileObjects, but with the object's name and
// type ahead of the profile, to suit searches that start from an object.
const Table<ObjectProfile> objectProfiles{
    "Profile.Object.Names",
    4,
    {&ObjectProfile::manager, &ObjectProfile::name, &ObjectProfile::type, &ObjectProfile::profile}};
// When a managed server subscribes here, `manager` is ccLocalServer and `subscriber` is that
// server's name.
const Table<Subscription> subscriptions{"Subscriptions",
                                        3,
                                        {&Subscription::manager, &Subscription::subscriber, &Subscription::profile,
                                         &Subscription::version, &Subscription::updated, nullptr, nullptr, nullptr,
                                         nullptr}};

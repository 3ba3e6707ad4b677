// The tables of profiles, on the configuration manager and on managed servers. Profiles are stored under the name of
// the server that has defined them.
#pragma once

#include <string>

#include "db/table.h"
#include "platform/clock.h"

inline constexpr const char* ccLocalServer = "$$LOCALSERVER$$"; // fixed: stored
inline constexpr const char* ccDefaultProfile = "DEFAULT_PROFILE";
inline const std::string ccAllObjects(1, '\x18'); // the name that stands for all objects of a type; fixed: stored

enum class CcType : std::uint16_t { // fixed: stored; the number that is sent is one less
    administrator = 1,
    domain = 2,
    adminSchedule = 3,
    script = 4,
    optionSet = 5,
    server = 6,
    serverGroup = 7,
};
inline constexpr CcType ccAllTypes[] = {CcType::administrator, CcType::domain, CcType::adminSchedule, CcType::script,
                                        CcType::optionSet,     CcType::server, CcType::serverGroup};

struct CcSettings {
    std::string key = "CCGAKEY";
    std::uint16_t isManager = 0;
    std::uint32_t refreshMinutes = 60; // 0: only on request
    Date lastRefresh{};
};
extern const Table<CcSettings> ccSettings;

struct Profile {
    std::string manager = ccLocalServer, name{};
    std::string description{};
    // Begins with the time in milliseconds and grows by one with each change, so that no earlier profile of this name
    // can have had the version of a new one.
    std::uint64_t version = static_cast<std::uint64_t>(clockMilliseconds());
    Date lockedUntil{}; // none: the profile is not locked
    bool isLocked() const { return lockedUntil > localDate(); }
};
extern const Table<Profile> profiles;

struct ProfileObject {
    std::string manager = ccLocalServer, profile{};
    CcType type = CcType::administrator;
    std::string name{};
    // The profile's version at the object's last change. In a profile from another server: 0, or `left`.
    std::uint64_t version = 0;
    static constexpr std::uint64_t left = 1; // the object was removed from the profile, but could not be deleted here
    bool hasLeft() const { return manager != ccLocalServer && version == left; }
};
extern const Table<ProfileObject> profileObjects;

struct ObjectProfile { // an index: the profiles that contain an object
    std::string manager = ccLocalServer, name{};
    CcType type = CcType::administrator;
    std::string profile{};
};
extern const Table<ObjectProfile> objectProfiles;

struct Subscription { // of this server to another server's profile, or of another server to a profile of this one
    std::string manager = ccLocalServer, subscriber = ccLocalServer, profile{};
    std::uint64_t version = 0; // 0: the profile is still to be received
    Date updated{};
};
extern const Table<Subscription> subscriptions;

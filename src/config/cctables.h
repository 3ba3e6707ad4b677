// What a configuration manager hands out, and what a managed server has got from one. A profile names objects that
// managed servers take over; its version grows whenever one of them changes, so that each server learns what it lacks.
//
// Profiles stand under the server that has defined them. This one is "$$LOCALSERVER$$" in all of these tables.
#pragma once

#include <optional>
#include <string>

#include "command/admanswer.h"
#include "db/table.h"

inline constexpr const char* ccLocalServer = "$$LOCALSERVER$$"; // fixed: stored
inline constexpr const char* ccDefaultProfile = "DEFAULT_PROFILE";
inline const std::string ccAllObjects(1, '\x18'); // the name that stands for all of a type; fixed: stored

enum class CcType : std::uint16_t { // fixed: stored; sent as one less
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

struct CcSettings { // one row
    std::string key = "CCGAKEY";
    std::uint16_t isManager = 0;
    std::uint32_t refreshMinutes = 60; // 0: only on request
    Date lastRefresh{};
};
extern const Table<CcSettings> ccSettings;

struct Profile {
    std::string manager = ccLocalServer, name{}; // the key
    std::string description{};
    std::uint64_t version = 1;
    Date lockedUntil{}; // none: it is not locked; forever: until it is unlocked
    bool isLocked() const { return lockedUntil > LocalDate(); }
};
extern const Table<Profile> profiles;

struct ProfileObject {
    std::string manager = ccLocalServer, profile{};
    CcType type = CcType::administrator;
    std::string name{};                      // the key, up to here
    std::uint64_t version = 0;               // the profile's at its last change; of a profile from elsewhere 0, or:
    static constexpr std::uint64_t left = 1; // the profile has lost it, but here it is still in use
    bool hasLeft() const { return manager != ccLocalServer && version == left; }
};
extern const Table<ProfileObject> profileObjects;

struct ObjectProfile { // the same, found by the object
    std::string manager = ccLocalServer, name{};
    CcType type = CcType::administrator;
    std::string profile{};
};
extern const Table<ObjectProfile> objectProfiles;

struct Subscription { // of this server to a profile from elsewhere, or of another one to one of this server's
    std::string manager = ccLocalServer, subscriber = ccLocalServer, profile{}; // the key
    std::uint64_t version = 0;                                                  // 0: it has not come yet
    Date updated{};
};
extern const Table<Subscription> subscriptions;

// The column PROFILE: the configuration profiles that manage an object on this server.
#pragma once

#include "admin/sqlcatalog.h"
#include "profiles/cc.h"

template <typename Row> auto sqlProfilesOf(CcType type, std::string Row::*name)
{
    return [type, name](const Row& row, SqlMore& more) {
        static constexpr std::size_t room = 500;
        std::vector<std::string> profiles;
        more.hasFailed = more.hasFailed || ccManagingProfiles(more.txn, type, row.*name, profiles) != tbOk;
        return sqlNameList(profiles, room);
    };
}

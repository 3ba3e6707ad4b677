// Client option sets and the options in them as SQL tables.
#include "accounts/tables.h"
#include "admin/sql/sqlmanaged.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "messages/output.h"

int sqlDeclareOptionSets(SqlDb& db)
{
    static const SqlRecords<OptionSet> sets{
        "CLOPTSETS",
        optionSets,
        {{"OPTIONSET_NAME", &OptionSet::name},
         {"DESCRIPTION", &OptionSet::description},
         {"LAST_UPDATE_BY", &OptionSet::changedBy},
         {"PROFILE", sqlProfilesOf<OptionSet>(CcType::optionSet, &OptionSet::name)}}};
    static const SqlRecords<ClientOption> options{
        "CLIENTOPTS",
        clientOptions,
        {{"OPTIONSET_NAME", &ClientOption::set},
         {"OPTION_NAME", &ClientOption::name},
         {"SEQNUMBER", &ClientOption::number},
         {"OPTION_VALUE", &ClientOption::value},
         {"FORCE", [](const ClientOption& option) { return option.isForced ? RESP_YES : RESP_NO; }},
         {"OBSOLETE", [](const ClientOption&) { return false; }},
         {"WHEN_OBSOLETE", [](const ClientOption&) { return ""; }}}};
    return sqlDeclareAll(db, sets, options);
}

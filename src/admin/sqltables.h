// Functions that declare the SQL tables. They return 0, or an error after a diagnostic.
#pragma once

// Lists the functions through which each area of the server adds its tables to an SQL database.
// They take the database by reference, so this forward declaration is enough and users of the
// header don't need the full class.
class SqlDb;

int sqlDeclareActivityLog(SqlDb& db);
int sqlDeclareAdmins(SqlDb& db);
int sqlDeclareArchives(SqlDb& db);
int sqlDeclareBackups(SqlDb& db);
int sqlDeclareCollocation(SqlDb& db);
int sqlDeclareContents(SqlDb& db);
int sqlDeclareDataMovers(SqlDb& db);
int sqlDeclareDatabase(SqlDb& db);
int sqlDeclareDeviceClasses(SqlDb& db);
int sqlDeclareDrmSettings(SqlDb& db);
int sqlDeclareFilespaces(SqlDb& db);
int sqlDeclareLibraries(SqlDb& db);
int sqlDeclareLibVolumes(SqlDb& db);
int sqlDeclareMachines(SqlDb& db);
int sqlDeclareMedia(SqlDb& db);
int sqlDeclareNodes(SqlDb& db);
int sqlDeclareOccupancy(SqlDb& db);
int sqlDeclareOffsiteMedia(SqlDb& db);
int sqlDeclareOptionSets(SqlDb& db);
int sqlDeclarePaths(SqlDb& db);
// One call covers five tables: DOMAINS, POLICYSETS, MGMTCLASSES, BU_COPYGROUPS and AR_COPYGROUPS.
int sqlDeclarePolicy(SqlDb& db);
int sqlDeclareProfiles(SqlDb& db);
int sqlDeclareReclaim(SqlDb& db);
int sqlDeclareRecoveryMedia(SqlDb& db);
int sqlDeclareRecoveryPlans(SqlDb& db);
int sqlDeclareRestores(SqlDb& db);
int sqlDeclareSan(SqlDb& db);
int sqlDeclareSchedules(SqlDb& db);
int sqlDeclareScripts(SqlDb& db);
int sqlDeclareServers(SqlDb& db);
int sqlDeclareShredding(SqlDb& db);
int sqlDeclareSpaceTriggers(SqlDb& db);
int sqlDeclareStoragePools(SqlDb& db);
int sqlDeclareSystem(SqlDb& db);
int sqlDeclareVolumes(SqlDb& db);

// Unlike the functions above, it takes no database and returns nothing, so a caller can't learn of
// an error from it.
void sqlForgetMappedTables(); // the tables of CREATE SQLTABLE

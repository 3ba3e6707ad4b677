// DEFINE, UPDATE and DELETE DEVCLASS.
#include "admin/storage/classoperands.h"
#include "admin/storage/filelibraries.h"
#include "admin/storage/storagecommands.h"
#include "admin/triggers.h"
#include "messages/admin.h"

// Carries out the three commands that create, change and remove device classes. Each handler reads
// its operands and checks the name first, then does its work inside admChange, whose callback
// returns the result of the command. Codes from the storage layer pass through reply, which turns
// them into a message and a command result. After a successful change the handler marks the
// devices as changed and then tells the administrator.
static AdmRc checkName(const AdmCmdDesc& cmd, const std::string& name)
{
    return admIsObjectName(name, ssLongestName) ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_INV_DEVCLASS_NAME, name);
}

// Each row ties a storage code to its message and command result. Two codes share a row's outcome:
// a class with pools and one still in the history are both reported as referenced.
static AdmRc reply(const AdmCmdDesc& cmd, SsRc rc, const std::string& name)
{
    return admStorageReply(cmd, rc,
                           {{ssClassExists, ADM_DEVCLASS_ALREADY_DEFINED, RC_EXISTS},
                            {ssNoClass, ADM_DEVCLASS_NOT_DEFINED, RC_NOTFOUND},
                            {ssClassIsNeeded, ADM_DEVCLASS_DELETE_DENIED, RC_DENIED},
                            {ssClassIsFixed, ADM_DEVCLASS_UPDATE_DENIED, RC_DENIED},
                            {ssClassHasPools, ADM_DEVCLASS_HAS_POOLS, RC_ISREFERENCED},
                            {ssClassInHistory, ADM_DEVCLASS_HAS_POOLS, RC_ISREFERENCED}},
                           name);
}

static AdmRc defineClass(AdmCmdDesc& cmd)
{
    ClassOperands operands;
    ClassChanges attributes;
    if (const AdmRc rc = admReadClassOperands(cmd, operands)) return rc;
    if (const AdmRc rc = checkName(cmd, operands.name)) return rc;
    if (const AdmRc rc = admDescribeNewClass(cmd, operands, attributes)) return rc;
    // A new class has no earlier definition, so one that holds just the name is passed where
    // updateClass passes the old one.
    if (const AdmRc rc = admCompleteFileClass(cmd, {{operands.name}}, attributes)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const SsRc rc = ssDefineClass(change, cmd.administrator, operands.name, attributes))
            return reply(cmd, rc, operands.name);
        change.changesDevices();
        change.tell(ADM_DEVCLASS_DEFINED, operands.name);
        // Comes last, and its result becomes the result of the command.
        return pvrDoAdditionalDefines(cmd, change, operands.name);
    });
}

// Reads the operands before ssUpdateClass takes its lock: looking at directories can take time.
static AdmRc updateClass(AdmCmdDesc& cmd)
{
    ClassOperands operands;
    if (const AdmRc rc = admReadClassOperands(cmd, operands)) return rc;
    if (const AdmRc rc = checkName(cmd, operands.name)) return rc;
    // Refused before a change is opened, since there would be nothing to store.
    if (operands.given.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    return admChange(cmd, [&](AdmChange& change) {
        ClassDefinition old;
        old.name = operands.name;
        SsRc rc = ssFindClass(change, old);
        // Uses the storage layer's own code for a fixed class, so that reply gives the same denial
        // whether the refusal comes from here or from there.
        if (!rc && !old.canBeChanged) rc = ssClassIsFixed;
        if (rc) return reply(cmd, rc, operands.name);
        ClassChanges changes;
        // Has to run inside the change: which operands are allowed depends on the type and values
        // of the class just found.
        if (const AdmRc bad = admDescribeChanges(cmd, operands, old, changes)) return bad;
        if (const AdmRc bad = admCompleteFileClass(cmd, old, changes)) return bad;
        if ((rc = ssUpdateClass(change, cmd.administrator, operands.name, changes)))
            return reply(cmd, rc, operands.name);
        change.changesDevices();
        change.tell(ADM_DEVCLASS_UPDATED, operands.name);
        return pvrDoAdditionalDefines(cmd, change, operands.name);
    });
}

static AdmRc deleteClass(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(name)})) return rc;
    if (const AdmRc rc = checkName(cmd, name)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        // Asked separately, ahead of ssDeleteClass, and answered with the same message as a class
        // that has pools.
        if (admIsTriggerClass(change, name)) return admRefuse(cmd, RC_ISREFERENCED, ADM_DEVCLASS_HAS_POOLS, name);
        if (const SsRc rc = ssDeleteClass(change, name)) return reply(cmd, rc, name);
        change.changesDevices();
        change.tell(ADM_DEVCLASS_DELETED, name);
        return RC_OK;
    });
}

// Ties the command words to their handlers, which are static and so are reached from elsewhere
// through this table.
static const AdmCommands commands{
    {"DEFINE DEVCLASS", defineClass}, {"UPDATE DEVCLASS", updateClass}, {"DELETE DEVCLASS", deleteClass}};

/*
 * Answers questions about objects for modules that reach the inventory through BfInventory. The
 * single `services` object has no state of its own; its methods call the inventory's functions and
 * translate an ImRc into the caller's BfRc, in general with imBfRcOf. Results that the caller must
 * tell apart, or that mean something else to it, are translated before that. imAddNode does the
 * same with an AdmAnswer.
 */
#include "inventory/imservices.h"

#include "inventory/imaudit.h"
#include "inventory/imdelete.h"
#include "inventory/imreclaim.h"
#include "inventory/imresolve.h"
#include "inventory/imretention.h"

namespace
{
class Services final : public BfInventory
{
    BfRc find(TmTxnDesc* txn, std::uint64_t id, std::uint16_t* headerSize) override
    {
        StoredObject object;
        const ImRc rc = imGetObject(txn, id, object);
        // Set whatever the result is; an object without a stored header size gives 0.
        if (headerSize) *headerSize = object.headerSize.value_or(0);
        return rc == imNotFound ? bfNotFound : rc ? bfInternal : bfOk;
    }
    BfRc describe(TmTxnDesc* txn, std::uint64_t id, BfObjectNames& names) override
    {
        ImObjectNames found;
        const ImRc rc = imResolveObject(txn, id, found);
        names = {found.node, found.filespace, found.object, found.kind};
        return imBfRcOf(rc);
    }
    bool isActive(TmTxnDesc* txn, std::uint64_t id) override
    {
        // `state` has no value until the call succeeds, so the result must be tested first. An
        // object that cannot be found counts as not active.
        ImState state;
        return imGetActiveInactiveState(txn, id, state) == imOk && state == ImState::active;
    }

    BfRc checkRetention(TmTxnDesc* txn, std::uint64_t id) override
    {
        const ImRc rc = imCheckRetention(txn, id);
        // Without a copy group no period is known after which the archive may go, so it is kept.
        return rc == imNoRetention ? bfRetained : imBfRcOf(rc);
    }
    BfRc remainingDays(TmTxnDesc* txn, std::span<const std::uint64_t> ids, std::uint16_t& days) override
    {
        return imBfRcOf(imGetRemainingArchiveRetention(txn, ids, days));
    }

    BfRc addSuspect(std::uint64_t id, bool isPossible, bool isMarked) override
    {
        return imBfRcOf(imInsertReclaimSuspect(id, isPossible, isMarked));
    }
    BfRc clearSuspects(const std::function<bool()>& isCancelled) override
    {
        const ImRc rc = imClearReclaimSuspects(isCancelled);
        return rc == imCancelled ? bfCancelled : imBfRcOf(rc);
    }

    std::unique_ptr<AuditOwners> auditOwners(AuditTables& tables) override { return imAuditOwners(tables); }
} services;
} // namespace

BfInventory& imServices() { return services; }

AdmAnswer imAddNode(TmTxnDesc* txn, std::uint32_t node)
{
    const ImRc rc = imAddNodeIdAssignment(txn, node);
    return !rc ? admOk : rc == imLockConflict ? admLockConflict : admInternal;
}

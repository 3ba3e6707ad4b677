/*
 * Passes each request for an id to the function set for its kind, and answers idsNotServed while
 * there is none.
 */
#include "session/assignid.h"

#include <array>
#include <atomic>

std::string smFormatId(std::uint64_t id) { return std::to_string(id >> 32) + "." + std::to_string(id & UINT32_MAX); }

static std::array<std::atomic<IdSource>, 2> sources;

static std::atomic<IdSource>* sourceOf(IdKind kind)
{
    const auto place = static_cast<std::size_t>(kind);
    // Null for a number that is no IdKind; smAssignId() turns this into idsNotServed.
    return place < sources.size() ? &sources[place] : nullptr;
}

void smSetIdSource(IdKind kind, IdSource source) { *sourceOf(kind) = source; }

int smAssignId(IdKind kind, std::uint64_t& id)
{
    const std::atomic<IdSource>* const place = sourceOf(kind);
    const IdSource source = place ? place->load() : nullptr;
    return source ? source(id) : idsNotServed;
}

int smMakeIds(IdKind kind, std::size_t count, std::vector<std::uint64_t>& ids)
{
    int rc = 0;
    // Ids already present count: with 2 there and a count of 5, three are made.
    for (std::uint64_t id; ids.size() < count && (rc = smAssignId(kind, id)) == 0;) ids.push_back(id);
    return rc;
}

// Files that have migrated from their clients: all of a filespace, or one by its external id.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "inventory/im.h"

class ImSpaceMgQuery
{
public:
    ImSpaceMgQuery(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::optional<ImState> state = {});
    ~ImSpaceMgQuery();
    [[nodiscard]] ImRc next(SpaceManagedObject& file); // imEnd; imNoFs; imLockConflict, ...

private:
    ImRc readPiece();

    struct Rows;
    const std::unique_ptr<Rows> rows;
    std::vector<SpaceManagedObject> piece; // others can change the filespace while it is handed out
    std::size_t given = 0;
    bool isAtEnd = false;
};

// The active one of the node. imNotFound; imWrongOwner: another node's.
[[nodiscard]] ImRc imRtrvSpaceMg(tmTxnDesc* txn, std::uint32_t node, const std::string& externalId,
                                 SpaceManagedObject& file);

// Finds space-managed files: all in a filespace, or one by its external id.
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
    ImSpaceMgQuery(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::optional<ImState> state = {});
    ~ImSpaceMgQuery();
    [[nodiscard]] ImRc next(SpaceManagedObject& file); // imNoFs: the filespace is being deleted

private:
    ImRc readPiece();

    struct Rows;
    const std::unique_ptr<Rows> rows;
    std::vector<SpaceManagedObject> piece;
    std::size_t given = 0;
    bool isAtEnd = false;
};

// Finds an active file by its external id. imNotFound; imWrongOwner: it belongs to another node.
[[nodiscard]] ImRc imRtrvSpaceMg(TmTxnDesc* txn, std::uint32_t node, const std::string& externalId,
                                 SpaceManagedObject& file);

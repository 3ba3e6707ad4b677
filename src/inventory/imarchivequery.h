// Finds archives:
//
//     ImArchiveQuery query(txn, {session node, owner}, wanted);
//     ImFoundArchive archive;
//     ImRc rc;
//     while (!(rc = query.next(archive))) ...
//     if (rc != imEnd) return rc;
//
// Leaves out archives that the reader may not see or the client has deleted.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "inventory/imaccess.h"

struct ImArchiveWanted {
    std::uint32_t node = 0, fs = 0;
    std::vector<ImObject> types{ImObject::directory, ImObject::file};
    std::string high{}, low{}, owner{}, description{}; // encoded patterns
    std::uint32_t copyGroup = 0, managementClass = 0;  // 0: any
    Date insertedFrom{}, insertedTo = foreverDate;
    Date expiresFrom{}, expiresTo = foreverDate;
};

struct ImFoundArchive : ArchiveObject { // with full names
    Date expires = foreverDate;
    bool hasBegun = false; // the retention has begun
    bool isHeld() const { return hold.value_or(0) != 0; }
};

class ImArchiveView // what a reader sees of a node's archives
{
public:
    ImArchiveView(TmTxnDesc* txn, const ImReader& reader, std::uint32_t node, bool hidesExpired = false);
    ~ImArchiveView();
    // Fills in `expires` and `hasBegun`. The names must be complete. imNotFound: the reader does not see the archive.
    [[nodiscard]] ImRc look(ImFoundArchive& archive);
    [[nodiscard]] ImRc mayRead(const ArchiveObject& archive);

private:
    struct State;
    const std::unique_ptr<State> state;
};

class ImArchiveQuery
{
public:
    ImArchiveQuery(TmTxnDesc* txn, const ImReader& reader, ImArchiveWanted wanted);
    ~ImArchiveQuery();
    [[nodiscard]] ImRc next(ImFoundArchive& archive);

private:
    ImRc open();
    ImRc readPiece();
    ImRc take(const ArchiveObject& row);

    TmTxnDesc* const txn;
    const ImArchiveWanted wanted;
    ImArchiveView view;
    std::unique_ptr<class ImArchiveRows> rows;
    std::vector<ImFoundArchive> piece;
    std::size_t given = 0; // archives of `piece` already returned
    bool isAtEnd = false;
};

// Finds an archive by its id. imNotFound: also if the reader may not see it.
[[nodiscard]] ImRc imTestArchiveObject(TmTxnDesc* txn, const ImReader& reader, std::uint64_t id,
                                       ImFoundArchive& archive);

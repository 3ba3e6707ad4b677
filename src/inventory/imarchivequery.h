// Archives that somebody looks for, one after the other:
//
//     ImArchiveQuery query(txn, {session node, owner}, wanted);
//     ImFoundArchive archive;
//     ImRc rc;
//     while (!(rc = query.next(archive))) ...
//     if (rc != imEnd) return rc;
//
// What the reader may not see does not exist for him, nor does what its client has deleted. Others can store archives
// while he takes his time.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "inventory/imaccess.h"

struct ImArchiveWanted {
    std::uint32_t node = 0, fs = 0;
    std::vector<ImObject> types{ImObject::directory, ImObject::file}; // in this order they come
    std::string high{}, low{}, owner{}, description{};                // encoded patterns
    std::uint32_t copyGroup = 0, managementClass = 0;                 // 0: any
    Date insertedFrom{}, insertedTo = foreverDate;
    Date expiresFrom{}, expiresTo = foreverDate;
};

struct ImFoundArchive : ArchiveObject { // with its whole names
    Date expires = foreverDate;
    bool hasBegun = false; // its retention
    bool isHeld() const { return hold.value_or(0) != 0; }
};

class ImArchiveView // of one node's archives
{
public:
    ImArchiveView(tmTxnDesc* txn, const ImReader& reader, std::uint32_t node, bool hidesExpired = false);
    ~ImArchiveView();
    // imNotFound: the reader does not see it. The names are whole.
    [[nodiscard]] ImRc look(ImFoundArchive& archive);
    [[nodiscard]] ImRc mayRead(const ArchiveObject& archive); // imNotAuthorized

private:
    struct State;
    const std::unique_ptr<State> state;
};

class ImArchiveQuery
{
public:
    ImArchiveQuery(tmTxnDesc* txn, const ImReader& reader, ImArchiveWanted wanted);
    ~ImArchiveQuery();
    [[nodiscard]] ImRc next(ImFoundArchive& archive); // imEnd; imNoFs; imLockConflict, ...

private:
    ImRc open();
    ImRc readPiece();
    ImRc take(const ArchiveObject& row);

    tmTxnDesc* const txn;
    const ImArchiveWanted wanted;
    ImArchiveView view;
    std::unique_ptr<class ImArchiveRows> rows;
    std::vector<ImFoundArchive> piece;
    std::size_t given = 0; // of the piece
    bool isAtEnd = false;
};

// One archive, which the reader knows by its id. imNotFound: he may not see it.
[[nodiscard]] ImRc imTestArchiveObject(tmTxnDesc* txn, const ImReader& reader, std::uint64_t id,
                                       ImFoundArchive& archive);

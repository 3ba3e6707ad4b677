// Imports a program's objects into an existing filespace. Each verb is turned into the record of an export.
#pragma once

#include "export/xiimportfiles.h"
#include "session/session.h"

class XiUploadInput final : public XiInput, public XiRecords // reads from the program, one object at a time
{
public:
    XiUploadInput(SmSession& sess, const XiParms& parms) : XiRecords(*this, parms), sess(sess) {}
    XiRc open() override { return xiOk; }
    XiRc read(std::span<std::byte>) override { return xiProtocol; }
    XiRc nextData(std::span<const std::byte>& piece) override;
    XiRc accept(const XiAccepted& file) override { return answer(file, 0) ? xiOk : xiSessionLost; }

    void put(std::vector<std::byte> record) { bytes = std::move(record); }
    [[nodiscard]] bool begin(); // false, also from end(): the session has ended
    [[nodiscard]] bool end(int& reason);

private:
    bool answer(const XiAccepted& file, int reason);
    SmSession& sess;
    bool isAnswered = false;
    std::vector<std::byte> buffer;
};

// Imports a program's objects. The reasons are values of NodeReason.
class XiUpload
{
public:
    XiUpload(SmSession& sess, bool skipsKnown);
    ~XiUpload() { (void)files.end(xiSuspended); } // the program can go on in another session
    XiUpload(const XiUpload&) = delete;
    XiUpload& operator=(const XiUpload&) = delete;

    // Takes an object. `reason`: the transaction's first failure. False: the session has ended.
    [[nodiscard]] bool take(const Verb& verb, int& reason);
    [[nodiscard]] int endTxn(int reason); // 0: all objects are stored
    bool isInTxn() const { return import.isInTxn; }

private:
    int bring(const Verb& verb);
    template <typename Record>
    int bring(const XiLayout<Record>& layout, const Record& record, XiRc (XiFileImport::*read)());

    SmSession& sess;
    const bool skipsKnown;
    XiParms parms{};
    XiUploadInput line{sess, parms};
    XiImport import{parms, line, line};
    XiFileImport files{import};
    std::string node{}, filespace{}; // of the open transaction
    std::uint32_t objects = 0;
};

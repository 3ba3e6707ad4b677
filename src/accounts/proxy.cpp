#include "accounts/proxy.h"

#include <algorithm>

#include "accounts/accounts.h"

AdmAnswer admProxyPartners(TmTxnDesc* txn, ProxySide side, std::uint32_t node, std::vector<std::string>& names)
{
    TbRc rc;
    for (const ProxyNode& pair : proxyNodes.scan(txn, rc, side, node))
        if (const auto other = nodeDirectory.find(pair.other)) names.push_back(other->name);
    std::sort(names.begin(), names.end());
    return admAnswerOfTable(rc);
}

AdmAnswer admCheckProxyNode(TmTxnDesc* txn, std::uint32_t target, std::uint32_t agent, bool& mayAct)
{
    ProxyNode pair{ProxySide::target, target, agent};
    const TbRc rc = proxyNodes.fetch(txn, pair);
    mayAct = rc == tbOk;
    return rc == tbNotFound ? admOk : admAnswerOfTable(rc);
}

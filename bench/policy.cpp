// Opening the policy of a node's domain, as each session does, on a server with one domain and on one with many. The
// work is the same, but the processor's cache cannot hold many domains. Then the time to read them at the start is
// measured.
#include "policy/policy.h"

#include <cstdio>

#include "accounts/accounts.h"
#include "bench.h"
#include "policy/pmdomain.h"
#include "policy/pmset.h"
#include "support/commit.h"
#include "support/engine.h"

static AdmAnswer copyStandard(TmTxnDesc* txn, const std::string& name)
{
    PolicyDomain standard, copy;
    if (const AdmAnswer answer = pmLockDomain(txn, "STANDARD", standard)) return answer;
    copy = standard;
    copy.name = name;
    if (const AdmAnswer answer = pmCopyInside(txn, standard, copy, {"bench"})) return answer;
    return admAnswerOfTable(policyDomains.insert(txn, copy));
}

static AdmAnswer addDomains(int first, int end)
{
    return commit([&](TmTxnDesc* txn) {
        for (int i = first; i < end; i++) {
            const std::string number = std::to_string(i);
            if (const AdmAnswer answer = copyStandard(txn, "DOMAIN" + number)) return answer;
            if (const AdmAnswer answer = admRegisterNode(txn, {.name = "NODE" + number, .domain = "DOMAIN" + number}))
                return answer;
        }
        return admOk;
    });
}

static double nanosecondsToOpen()
{
    std::vector<std::uint32_t> nodes;
    for (const auto& node : nodeDirectory.all()) nodes.push_back(node->id);
    constexpr std::size_t opens = 1'000'000;
    std::size_t found = 0;
    const double seconds = medianSeconds(5, [&] {
        for (std::size_t i = 0, next = 0; i < opens; i++, next = (next + 7919) % nodes.size())
            found += pmOpenDomain(nodes[next]) != nullptr;
    });
    return found == 5 * opens ? seconds / opens * 1e9 : -1;
}

int main()
{
    constexpr int many = 10000, together = 100;
    TestEngine engine({.megabytes = 101, .databaseMegabytes = 257});
    int rc = admInit();
    if (!rc) rc = pmInit();
    if (!rc) rc = addDomains(0, 1);
    const double one = nanosecondsToOpen();
    for (int next = 1; next < many && !rc; next += together) rc = addDomains(next, std::min(next + together, many));
    const double all = nanosecondsToOpen();
    pmHalt();
    const double start = medianSeconds(1, [&] { rc = rc ? rc : pmInit(); });
    std::printf("open a domain: %.0f ns with one, %.0f ns with %d, %.2f times\n", one, all, many, all / one);
    std::printf("start: %.2f s for %d domains\n", start, many);
    pmHalt();
    admHaltSettings();
    return rc;
}

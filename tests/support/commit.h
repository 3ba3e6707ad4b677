// Administrative changes, each in its own transaction.
#pragma once

#include <gtest/gtest.h>

#include "accounts/settings.h"
#include "db/tm.h"

template <typename Work> AdmAnswer commit(Work work)
{
    TmTxn txn(HERE);
    // A refusal leaves before txn.end() is reached, so its answer is the work's own and not that
    // of the transaction.
    if (const AdmAnswer answer = work(static_cast<TmTxnDesc*>(txn))) return answer;
    return admAnswerOfTxn(txn.end());
}

inline void set(auto field, auto value)
{
    EXPECT_EQ(commit([&](TmTxnDesc* txn) {
                  // Reading and changing share one transaction, so the other settings keep their
                  // values.
                  ServerSettings settings;
                  if (const AdmAnswer answer = admGetSettingsForChange(txn, settings)) return answer;
                  settings.*field = value;
                  return admChangeSettings(txn, settings);
              }),
              admOk);
}

// What the files for exports and imports share: the first and last record of a stream, streams on volumes, and reports.
#pragma once

#include "export/xi.h"
#include "output/outmsg.h"

// ---- Begin and end of a stream -------------------------------------------------------------------------------------

struct XiHeader {
    Date made{};
    std::uint16_t version = xiVersion;
    std::uint8_t kind = 0; // index in xiStreamKinds
    std::string server{};
    std::uint8_t isProtected = 0; // 1: the server has archive retention protection
};
extern const XiLayout<XiHeader> xiHeaderLayout;
inline constexpr XiKind xiStreamKinds[] = {XiKind::server, XiKind::policy, XiKind::admin, XiKind::node}; // fixed

struct XiTrailer {
    Date made{};
    std::uint16_t result = 0;                        // XiRc, or isIncomplete
    static constexpr std::uint16_t isIncomplete = 1; // files were left out
};
extern const XiLayout<XiTrailer> xiTrailerLayout;

// ---- Volumes -------------------------------------------------------------------------------------------------------

[[nodiscard]] std::unique_ptr<XiOutput> xiNewVolumes(XiParms& parms);
[[nodiscard]] std::unique_ptr<XiInput> xiOpenVolumes(XiParms& parms);

// ---- The end -------------------------------------------------------------------------------------------------------

void xiTellSummary(const XiParms& parms, XiRc rc);
void xiTellTotals(const XiParms& parms, XiRc rc, const struct ExportSession& totals); // for an export with several runs
void xiNoteActivity(const XiParms& parms, XiRc rc);
// Sets the outcome that the process's end message shows. False: the work has failed, or files were left out.
[[nodiscard]] bool xiTellOutcome(const XiParms& parms, XiRc rc);

/*
 * Builds one usage report and sends it, with the caller's attributes after the common ones. The
 * outcome is fixed to "Completed", so a caller has to express any other outcome in the name or the
 * attributes.
 */
#include "UI/Commands/Render/RenderAnalytics.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku::Commands {

void trackRenderEvent(const Ks::HString& name, const std::map<Ks::HString, Ks::HString>& attributes) {
    Ks::Analytics::ReportV2 report(Ks::Analytics::makeComponentName("Render", name));
    report.terminationReason("Completed");
    report.exitInfo("Completed");
    report.domainIntent("Render");
    if (const Ks::IString workspace = SessionMgr::get()->activeWorkspaceName(); !workspace.empty())
        report.addAttribute(workspace, "workspace");
    // Only a hash of the lineage id is reported, and without an active document the attribute is
    // left out.
    if (const Ks::Document* const document = ActiveAssetUtils::getActiveDocument())
        report.addAttribute(Ks::Analytics::hash_of(document->lineageId()), "docId");
    // addAttribute() takes the value first and the name second, the reverse of the map's order.
    for (const auto& [attribute, value] : attributes)
        report.addAttribute(Ks::ToIString(value), attribute);
    Ks::Analytics::trackEvent(report);
}

}  // namespace Ku::Commands

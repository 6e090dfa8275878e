/*
 * Decides the label, tooltip and state of the check box for copying drawings along with a design.
 * `updateIncludeDrawings` gets the counts, from the configurations if possible and otherwise from
 * the design as a whole, and then goes through a chain of cases in which the first match wins. The
 * order matters, because later cases rely on what earlier ones have ruled out. The outcome is
 * applied through `setIncludeDrawings`, except where the box is hidden or left as it was.
 */
#include "Platform/Base/ApplicationOptions.h"
#include "UI/Commands/Documents/Save/QTSaveFileOptions.h"

#include "Platform/Base/Flags.h"
#include "Platform/Data/Documents/Document.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/VersionTexts.h"

namespace Ku {

using Commands::localizedString;
using Commands::worded;
using Commands::Utils::DocumentUtils;

namespace {

/// The largest number of drawings that can be copied with a design.
constexpr int limit = 20;

// Zero gives the label without a number, which suits the cases where no count can be offered.
// Seven gives "Include 7 Drawings".
Ks::IString includeDrawingsLabel(int count) {
    if (count == 0)
        return localizedString("dlgSaveFileOptions_IncludeDrawings", "Include Drawings");
    if (count == 1)
        return localizedString("dlgSaveFileOptions_IncludeOneDrawing", "Include 1 Drawing");
    return localizedString("dlgSaveFileOptions_IncludeMultipleDrawings", "Include %1% Drawings", count);
}

/// Returns the text for one drawing or the one for several drawings.
Ks::IString counted(int count, const char* oneKey, const char* one, const char* manyKey, const char* many) {
    // Only the text for several drawings has a placeholder. A count of zero takes that text too.
    return count == 1 ? localizedString(oneKey, one) : localizedString(manyKey, many, count);
}

// `upToDate` and `outOfDate` can add up to less than `total`: drawings in folders that the user
// can't access are counted in `total` alone. `known` is false when no valid counts were obtained.
struct Drawings {
    int total = 0, upToDate = 0, outOfDate = 0;
    bool known = false;
};

// The values are assigned by position, so their order has to follow the fields of `Drawings`.
// `validDrawingCount` is a number of drawings, while `valid` tells whether the counts can be used.
Drawings drawings(const DocumentUtils::DrawingCounts& counts) {
    return {counts.drawingCount, counts.validDrawingCount, counts.outOfDateDrawingCount, counts.valid};
}

// Joins two sentences. The first leaves its `<p>` open and each possible second one closes it, so
// neither can be shown alone. With 3 current drawings and 1 outdated one, the tooltip says that 3
// are copied and then what happens to the 1.
Ks::IString partlyOutOfDateTooltip(const Drawings& drawings, bool copiesOutOfDate) {
    const Ks::IString base =
        counted(drawings.upToDate, "IncludeDrawingsTooltip_OneDrawingWithOOD_Base",
                "<b>Include Drawings</b><p>Copy 1 drawing related to the selected design.",
                "IncludeDrawingsTooltip_MultipleDrawingsWithOOD_Base",
                "<b>Include Drawings</b><p>Copy %1% drawings related to the selected design.");
    if (copiesOutOfDate)
        return base + counted(drawings.outOfDate, "IncludeDrawingsTooltip_OneOOD",
                              "<br/>The 1 drawing that is out-of-date <br/>will also be copied.</p>",
                              "IncludeDrawingsTooltip_MultipleOOD",
                              "<br/>The %1% drawings that are out-of-date <br/>will also be copied.</p>");
    return base +
           counted(
               drawings.outOfDate, "IncludeDrawingsTooltip_OneOOD_FlagOff",
               " <br/>1 drawing can't be copied because it is out-of-date. Open <br/>and update it so it "
               "can be copied with the design.</p>",
               "IncludeDrawingsTooltip_MultipleOOD_FlagOff",
               "<br/>%1% drawings can't be copied because they are out-of-date. Open <br/>and update them "
               "so they can be copied <br/>with the design.</p>");
}

}  // namespace

/// Shows how many drawings would be copied, or why none can be copied.
void QTSaveFileOptions::updateIncludeDrawings() {
    const Ks::Document* document = m_question.document;
    // Leaves the box untouched in dialogs that don't have it, without a document, or with the
    // feature switched off.
    if (!m_IncludeDrawingsButton || !document || !Ks::Utility::selworthCopyAndSaveOutdatedDrawingEnabled())
        return;
    const bool historic = DocumentUtils::isHistoricVersion(document, false);
    const bool copiesOutOfDate = Ks::Utility::selworthSaveasIncludeOutdatedDrawingEnabled();
    const bool isMember = !m_question.configurationId.empty();
    const bool configured = document->isConfiguredDesign() || document->isConfigMember();

    Drawings found;
    // A member of a configured design needs a second flag in addition to the first. If the flags
    // rule out the query, a configured design or member loses the box, while a plain design goes
    // on to the general counts below.
    if (Ks::Utility::selworthSaveAsConfigDesignDrawingEnabled() &&
        (!isMember || Ks::Utility::selworthSaveAsSingleConfigDrawingEnabled()))
        found = drawings(isMember ? DocumentUtils::getConfigMemberDrawingCounts(
                                        document, m_question.configurationId, false)
                                  : DocumentUtils::getConfigDesignDrawingCounts(document, false));
    else if (configured)
        return m_IncludeDrawingsButton->hide();
    // Has to be read before the fallback overwrites `found`. From here on it means that the counts
    // came from the configuration query, and several cases below treat such counts differently.
    const bool hasConfigurations = found.known;
    if (!found.known)
        found = drawings(DocumentUtils::getDrawingCounts(document));

    // With 5 current and 2 outdated drawings this is 7 if outdated ones are copied, otherwise 5.
    const int copied = found.upToDate + (copiesOutOfDate ? found.outOfDate : 0);
    const auto unavailable = [this](int count, const Ks::IString& tooltip) {
        setIncludeDrawings(includeDrawingsLabel(count), tooltip, false);
    };
    const auto available = [&](const Ks::IString& tooltip) {
        // With counts from configurations, at least one current drawing is needed. If 2 of 3
        // drawings are outdated and the third isn't accessible, the tooltip is set but the box
        // stays disabled.
        setIncludeDrawings(includeDrawingsLabel(copied), tooltip, !hasConfigurations || found.upToDate > 0);
    };

    // Set on each update that gets this far, so the icon disappears again once counts arrive.
    m_drawingsErrorIcon->setVisible(!found.known && document->isCloud());
    // Has to come before the cases that compare counts, since those of a failed query mean
    // nothing. The address is sanitized because it becomes part of the markup.
    if (!found.known && document->isCloud())
        return unavailable(
            0, localizedString(
                   "IncludeDrawingsTooltip_ServiceDown",
                   "<b>Include Drawings (unavailable)</b><p>The service to copy related "
                   "drawings <br/>is temporarily unavailable. Check the <br/><a href=\"%1%\">Varnholt Health "
                   "Dashboard</a> or try again <br/>later.</p>",
                   Ks::Strings::sanitizeName(Ks::ApplicationOptions::tryGet(L"healthDashboardUrl"))));
    // Placed before the general case for zero drawings, so that an old version gets a text of its
    // own. Outdated drawings keep a plain design out of this case, but not one with counts from
    // configurations.
    if (historic && found.upToDate == 0 && (hasConfigurations || found.outOfDate == 0))
        return unavailable(0, worded("IncludeDrawingsTooltip_NoDrawingsFound_historicCopy",
                                     "<b>Include Drawings (unavailable)</b><p>There are no drawings that "
                                     "reference the <br/>selected design version.</p>",
                                     "<b>Include Drawings (unavailable)</b><p>There are no drawings that "
                                     "reference the <br/>selected design change.</p>"));
    // Exactly 20 drawings pass and 21 are refused. Counts from configurations are compared by
    // `total`, others by the current drawings alone. The tooltip has the number 20 written out, so
    // it must be changed together with `limit`.
    if ((hasConfigurations ? found.total : found.upToDate) > limit)
        return unavailable(
            found.total,
            localizedString("IncludeDrawingsTooltip_LimitExceeded",
                            "<b>Include Drawings (unavailable)</b><p>You can only include drawings when "
                            "you <br/>copy a design with 20 or fewer related <br/>drawings. <br/>There "
                            "are %1% drawings related to this <br/>design. Reduce the number of drawings "
                            "<br/>or manually copy them.</p>",
                            found.total));
    if (found.total == 0)
        return unavailable(
            0, localizedString("IncludeDrawingsTooltip_NoDrawings",
                               "<b>Include Drawings (unavailable)</b><p>There are no drawings related "
                               "<br/>to the selected design.</p>"));
    // Drawings exist here, as a total of zero has been handled above. If none is either current or
    // outdated, the user lacks access to all of them.
    if (found.upToDate + found.outOfDate == 0)
        return unavailable(
            0, localizedString("IncludeDrawingsTooltip_FolderPermission",
                               "<b>Include Drawings (unavailable)</b><p>All related drawings are in a "
                               "project or folder where you have insufficient access.</p>"));
    // Applies even when outdated drawings may be copied. For 4 outdated out of 4, a plain design
    // is labelled with 4 if they may be copied and without a number if not; with configurations
    // the label shows 4 in both cases.
    if (found.outOfDate == found.total)
        return unavailable(
            hasConfigurations ? found.total : copied,
            localizedString("IncludeDrawingsTooltip_AllOOD_FeatureFlagOn",
                            "<b>Include Drawings (unavailable)</b><p>All related drawings are "
                            "out-of-date.<br/>Open and update related drawings so they <br/>can "
                            "be copied with the design.</p>"));
    // Some drawings are outdated, but not all of `total`.
    if (found.outOfDate > 0)
        return available(partlyOutOfDateTooltip(found, copiesOutOfDate));
    // From here on there is at least one current drawing and no outdated one, so only the wording
    // for old versions differs.
    if (!historic)
        return available(
            localizedString("IncludeDrawingsTooltip_Design_Default",
                            "<b>Include Drawings</b><p>Copies all drawings related to the selected "
                            "design.</p>"));
    available(worded("IncludeDrawingsTooltip_historicCopy",
                     "<b>Include Drawings</b><p>Copies all drawings that reference the "
                     "<br/>selected design version.</p>",
                     "<b>Include Drawings</b><p>Copies all drawings that reference the "
                     "<br/>selected design change.</p>"));
}

void QTSaveFileOptions::setIncludeDrawings(const Ks::IString& text, const Ks::IString& tooltip,
                                           bool available) {
    m_IncludeDrawingsButton->setText(Ks::toQString(text));
    m_IncludeDrawingsButton->tooltipText(tooltip);
    m_IncludeDrawingsButton->setEnabled(available);
    // `isIncludeDrawingsChecked` looks at the tick alone, so a disabled box must not keep one. The
    // tick doesn't come back when the box is enabled again.
    if (!available)
        m_IncludeDrawingsButton->setChecked(false);
}

}  // namespace Ku

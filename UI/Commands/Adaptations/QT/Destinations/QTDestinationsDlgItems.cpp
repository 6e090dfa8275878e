/*
 * Decides whether the chosen items may be copied or moved, and offers to take drawings along with
 * a copy. The check asks for the items' relationships, and its callback ends either in a refusal,
 * which leaves a message and a button to close, or in the start of the project list. The label of
 * the drawings checkbox is worked out from the items, a feature switch and the current tooltip, so
 * it is set again when the tooltip changes. The checkbox is built for some copies only, so code
 * that touches it tests for null first.
 */
#include "Platform/Base/Flags.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Commands/Adaptations/QT/Destinations/ActionTypes.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QTimer>

namespace Ku {

using namespace Ks::CloudBrowser;
using Commands::localizedString;

// ---- whether the items may go

void QTDestinationsDlg::checkItems() {
    // Without items there are no relationships to ask for, so the dialog starts with no source
    // project and no references.
    if (m_items.empty())
        return begin({}, false);
    const bool moves = m_action == eMove;
    const auto answered =
        whenOpen([this, moves](bool referenced, int first, int second, const Ks::HString& reply) {
            const auto* browser = Browser::get();
            const bool acrossProjects =
                browser->supportCrossProjectReference() && browser->enableCrossProjectReference_Move_Copy();
            // "inUse" refuses in each case, "multiple" just for referenced items, and
            // "multipleMasters" just for referenced items while references can't cross projects.
            // "multipleBranches" refuses a move even without references, but lets a copy of
            // unreferenced items through.
            const bool refused = reply == "inUse" || (referenced && reply == "multiple") ||
                                 (referenced && reply == "multipleMasters" && !acrossProjects) ||
                                 (reply == "multipleBranches" && (referenced || moves));
            if (refused)
                return showRefusal(reply, referenced, first + second);
            // A reply that doesn't start with "multiple" is taken for the ID of the source
            // project. The "multiple..." replies that were not refused reach begin as an empty ID.
            const bool isProject = !reply.starts_with("multiple");
            // Must be set before begin, which hides the button for new projects when this ID isn't
            // empty.
            if (referenced && !acrossProjects && isProject)
                m_onlyProjectId = reply;
            begin(isProject ? reply : Ks::HString(), referenced);
        });
    hasRelationships(moves, m_items, answered);
}

void QTDestinationsDlg::showRefusal(const Ks::HString& reason, bool referenced, int count) {
    const bool moves = m_action == eMove, several = count >= 2;
    const bool newWords = referenced && Ks::Utility::isVersionRebrandingEnabled();
    // Key and message are assembled from the same flags and must stay in step. Moving three
    // referenced items with the new words gives QTDestinationsDlg_CannotCopy_move_rel_multi_ccy.
    Ks::HString key = Ks::HString("QTDestinationsDlg_CannotCopy_") + (moves ? "move" : "copy"), message;
    // checkItems refuses unreferenced items of several branches for a move alone, which is why key
    // and text can name moving outright.
    if (!referenced && reason == "multipleBranches") {
        key = "QTDestinationsDlg_CannotCopy_move_branch";
        message = "Designs of different branches cannot be moved.";
    } else {
        message =
            !referenced
                ? (several ? "Some document is in use" : "This document is in use")
                : Ks::HString(newWords ? "A change of " : "A version of ") + (several ? "some" : "this") +
                      " design has been referenced by drawings, other designs, or manufacturing-related "
                      "files";
        message += moves ? " and cannot be moved." : " and cannot be copied.";
        key += Ks::HString(referenced ? "_rel" : "") + (several ? "_multi" : "") + (newWords ? "_ccy" : "");
    }
    m_overlayLabel->setText(QString::fromStdWString(localizedString(key, message)));
    for (QWidget* widget :
         {static_cast<QWidget*>(m_saveButton), static_cast<QWidget*>(m_newProjectButton),
          static_cast<QWidget*>(m_newFolderButton), static_cast<QWidget*>(m_includeDrawings)}) {
        if (widget)
            widget->hide();
    }
    m_cancelButton->setText(QString::fromStdWString(localizedString("CDEWebViewerClose", "Close")));
    m_cancelButton->setFocus();
}

// Starts the dialog proper once the items have passed. In a replay the save button clicks itself
// after 12 seconds; it is also the timer's context, so the click is dropped if the button is
// destroyed earlier.
void QTDestinationsDlg::begin(const Ks::HString& sourceProjectId, bool hasReferences) {
    m_sourcePrjId = sourceProjectId;
    m_hasReferences = hasReferences;
    m_ignoreEventsSince = 0;
    if (!m_onlyProjectId.empty())
        m_newProjectButton->hide();
    if (m_action == eOpen)
        m_samples = Browser::get()->getSamplesAndLibrariesAsync();
    // A replayed script goes on with what is proposed.
    if (Ks::TranscriptMgr::get()->replaying())
        QTimer::singleShot(12'000, m_saveButton, [button = m_saveButton] { button->animateClick(); });
    if (initializeProjectList(true, false))
        return;
    hideInfoOverlay();
    initializeAfterContentError();
}

// ---- what comes along with a copy

int QTDestinationsDlg::totalDrawingCount(const Ks::JSONRef& items) {
    // Only the first item is looked at, and a folder gives 0.
    const Ks::JSONRef design = items[0];
    if (!items.isArray() || design["isFolder"].asBool())
        return 0;
    const auto hidden =
        Ks::CloudFileUtility::getRelationshipByAccess(design["designVersionUrn"].asHString()).unreachable;
    int count = 0;
    for (const Ks::JSONRef& drawing : design["drawingRelationships"].children()) {
        const auto to = drawing["toUrn"].asHString(), current = drawing["sourceToUrn"].asHString();
        const auto from = drawing["sourceFromUrn"].asHString();
        if (to.empty() || current.empty() || from.empty() || std::count(hidden.begin(), hidden.end(), from))
            continue;
        // A relation whose two target URNs differ counts only with the switch on. One matching and
        // one differing relation give 1 without it and 2 with it.
        count += to == current || Ks::Utility::selworthCopyDrawingsEnabled();
    }
    return count;
}

Ks::IString QTDestinationsDlg::includeDrawingsText() const {
    const Ks::JSONNode copied = items();
    // A number is shown for a single item that isn't a folder, since totalDrawingCount can't speak
    // for more.
    const bool one = copied.size() <= 1 && !copied[0]["isFolder"].asBool();
    const int count = one && Ks::Utility::selworthCopyDrawingsEnabled() ? totalDrawingCount(copied) : 0;
    const bool unavailable = m_checkboxTooltip.find(L"unavailable") != Ks::IString::npos;
    if (count == 0 || unavailable)
        return localizedString("dlgSaveFileOptions_IncludeDrawings", "Include Drawings");
    if (count == 1)
        return localizedString("dlgSaveFileOptions_IncludeOneDrawing", "Include 1 Drawing");
    return localizedString("dlgSaveFileOptions_IncludeMultipleDrawings", "Include %1% Drawings", count);
}

void QTDestinationsDlg::setCheckboxTooltipText(const Ks::IString& text) {
    // Stored even when there is no checkbox yet: buildCopyOptions hands it to the new one, and
    // includeDrawingsText searches it. It must therefore be set before the label is made again.
    m_checkboxTooltip = text;
    if (!m_includeDrawings || !Ks::Utility::selworthCopyDrawingsEnabled())
        return;
    m_includeDrawings->tooltipText(text);
    m_includeDrawings->setText(QString::fromStdWString(includeDrawingsText()));
}

void QTDestinationsDlg::buildCopyOptions(QHBoxLayout* row) {
    const Ks::JSONNode copied = items();
    if (!Ks::Utility::copyWithDrawingsEnabled() || m_action != eCopy || m_items.empty() ||
        copied[0]["isSampleFile"].asBool())
        return;
    const bool severalAllowed = Ks::Utility::selworthCopyMultiSelectEnabled();
    const auto children = copied.children();
    // One design file among the items is enough; a folder qualifies only where several items may
    // be copied.
    const bool qualifies = std::any_of(children.begin(), children.end(), [&](const Ks::JSONRef& item) {
        return Ks::CloudFileUtility::isDesignFile(item["mimeType"].asHString()) ||
               (severalAllowed && item["isFolder"].asBool());
    });
    if (!qualifies)
        return;

    // The last choice is carried over only while the drawings switch is off; with it on, false is
    // passed.
    const bool remembered = s_bLastIncludeDrawings && !Ks::Utility::selworthCopyDrawingsEnabled();
    m_includeDrawings =
        new QTCheckBox(severalAllowed || m_includeDrawingsEnabled, true, includeDrawingsText(),
                       L"IncludeDrawingsButton", m_checkboxTooltip, remembered, this);
    row->addStretch();
    row->addWidget(m_includeDrawings);
    if (m_showIncludeDrawingsIcon) {
        auto* icon = new QLabel(this);
        icon->setPixmap(Theme::get()->picture("warning", 16));
        row->addWidget(icon);
    }
    if (severalAllowed) {
        m_includePartNumbers =
            new QCheckBox(QString::fromStdWString(localizedString("dlgSaveFileOptions_IncludePartNumbers",
                                                                  "Include Part Numbers")),
                          this);
        m_includePartNumbers->setObjectName("IncludePartNumbersCheckBox");
        // Right to left puts the box on the right of its text.
        m_includePartNumbers->setLayoutDirection(Qt::RightToLeft);
        row->addWidget(m_includePartNumbers);
    }
}

}  // namespace Ku

/*
 * Checks whether the items can be copied or moved, then lists the projects that can take them, and
 * builds the check boxes for copies. `_setupData` asks for the relationships of the items, and the
 * reply leads either to `_cancel`, which leaves a message and a button to close, or to
 * `_continue`. `_continue` stores the source project and the required server before it lists the
 * projects, because `canAddGroup` reads these limits for the list. The options for copies are
 * taken from the JSON list of items and from feature switches.
 */
#include "Platform/Base/Flags.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CopySummary.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Commands/FolderBrowser/ActionTypes.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/VersionTexts.h"

#include <QtCore/QTimer>

namespace Ku {

using namespace Ks::CloudBrowser;
using Commands::localizedQString;
using Commands::localizedString;

// ---- checking whether the items can be copied or moved

void QTDestinationsDlg::_setupData() {
    // Without items there is nothing to check, for example when the user chooses files. No source
    // project is known then, and any project can be listed.
    if (m_items.empty())
        return _continue({}, false);
    const bool moves = m_action == eMove;
    // `reply` is either a word for a problem or the id of the project that contains the items.
    // `used` and `users` only affect the wording of a refusal.
    const auto answered =
        whenOpen([this, moves](bool referenced, int used, int users, const Ks::HString& reply) {
            const auto* browser = Browser::get();
            const bool acrossProjects =
                browser->supportCrossProjectReference() && browser->enableCrossProjectReference_Move_Copy();
            // Items in use are always refused. "multiple" is refused only with references, and
            // "multipleMasters" only if these can't cross projects. "multipleBranches" is refused
            // for each move, but for a copy only with references.
            const bool refused = reply == "inUse" || (referenced && reply == "multiple") ||
                                 (referenced && reply == "multipleMasters" && !acrossProjects) ||
                                 (reply == "multipleBranches" && (referenced || moves));
            if (refused)
                return _cancel(QString::fromStdString(reply), referenced, used, users);
            // "inUse" has been refused above, so a reply that doesn't start with "multiple" is
            // taken as a project id.
            const bool isProject = !reply.starts_with("multiple");
            // References that can't cross projects tie the items to their own project. This must
            // be set before `_continue`, which hides the button for new projects and fills the
            // list accordingly.
            if (referenced && !acrossProjects && isProject)
                m_onlyProjectId = reply;
            // For several sources the id is empty, so no source project is found and no server is
            // required.
            _continue(isProject ? QString::fromStdString(reply) : QString(), referenced);
        });
    hasRelationships(m_items, answered);
}

void QTDestinationsDlg::_cancel(const QString& reason, bool referenced, int used, int users) {
    struct Refusal {
        const char* key;
        const char* text;
        const char* rebranded = "";
    };
    // The first index tells whether items are copied or moved, and the second index whether there are
    // several.
    static constexpr Refusal inUse[2][2] = {
        {{"QTDestinationsDlg_CannotCopy_copy", "This document is in use and cannot be copied."},
         {"QTDestinationsDlg_CannotCopy_copy_multi", "Some document is in use and cannot be copied."}},
        {{"QTDestinationsDlg_CannotCopy_move", "This document is in use and cannot be moved."},
         {"QTDestinationsDlg_CannotCopy_move_multi", "Some document is in use and cannot be moved."}}};
    // These refusals have a second wording, in which a version is called a change. `worded` gets
    // both.
    static constexpr Refusal versionReferenced[2][2] = {
        {{"QTDestinationsDlg_CannotCopy_copy_rel",
          "A version of this design has been referenced by drawings, other designs, or manufacturing-related "
          "files and cannot be copied.",
          "A change of this design has been referenced by drawings, other designs, or manufacturing-related "
          "files and cannot be copied."},
         {"QTDestinationsDlg_CannotCopy_copy_rel_multi",
          "A version of some design has been referenced by drawings, other designs, or manufacturing-related "
          "files and cannot be copied.",
          "A change of some design has been referenced by drawings, other designs, or manufacturing-related "
          "files and cannot be copied."}},
        {{"QTDestinationsDlg_CannotCopy_move_rel",
          "A version of this design has been referenced by drawings, other designs, or manufacturing-related "
          "files and cannot be moved.",
          "A change of this design has been referenced by drawings, other designs, or manufacturing-related "
          "files and cannot be moved."},
         {"QTDestinationsDlg_CannotCopy_move_rel_multi",
          "A version of some design has been referenced by drawings, other designs, or manufacturing-related "
          "files and cannot be moved.",
          "A change of some design has been referenced by drawings, other designs, or manufacturing-related "
          "files and cannot be moved."}}};
    static constexpr Refusal branches{"QTDestinationsDlg_CannotCopy_move_branch",
                                      "Designs of different branches cannot be moved."};

    const auto& table = referenced ? versionReferenced : inUse;
    // Without references, "multipleBranches" is refused only for moves, so its text needs no
    // variant for copies. Otherwise the tables apply: for a move with `used` 1 and `users` 1, the
    // sum is 2 and the entry is `[1][1]`, the text about moving some document.
    const Refusal& refusal =
        !referenced && reason == "multipleBranches" ? branches : table[m_action == eMove][used + users >= 2];
    m_overlayLabel->setText(Ks::toQString(Commands::worded(refusal.key, refusal.text, refusal.rebranded)));
    // The casts give the list one common type. Some of these widgets may be null, since
    // `buildCopyOptions` creates the check boxes and the icon just for certain copies.
    for (QWidget* widget :
         {static_cast<QWidget*>(m_saveButton), static_cast<QWidget*>(m_newProjectButton),
          static_cast<QWidget*>(m_newFolderButton), static_cast<QWidget*>(m_includeDrawings),
          static_cast<QWidget*>(m_includePartNumbers), static_cast<QWidget*>(m_drawingsIcon)}) {
        if (widget)
            widget->hide();
    }
    // Nothing is left to cancel, so the remaining button is renamed and gets the focus, which lets
    // the keyboard close the dialog.
    m_cancelButton->setText(localizedQString("CDEWebViewerClose", "Close"));
    m_cancelButton->setFocus();
}

void QTDestinationsDlg::_continue(const QString& sourceProjectId, bool hasReferences) {
    m_sourcePrjId = sourceProjectId.toStdString();
    m_hasReferences = hasReferences;
    std::shared_ptr<Group> source;
    // Only references tie the items to a server. Without them `source` stays null,
    // `m_requiredServer` becomes empty, and projects of any hub are accepted.
    if (hasReferences)
        Browser::get()->getGroupById(m_sourcePrjId, source);
    const auto hub = Browser::get()->currentTenant(), sourceHub = source ? source->tenant() : nullptr;
    m_requiredServer = sourceHub ? sourceHub->hubUrl() : Ks::HString();
    // A new project can't be the only possible one, and it is no use while the current hub isn't
    // the required one.
    if (!m_onlyProjectId.empty() || (hub && sourceHub && hub->hubUrl() != m_requiredServer))
        m_newProjectButton->hide();
    // While a script is replayed, the proposed destination is accepted. The delay gives the list of projects
    // time to load. For copies, `doModal` accepts the destination as soon as the list is there.
    if (Ks::TranscriptMgr::get()->replaying()) {
        fetchDialogDetails();
        // The delay is 12 seconds. Passing `this` as the context drops the call if the dialog is
        // destroyed before that.
        if (m_action != eCopy)
            QTimer::singleShot(12'000, this, [this] { autoButtonClick("SaveButton"); });
    }
    // If the list can't be set up, the overlay must go first, so that it doesn't cover what is
    // shown for the error.
    if (initializeProjectList(true, false))
        return;
    hideInfoOverlay();
    initializeAfterContentError();
}

bool QTDestinationsDlg::initializeProjectList(bool firstRun, bool fromCache) {
    // The samples are requested before the base class sets up the list, so that `m_samples` is
    // already there for it.
    if (hasSamples(m_action))
        m_samples = Browser::get()->getSamplesAndLibrariesAsync();
    return QTFolderBrowser::initializeProjectList(firstRun, fromCache);
}

// ---- options for copies

int QTDestinationsDlg::totalDrawingCount(const Ks::JSONRef& items) {
    // Counts the drawings of the first item only. The result is 0 if the JSON isn't a list or if
    // that item is a folder.
    const Ks::JSONRef design = items[0];
    if (!items.isArray() || design["isFolder"].asBool())
        return 0;
    Ks::CloudBrowser::CopySummary summary(design["designVersionUrn"].asHString());
    summary.generateDrawingCopySummaryData();
    // Drawings that the user can't access are left out of the number.
    const auto& hidden = summary.inaccessibleDrawingUrns;
    int count = 0;
    for (const Ks::JSONRef& drawing : design["drawingRelationships"].children()) {
        const auto to = drawing["toUrn"].asHString(), current = drawing["sourceToUrn"].asHString();
        const auto from = drawing["sourceFromUrn"].asHString();
        // A relationship counts only if its three addresses are known and its drawing isn't
        // hidden.
        if (to.empty() || current.empty() || from.empty() || std::count(hidden.begin(), hidden.end(), from))
            continue;
        // Adds 1 or 0. Drawings of the current version count in any case, those of another version
        // only if the switch is on. With one of each, the result is 2 with the switch and 1
        // without.
        count += to == current || Ks::Utility::selworthCopyDrawingsEnabled();
    }
    return count;
}

Ks::IString QTDestinationsDlg::includeDrawingsText() const {
    const Ks::JSONNode copied = items();
    const bool one = copied.size() <= 1 && !copied[0]["isFolder"].asBool();
    // A number is given only for a single design. For folders or several items it stays 0, which
    // leads to the text without a number.
    const int count = one && Ks::Utility::selworthCopyDrawingsEnabled() ? totalDrawingCount(copied) : 0;
    // The tooltip is the sign that drawings can't be copied at the moment. A number would then
    // promise too much.
    const bool unavailable = m_checkboxTooltip.find(L"unavailable") != Ks::IString::npos;
    if (count == 0 || unavailable)
        return localizedString("dlgSaveFileOptions_IncludeDrawings", "Include Drawings");
    if (count == 1)
        return localizedString("dlgSaveFileOptions_IncludeOneDrawing", "Include 1 Drawing");
    // The placeholder takes the count, so 3 gives "Include 3 Drawings".
    return localizedString("dlgSaveFileOptions_IncludeMultipleDrawings", "Include %1% Drawings", count);
}

void QTDestinationsDlg::setCheckboxTooltipText(const Ks::IString& text) {
    // The text is stored first because `includeDrawingsText` reads it below. If the check box
    // doesn't exist yet, `buildCopyOptions` passes the stored text to it later.
    m_checkboxTooltip = text;
    if (!m_includeDrawings || !Ks::Utility::selworthCopyDrawingsEnabled())
        return;
    m_includeDrawings->tooltipText(text);
    m_includeDrawings->setText(Ks::toQString(includeDrawingsText()));
}

void QTDestinationsDlg::buildCopyOptions(QHBoxLayout* row) {
    const Ks::JSONNode copied = items();
    // Each early return leaves the check boxes null, which `isIncludeDrawingsChecked` and its like
    // report as not checked. The test for an empty list comes before the first item is read.
    if (!Ks::Utility::copyWithDrawingsEnabled() || m_action != eCopy || m_items.empty() ||
        copied[0]["isSampleFile"].asBool())
        return;
    const bool severalAllowed = Ks::Utility::selworthCopyMultiSelectEnabled();
    const auto children = copied.children();
    // One suitable item is enough: a design or, if several items can be copied, a folder.
    const bool qualifies = std::any_of(children.begin(), children.end(), [&](const Ks::JSONRef& item) {
        return Ks::CloudFileUtility::isDesignFile(item["mimeType"].asHString()) ||
               (severalAllowed && item["isFolder"].asBool());
    });
    if (!qualifies)
        return;

    // The user's last choice is proposed again only while the newer way of copying drawings is
    // switched off.
    const bool remembered = lastIncludeDrawings() && !Ks::Utility::selworthCopyDrawingsEnabled();
    const bool single = copied.size() == 1 && !copied[0]["isFolder"].asBool();
    // A single design depends on `m_includeDrawingsEnabled` alone. For a folder or several items,
    // the switch for several items is enough: two designs get a usable check box even if the
    // setting is false.
    m_includeDrawings =
        new QTCheckBox(m_includeDrawingsEnabled || (severalAllowed && !single), true, includeDrawingsText(),
                       L"IncludeDrawingsButton", m_checkboxTooltip, remembered, this);
    row->addStretch();
    row->addWidget(m_includeDrawings);
    if (m_showIncludeDrawingsIcon) {
        // The dialog is the parent and deletes the widget. The member is a `QPointer`, which
        // becomes null then.
        m_drawingsIcon = new QLabel(this);
        m_drawingsIcon->setPixmap(Theme::get()->picture("warning", 16));
        row->addWidget(m_drawingsIcon);
    }
    if (severalAllowed) {
        m_includePartNumbers = new QCheckBox(
            localizedQString("dlgSaveFileOptions_IncludePartNumbers", "Include Part Numbers"), this);
        m_includePartNumbers->setObjectName("IncludePartNumbersCheckBox");
        // Puts the box to the right of its text.
        m_includePartNumbers->setLayoutDirection(Qt::RightToLeft);
        row->addWidget(m_includePartNumbers);
    }
}

}  // namespace Ku

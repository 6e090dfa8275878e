/*
 * Shows which drawings are related to a design that is about to be copied, and closes with cancel,
 * skip or include as its result. The constructor decides from the summary whether including is
 * possible at all, and the texts and the set of buttons follow from that. While the list is built,
 * the text and tooltip of its rows are kept, so that fetchDialogDetails can report them later.
 * Skipping also sends an analytics report.
 */
#include "UI/Commands/Documents/Copy/QTDrawingListDialog.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Log.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Dialogs/QtDialogEvents.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Commands/Documents/Copy/CopyPrompts.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QPushButton>

namespace Ku {

using Commands::localizedQString;
using Ks::CloudBrowser::CopySummary;
using namespace DialogParts;

// m_canInclude reads m_tooMany, and members are initialized in the order of their declaration, so
// the class has to declare m_tooMany first. Exactly drawingLimit valid drawings can still be
// included.
QTDrawingListDialog::QTDrawingListDialog(const CopySummary& summary, bool isHistoricCopy,
                                         const Ks::IString& designName)
    : m_summary(summary),
      m_isHistoricCopy(isHistoricCopy),
      m_tooMany(summary.validDrawingUrns.size() > CopySummary::drawingLimit),
      m_canInclude(!m_tooMany && !summary.validDrawingUrns.empty()) {
    QVBoxLayout* const column =
        addHeader(this, localizedQString("RelatedDrawings_title", "Related Drawings"), 470, "closeButton");
    addText(column, localizedQString("RelatedDrawings_body", "The following drawings are related to %1% :",
                                     Ks::Strings::sanitizeName(designName)));
    _addDrawingList(column);
    const std::size_t total = summary.drawings.size(), copyable = summary.validDrawingUrns.size();
    appLog(Ks::LogType::information, "[CWDr] Available Source Drawings Count: " + std::to_string(total) +
                                         " Copyable Source Drawings Count: " + std::to_string(copyable));
    // Shown just when something can't be copied. With 3 valid drawings out of 5 it says 3 of 5;
    // above the limit it says 0, because including isn't offered then. The text is kept for
    // fetchDialogDetails and isn't set otherwise.
    if (m_tooMany || copyable != total) {
        m_relatedDrawingsText =
            localizedQString("RelatedDrawings_body2", "<b>%1% of %2%</b> related drawings can be copied",
                             m_tooMany ? 0 : copyable, total);
        addText(column, m_relatedDrawingsText);
    }
    if (m_tooMany)
        addText(column, Commands::drawingLimitText());
    _addButtonLayout(column);
    setupUI();
}

void QTDrawingListDialog::_addDrawingList(QVBoxLayout* column) {
    constexpr int longest = 50;
    auto* const list = new QListWidget;
    list->setSelectionMode(QAbstractItemView::NoSelection);
    list->setFixedHeight(140);
    for (const Ks::Store::Reference& reference : m_summary.drawings) {
        const Ks::HString& version = reference.fromVersionId;
        const auto file = Ks::CloudBrowser::Browser::get()->getFileById(version);
        // If the browser doesn't find the file, the label is just the version, such as " v3".
        const QString label = QString::fromStdString((file ? file->name() : "") + " v" +
                                                     std::to_string(Ks::Store::numberOfVersion(version)));
        const Ks::IString whole = label.toHtmlEscaped().toStdWString();
        const bool isCut = label.size() > longest;
        // Cut before escaping, so that an entity such as &amp; can't be split. A label of 60
        // characters shows its first 50 and three dots, and the tooltip then has all of it.
        QString text = label.left(longest).toHtmlEscaped() + (isCut ? "..." : "");
        QString tooltip = isCut ? "<qt>" + label.toHtmlEscaped() : QString();
        const bool isValid = std::ranges::count(m_summary.validDrawingUrns, version) > 0;
        // Inaccessible is tested first. A drawing that is neither inaccessible nor valid counts as
        // out-of-date. Both tooltips replace the one with the uncut label and therefore contain
        // the whole name.
        if (std::ranges::count(m_summary.inaccessibleDrawingUrns, version)) {
            text += localizedQString("IncludeDrawingsListItems_FolderPermission",
                                     "<b> (Insufficient folder access)</b>");
            tooltip =
                localizedQString("IncludeDrawingsListItems_IconTooltip_Inaccessible",
                                 "%1% is not accessible.<br>Contact the administrator of the project or "
                                 "<br>folder to request access.",
                                 whole);
        } else if (!isValid) {
            text += localizedQString("IncludeDrawingsListItems_OutOfDate", "<b> (Out-of-date)</b>");
            tooltip = localizedQString(
                "IncludeDrawingsListItems_IconTooltip_OutofDate",
                "%1% is out-of-date.<br>Open the drawing and update in order to copy it.", whole);
        }
        // The item has no text of its own, since a list item can't show rich text; the label set
        // below is drawn in its place.
        auto* const item =
            new QListWidgetItem(Theme::get()->picture(isValid ? "good" : "warning", 16), {}, list);
        item->setToolTip(tooltip);
        auto* const shown = new QLabel(text);
        shown->setTextFormat(Qt::RichText);
        list->setItemWidget(item, shown);
        m_rows.emplace_back(text, tooltip);
    }
    column->addWidget(list);
}

// The last argument of addButton is true for just one of Skip and Include: for Include when it is
// offered, otherwise for Skip. The check box for not showing the dialog again appears only above
// the limit.
void QTDrawingListDialog::_addButtonLayout(QVBoxLayout* column) {
    QHBoxLayout* const row = addButtonRow(column);
    if (m_tooMany) {
        auto* const box = new QCheckBox(localizedQString("DoNotShowCheckbox", "Don't show this again."));
        box->setObjectName("messageLabel");
        connect(box, &QCheckBox::toggled, this, [this](bool checked) { m_doNotShowAgain = checked; });
        row->insertWidget(0, box);
    }
    connect(addButton(row, "cancelButton", localizedQString("RelatedDrawings_button_Cancel", "Cancel")),
            &QPushButton::clicked, this, [this] { done(cancel); });
    connect(addButton(row, "skipDrawingsButton",
                      localizedQString("RelatedDrawings_button_Skip", "Skip Drawings"), !m_canInclude),
            &QPushButton::clicked, this, [this] {
                done(skip);
                reportSkipped();
            });
    if (m_canInclude)
        connect(addButton(row, "includeDrawingsButton",
                          localizedQString("RelatedDrawings_button_Include", "Include Drawings"), true),
                &QPushButton::clicked, this, [this] { done(include); });
}

void QTDrawingListDialog::reportSkipped() const {
    Ks::Analytics::Report report(m_isHistoricCopy ? L"HistoricCopyWithDrawings" : L"CopyWithDrawings");
    report.setOption(0, L"SkippedDrawings", L"CWD_Workflows");
    report.addAttribute(L"Total", std::to_wstring(m_summary.drawings.size()));
    report.addAttribute(L"OOD", std::to_wstring(m_summary.outOfDateDrawingUrns.size()));
    report.addAttribute(L"Inaccessible", std::to_wstring(m_summary.inaccessibleDrawingUrns.size()));
    Ks::Analytics::trackEvent(report);
}

void QTDrawingListDialog::autoButtonClick(const QString& objectName) const {
    replayClick(this, objectName);
}

void QTDrawingListDialog::fetchDialogDetails() const {
    const Ks::JSONNode details("{}");
    details["ListCount"] = std::to_string(m_rows.size());
    details["RelatedDrawingsText"] = m_relatedDrawingsText.toStdString();
    auto rows = m_rows;
    // Sorts a copy, because the method is const and m_rows keeps the order of the list. The event
    // then doesn't depend on the order of drawings in the summary.
    std::sort(rows.begin(), rows.end());
    for (const auto& [text, tooltip] : rows) {
        const Ks::JSONNode row("{}");
        row["DrawingName"] = text.toStdString();
        row["DrawingTooltipText"] = tooltip.toStdString();
        // The row is added as a JSON text, not as a nested object.
        details["items"].push_back(row.stringify());
    }
    QtDialogEvent event("RelatedDrawingDialog", details);
    QtDialogEventSource::get()->fireDialogEvent(event);
}

}  // namespace Ku

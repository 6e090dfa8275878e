/*
 * Builds a dialog that lists assemblies and lets the user update them anyway or leave it. The
 * constructor stacks the header, the introduction, the scrollable list from listOf and a row of
 * three buttons. "Update anyway" accepts and "Got it" rejects, while "Learn more" only opens the
 * help, which the caller can find out afterwards through learnMoreClicked.
 */
#include "UI/Commands/Projects/Questions/QTManyformRecomputeConfirmation.h"

#include "Platform/Base/OS.h"
#include "Platform/Base/Utility.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QScrollArea>

namespace Ku {

using Commands::localizedQString;

// Makes one label for each name, sorted and without duplicates because the names come from a set.
// The returned widget has no parent yet; it gets one, and with it an owner, when the caller adds
// it to the layout of the dialog.
static QWidget* listOf(const std::set<std::wstring>& names) {
    auto* const content = new QWidget;
    content->setObjectName("assemblynamesWidget");
    auto* const rows = new QVBoxLayout(content);
    for (const std::wstring& name : names) {
        auto* const label = new QLabel(Ks::toQString(name));
        label->setObjectName("assembly_name");
        // Keeps a name that contains characters such as "<" from being read as markup.
        label->setTextFormat(Qt::PlainText);
        rows->addWidget(label);
    }
    auto* const area = new QScrollArea;
    area->setObjectName("assemblycontent_area");
    area->setFrameShape(QFrame::NoFrame);
    area->setWidgetResizable(true);
    // Needs the finished rows, since it measures them. A list of 90 pixels is shown in full, a
    // shorter one than 30 still gets 30, and one of 400 gets 150 and scrolls.
    area->setFixedHeight(std::clamp(content->sizeHint().height(), 30, 150));
    area->setWidget(content);
    return area;
}

QTManyformRecomputeConfirmation::QTManyformRecomputeConfirmation(
    const std::set<std::wstring>& assemblyNames) {
    using namespace DialogParts;
    QVBoxLayout* const column = addHeader(
        this, localizedQString("UpdateAnywayTitle", "Update file in original software"), 500, "close_btn");
    addText(column, localizedQString("UpdateAnywayIntro",
                                     "To avoid inaccurate data, open and update the files in the original "
                                     "software. Update anyway may result in updating with errors."));
    column->addWidget(listOf(assemblyNames));
    QHBoxLayout* const buttons = addButtonRow(column);
    connect(addButton(buttons, "learnmore_btn", localizedQString("UpdateAnywayLearnMoreBtn", "Learn more")),
            &QPushButton::clicked, this, [this] {
                // Stays set however the dialog is closed later, as this button doesn't close it.
                learnMoreClicked_ = true;
                Ks::OS::platformShellOpen(
                    Ks::Utility::getLocalizedHelpQueryWebSite(L"HELP-RECOMPUTE-REFERENCES"));
            });
    connect(
        addButton(buttons, "updateanyway_btn", localizedQString("UpdateAnywayContinueBtn", "Update anyway")),
        &QPushButton::clicked, this, &QDialog::accept);
    connect(addButton(buttons, "gotit_btn", localizedQString("UpdateAnywayGotItBtn", "Got it"), true),
            &QPushButton::clicked, this, &QDialog::reject);
    setupUI();
}

}  // namespace Ku

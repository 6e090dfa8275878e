/*
 * Explains the kinds of design side by side, each with a picture, a title and a short text, above
 * a link to the help and an OK button. The contents come from a constant table that makeBody turns
 * into a grid. The constructor builds everything, and nothing the user does here is stored.
 */
#include "UI/Commands/Documents/New/QTPartAssemblyGuideDlg.h"

#include "Platform/Base/OS.h"
#include "Platform/Base/Utility.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Support/LinkLabel.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtWidgets/QGridLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

namespace Ku {

using Commands::localizedQString;
using Commands::Resources;

namespace {

struct Explanation {
    // A function, so that the table can be constant and the picture is fetched only when the
    // dialog is built.
    Ks::ImageSetResource* (*picture)();
    // Finds the translated title, and with "Guide" added the translated text: "PartDesign" and
    // "PartDesignGuide".
    const char* key;
    const char* title;
    const char* text;
};

constexpr Explanation explanations[] = {
    {&Resources::PartDesign, "PartDesign", "Part",
     "One piece, such as a bracket. It has its own versions, and any number of assemblies can use it."},
    {&Resources::AssemblyDesign, "AssemblyDesign", "Assembly",
     "Parts put together, such as a lamp. It links to their designs, and you update it when they change."},
    {&Resources::HybridDesign, "HybridDesign", "Part and Assembly",
     "Both in one design. Good for a first idea, when you don't know yet what the parts will be."},
};

QLayout* makeBody(const QWidget* dialog) {
    auto* const grid = new QGridLayout;
    grid->setContentsMargins(0, 20, 0, 20);
    grid->setHorizontalSpacing(32);
    grid->setVerticalSpacing(8);
    for (int column = 0; const Explanation& kind : explanations) {
        // The labels are made without a parent. They get the dialog as their parent when the
        // constructor adds the grid to its layout.
        auto* const picture = new QLabel;
        // The size is in logical pixels. With a ratio of 2 the icon is asked for 224 by 224 real
        // pixels, which keeps it sharp.
        picture->setPixmap(Icons::of(kind.picture()).pixmap(QSize(112, 112), dialog->devicePixelRatioF()));
        auto* const title = new QLabel(localizedQString(kind.key, kind.title));
        title->setProperty("look", "title");
        auto* const text = new QLabel(localizedQString(kind.key + Ks::HString("Guide"), kind.text));
        text->setWordWrap(true);
        text->setFixedWidth(228);
        for (int row = 0; QLabel* const label : {picture, title, text}) {
            label->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
            grid->addWidget(label, row++, column);
        }
        grid->setColumnStretch(column++, 1);
    }
    return grid;
}

}  // namespace

QTPartAssemblyGuideDlg::QTPartAssemblyGuideDlg(QWidget* parent) : QTFrameWindow(parent) {
    setObjectName("QTDocExperinceSelctor");
    // Leaves 800 - 48 = 752 for the contents. Three texts of 228 and two gaps of 32 take 748, so
    // wider texts or gaps need a wider dialog.
    constexpr int width = 800, margins = 48;
    QVBoxLayout* const column = DialogParts::addHeader(
        this, localizedQString("AssemblyExpOnboardTitle", "New intent-driven design types"), width - margins,
        "CloseButton");
    column->addLayout(makeBody(this));

    QHBoxLayout* const footer = DialogParts::addButtonRow(column);
    if (const auto help = Ks::Utility::getLocalizedHelpWebSite(L"assembly-workflow"); !help.empty()) {
        auto* const link = new LinkLabel(localizedQString("DocumentTypeSelectorLearnMoreLink",
                                                          "<a href=\"%1%\">Learn More</a>",
                                                          Ks::Strings::sanitizeName(help)));
        // Captures a copy of the address, because the variable is gone when the user clicks the
        // link.
        connect(link, &QLabel::linkActivated, this, [help] { Ks::OS::platformShellOpen(help); });
        // Position 0 puts the link in front of everything else in the row.
        footer->insertWidget(0, link);
    }
    QPushButton* const ok = DialogParts::addButton(footer, "OkButton", "OK", true);
    connect(ok, &QPushButton::clicked, this, &QDialog::accept);
    ok->setFocus();
    setupUI();
}

}  // namespace Ku

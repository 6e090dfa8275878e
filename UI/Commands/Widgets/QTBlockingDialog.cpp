#include "UI/Commands/Widgets/QTBlockingDialog.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/OS.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

using Commands::localizedQString;
using Commands::localizedString;

namespace {

struct WayOut {
    const char* objectName;
    const char* key;
    const char* text;
};

/// The button for each variant. The first variant has none.
constexpr WayOut waysOut[] = {
    {},
    {"detailsBtn", "Details_Button", "Details"},
    {"requestBtn", "Request_access_Button", "Request Access"},
    {"detailsBtn", "Details_Button", "Details"},
    {"joinProjBtn", "Join_project_Button", "Join Project"},
    {"openDesignBtn", "Open_Design_Button", "Open Design"},
};

void report(const wchar_t* name, const wchar_t* action) {
    AnalyticsMgr::get()->track(Ks::Analytics::Report(name, {}, L"CrossProjectXRef", action));
}

QPushButton* addButton(QHBoxLayout* row, const char* objectName, const Ks::IString& text) {
    auto* button = new QPushButton(Ks::toQString(text));
    button->setObjectName(objectName);
    button->setAutoDefault(false);
    row->addWidget(button);
    return button;
}

}  // namespace

QTBlockingDialog::QTBlockingDialog(QWidget* parent, const Ks::IString& title, const Ks::IString& message,
                                   int variant)
    : QTFrameWindow(parent), variant_(variant) {
    setObjectName("QTBlockingDialog");
    setWindowTitle(Ks::toQString(title));
    setFixedWidth(540);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(24, 20, 24, 20);
    column->setSpacing(12);

    auto* heading = new QHBoxLayout;
    auto* titleLabel = new QLabel(windowTitle());
    titleLabel->setTextFormat(Qt::PlainText);
    titleLabel->setProperty("look", "title");
    heading->addWidget(titleLabel, 1);
    QPushButton* cross = addButton(heading, "closeBtn", {});
    cross->setFlat(true);
    cross->setIcon(Icons::of(Commands::Resources::SaveAsClose()));
    cross->setAccessibleName(localizedQString("Update_Close_Button", "Close"));
    connect(cross, &QPushButton::clicked, this, &QDialog::reject);
    column->addLayout(heading);

    auto* content = new QLabel(Ks::toQString(message));
    content->setObjectName("content_label");
    content->setTextFormat(Qt::RichText);
    content->setWordWrap(true);
    content->setTextInteractionFlags(Qt::TextBrowserInteraction);
    connect(content, &QLabel::linkActivated, this,
            [](const QString& address) { Ks::OS::platformShellOpen(address.toStdWString()); });
    column->addWidget(content);

    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(8);
    buttons->addStretch();
    QPushButton* main = addButton(buttons, "cancelBtn",
                                  variant == ok ? localizedString("Update_OK_Button", "OK")
                                                : localizedString("Update_Close_Button", "Close"));
    connect(main, &QPushButton::clicked, this, &QDialog::reject);
    if (variant > ok && variant < int(std::size(waysOut))) {
        const WayOut& way = waysOut[variant];
        main = addButton(buttons, way.objectName, localizedString(way.key, way.text));
        connect(main, &QPushButton::clicked, this, &QDialog::accept);
    }
    main->setDefault(true);
    main->setFocus();
    column->addSpacing(4);
    column->addLayout(buttons);
    setupUI();
    report(L"CPXBlockingOpen", L"DialogPopup");
}

int QTBlockingDialog::ask() {
    if (Ks::VASUtil::isVASContext())
        return variant_ == openDesign;
    const int answer = doModal();
    if (answer == Accepted && (variant_ == details || variant_ == referenceDetails))
        report(L"CPXRequestAccessDetails", L"RequestAccessDetailsClicked");
    return answer == Accepted;
}

}  // namespace Ku

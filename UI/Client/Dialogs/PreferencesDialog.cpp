#include "UI/Client/Dialogs/PreferencesDialog.h"

#include "UI/Client/Dialogs/DialogTitle.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Support/UIApplication.h"

#include <QtWidgets/QFormLayout>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QScrollArea>
#include <QtWidgets/QSpinBox>
#include <QtWidgets/QStackedWidget>

namespace Ku {

namespace {

struct PageInfo {
    Preference::Page page;
    const char* id;
    const char* title;
};
constexpr PageInfo pages[] = {{Preference::general, "GeneralOptionGroup", "General"},
                              {Preference::navigation, "NavigationOptionGroup", "Navigation"},
                              {Preference::graphics, "GraphicsOptionGroup", "Graphics"},
                              {Preference::saving, "AutoSaveOptionsGroup", "Saving"},
                              {Preference::network, "NetworkOptionGroup", "Network"},
                              {Preference::privacy, "ProductUsageDataGroup", "Privacy"}};

std::vector<const Preference*>& preferences() {
    static auto* list = new std::vector<const Preference*>;
    return *list;
}

QString translated(const Ks::HString& key, const char* english) {
    return clientText("Preferences_" + key, english);
}

}  // namespace

// ---- rows

Preference::Preference(Page page, const char* name, const char* label, std::function<Editor()> makeEditor,
                       const char* note)
    : page(page), name(name), label(label), makeEditor(std::move(makeEditor)), note(note) {
    preferences().push_back(this);
}

Preference::~Preference() {
    std::erase(preferences(), this);
}

const std::vector<const Preference*>& Preference::all() {
    return preferences();
}

Preference::Editor Preference::checkBox(bool value, std::function<void(bool)> store) {
    auto* const box = new QCheckBox;
    box->setChecked(value);
    return {box, [=] {
                if (box->isChecked() != value)
                    store(box->isChecked());
            }};
}

Preference::Editor Preference::choice(const std::vector<const char*>& texts, int current,
                                      std::function<void(int)> store) {
    auto* const box = new QComboBox;
    for (const char* text : texts)
        box->addItem(translated(text, text));
    box->setCurrentIndex(current);
    return {box, [=] {
                if (box->currentIndex() != current)
                    store(box->currentIndex());
            }};
}

Preference::Editor Preference::number(Ks::Option<int>& option, int minimum, int maximum, const char* unit) {
    auto* const box = new QSpinBox;
    box->setRange(minimum, maximum);
    box->setSuffix(' ' + translated(unit, unit));
    box->setValue(option());
    return {box, [box, &option, shown = box->value()] {
                if (box->value() != shown)
                    option(box->value());
            }};
}

Preference::Editor Preference::text(const Ks::IString& value, std::function<void(const Ks::IString&)> store) {
    auto* const edit = new QLineEdit(Ks::toQString(value));
    return {edit, [=] {
                if (const Ks::IString typed = edit->text().toStdWString(); typed != value)
                    store(typed);
            }};
}

// ---- the dialog

PreferencesDialog::PreferencesDialog(std::string_view pageId) : QTFrameWindow(QApplication::activeWindow()) {
    setObjectName("PreferencesDialog");
    setWindowTitle(clientText("Preferences", "Preferences"));
    auto* const list = new QListWidget;
    list->setObjectName("pages");
    list->setAccessibleName(translated("Groups", "Groups"));
    list->setFixedWidth(148);
    list->setStyleSheet("QListWidget::item { padding-left: 8px; border: 0; }");
    auto* const stack = new QStackedWidget;
    connect(list, &QListWidget::currentRowChanged, stack, &QStackedWidget::setCurrentIndex);
    for (const PageInfo& info : pages) {
        stack->addWidget(makePage(info.page));
        list->addItem(translated(info.id, info.title));
        list->item(list->count() - 1)->setSizeHint({0, 28});
        if (list->count() == 1 || pageId == info.id)
            list->setCurrentRow(list->count() - 1);
    }

    auto* const middle = new QHBoxLayout;
    middle->setSpacing(20);
    middle->addWidget(list);
    middle->addWidget(stack, 1);
    auto* const column = new QVBoxLayout(this);
    column->setContentsMargins(24, 20, 24, 20);
    column->setSpacing(16);
    column->addLayout(makeDialogTitle(this));
    column->addLayout(middle, 1);
    column->addLayout(makeButtons());
    setMinimumSize(640, 360);
    resize(720, 540);
}

QWidget* PreferencesDialog::makePage(Preference::Page page) {
    auto* const inside = new QWidget;
    auto* const form = new QFormLayout(inside);
    form->setContentsMargins(0, 0, 4, 0);
    form->setHorizontalSpacing(16);
    form->setVerticalSpacing(8);
    std::vector<std::pair<const Preference*, QWidget*>> rows;
    for (const Preference* preference : Preference::all()) {
        if (preference->page != page)
            continue;
        auto [widget, apply] = preference->makeEditor();
        applies_.push_back(std::move(apply));
        rows.emplace_back(preference, widget);
    }
    // Check boxes are below the other fields, whatever the order of the features.
    std::ranges::stable_partition(rows,
                                  [](const auto& row) { return !qobject_cast<QCheckBox*>(row.second); });
    for (const auto& [preference, widget] : rows) {
        if (!widget->findChild<QWidget*>(preference->name))
            widget->setObjectName(preference->name);
        const QString label = translated(preference->name, preference->label);
        auto* const box = qobject_cast<QCheckBox*>(widget);
        if (box) {
            box->setText(label);
            form->addRow(box);
        } else {
            form->addRow(label, widget);
        }
        if (!preference->note)
            continue;
        auto* const note = new QLabel(translated(Ks::HString(preference->name) + "Note", preference->note));
        note->setProperty("look", "caption");
        note->setWordWrap(true);
        note->setIndent(box ? 25 : 0);
        box ? form->addRow(note) : form->addRow(QString(), note);
    }
    auto* const scroll = new QScrollArea;
    scroll->setFrameShape(QFrame::NoFrame);
    scroll->setFocusPolicy(Qt::NoFocus);
    scroll->setWidgetResizable(true);
    scroll->setWidget(inside);
    inside->setAutoFillBackground(false);
    scroll->viewport()->setAutoFillBackground(false);
    return scroll;
}

QLayout* PreferencesDialog::makeButtons() {
    auto* const cancel = new QPushButton(clientText("Cancel", "Cancel"));
    cancel->setObjectName("cancel");
    cancel->setAutoDefault(false);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    auto* const ok = new QPushButton(clientText("OK", "OK"));
    ok->setObjectName("okButton");
    ok->setDefault(true);
    connect(ok, &QPushButton::clicked, this, [this] {
        for (const auto& apply : applies_)
            apply();
        accept();
    });
    auto* const row = new QHBoxLayout;
    row->setSpacing(8);
    row->addStretch(1);
    row->addWidget(cancel);
    row->addWidget(ok);
    return row;
}

void UIApplication::showPreferences(std::string_view pageId) {
    if (PreferencesDialog(pageId).doModal() != QDialog::Accepted)
        return;
    if (const Ks::Status status = Ks::OptionMgr::get()->save(); status.isError())
        MessageBox::warning(clientString("PreferencesNotSaved",
                                         "Your preferences apply now, but they can't be saved, and the next "
                                         "start may not know them.") +
                            L"<br><br>" + Ks::Strings::sanitizeName(status.toString()));
}

}  // namespace Ku

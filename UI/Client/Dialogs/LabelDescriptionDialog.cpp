/*
 * Asks for the description of a version before a save and, on request, for a milestone with its
 * name and designs. Each of the two static functions creates the dialog, runs it modally and
 * changes the caller's variables only if it wasn't rejected. The constructor builds the part that
 * both share, and `addMilestone` inserts its widgets above the buttons, so it depends on the order
 * of that layout. The title, the note about other saved components and the list of designs all
 * start from the documents that can be saved.
 */
#include "UI/Client/Dialogs/LabelDescriptionDialog.h"

#include "Platform/Base/VersionTexts.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Documents/DistinctNames.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "UI/Client/Dialogs/DialogTitle.h"
#include "UI/Client/Support/ClientText.h"

#include <QtGui/QKeyEvent>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QPlainTextEdit>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

namespace {

QString worded(const Ks::HString& key, const char* english, const char* rebranded) {
    return Ks::toQString(Ks::worded("KuClient", key, english, rebranded));
}

/// A text field in which Enter saves, as in other dialogs, and Shift+Enter starts a new line.
class Description : public QPlainTextEdit {
public:
    using QPlainTextEdit::QPlainTextEdit;

protected:
    void keyPressEvent(QKeyEvent* event) override {
        const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
        // An ignored key goes on to the dialog, where Enter presses the default button, which is
        // "Save". Only Shift is tested, so Ctrl+Enter saves too.
        if (isEnter && !event->modifiers().testFlag(Qt::ShiftModifier))
            event->ignore();
        else
            QPlainTextEdit::keyPressEvent(event);
    }
};

/// Whether only components get new versions, since the design itself is unchanged and can't be saved.
bool savesOnlyComponents(Ks::Document* document, bool asLatest) {
    const auto saved = Ks::Utility::getSavableDocuments(document, asLatest);
    // For an assembly A with a component B, the list {B} gives true, and {A, B} gives false. An
    // empty list gives false too, since then no component is saved either.
    return !saved.empty() && std::ranges::count(saved, document) == 0;
}

Ks::IString saveTitle(Ks::Document* document, bool asLatest) {
    // The case of components comes first, so it decides the title even with `asLatest`.
    const QString title = savesOnlyComponents(document, asLatest)
                              ? clientText("SaveComponentsTitle", "Save components of \"%1\"")
                          : asLatest ? worded("SaveAsLatestTitle", "Save \"%1\" as the latest version",
                                              "Save \"%1\" as the latest change")
                                     : clientText("SaveVersionTitle", "Save \"%1\"");
    return title.arg(Ks::toQString(document->displayName())).toStdWString();
}

/// Names the components that the user has changed in other tabs, or removed after he had changed them, since
/// he may not expect that a save of the assembly stores these changes too. Empty if there are none. If only
/// components are saved, names all of them.
QString alsoSaved(Ks::Document* document, bool asLatest) {
    const auto shown = Ks::Utility::getTopologicallySortedChildren(document, false);
    // A component needs no mention if it is still among the children of the document, wasn't
    // changed elsewhere, and was either opened for reference or has its changes placed in this
    // document. A removed component fails the first test, so it is named.
    const auto isExpected = [&](const Ks::Document& component) {
        return std::ranges::count(shown, &component) > 0 &&
               !Ks::StepOrder::isChangedElsewhere(component, *document) &&
               (component.openedForReference() || Ks::StepOrder::placeOfChanges(component) == document);
    };
    const bool onlyComponents = savesOnlyComponents(document, asLatest);
    std::vector<const Ks::Document*> changed;
    for (const Ks::Document* const each : Ks::Utility::getSavableDocuments(document, asLatest)) {
        // The document itself is already in the title, and a component that isn't dirty has no
        // changes to tell the user about.
        if (each != document && each->isDirty() && (onlyComponents || !isExpected(*each)))
            changed.push_back(each);
    }
    if (changed.empty())
        return {};
    QStringList names;
    for (const Ks::IString& name : Ks::distinctNames(changed))
        names << Ks::toQString(name);
    return (onlyComponents ? clientText("ComponentsSaved", "This saves your changes in: %1")
                           : clientText("AlsoSaved", "This also saves your changes in: %1"))
        .arg(names.join(", "));
}

}  // namespace

LabelDescriptionDialog::LabelDescriptionDialog(const Ks::IString& title, const Ks::IString& description,
                                               const Ks::IString& placeholder, const Ks::IString& message) {
    setObjectName("LabelDescriptionDialog");
    // Must come before `makeDialogTitle`, which copies the window title into its label.
    setWindowTitle(Ks::toQString(title));
    setMinimumWidth(440);
    // `addMilestone` casts the layout back to this type, so the two must change together.
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(24, 20, 24, 20);
    column->setSpacing(8);

    column->addLayout(makeDialogTitle(this));
    if (!message.empty()) {
        auto* explanation = new QLabel(Ks::toQString(message));
        explanation->setWordWrap(true);
        column->addWidget(explanation);
    }
    description_ = new Description(Ks::toQString(description));
    description_->setObjectName("description");
    description_->setPlaceholderText(Ks::toQString(placeholder));
    // Otherwise Tab would be typed into the text and couldn't move on to the buttons.
    description_->setTabChangesFocus(true);
    description_->setFixedHeight(72);
    auto* question =
        new QLabel(worded("VersionDescription", "What is new in this version?", "What has changed?"));
    question->setBuddy(description_);
    column->addWidget(question);
    column->addWidget(description_);

    auto* cancel = new QPushButton(clientText("Cancel", "Cancel"));
    cancel->setObjectName("cancel");
    // Without this, Enter would cancel while this button has the focus. Now it goes on to the
    // default button.
    cancel->setAutoDefault(false);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    auto* save = new QPushButton(clientText("Save", "Save"));
    save->setObjectName("save");
    save->setDefault(true);
    connect(save, &QPushButton::clicked, this, &QDialog::accept);
    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(8);
    buttons->addStretch(1);
    buttons->addWidget(cancel);
    buttons->addWidget(save);
    // This space and the row of buttons must stay the last two items, since `addMilestone` counts
    // back from the end.
    column->addSpacing(8);
    column->addLayout(buttons);
}

void LabelDescriptionDialog::addMilestone(Ks::Document* document, bool asLatest) {
    auto* column = static_cast<QVBoxLayout*>(layout());
    // The place just before the space above the buttons. Without a message there are five items:
    // title, question, field, space and buttons. So the first new widget gets index 3, directly
    // below the field, and each `row++` puts the next one under it.
    int row = column->count() - 2;
    if (const QString text = alsoSaved(document, asLatest); !text.isEmpty()) {
        auto* const note = new QLabel(text);
        note->setObjectName("alsoSaved");
        // The names of designs are shown as typed, even if they look like markup.
        note->setTextFormat(Qt::PlainText);
        note->setWordWrap(true);
        column->insertWidget(row++, note);
    }
    milestone_ = new QCheckBox(worded("MarkAsMilestone", "Mark it as a milestone", "Create a version"));
    milestone_->setObjectName("milestone");
    column->insertWidget(row++, milestone_);
    // Where milestones aren't enabled, the user can't tick the hidden box. The name and the list
    // appear only when it is ticked, so they stay hidden as well.
    milestone_->setVisible(Ks::CloudBrowser::MilestoneCloudUtil::enabled());

    milestoneName_ = new QLineEdit(worded("MilestoneName", "Milestone of %1", "Version of %1")
                                       .arg(QLocale().toString(QDate::currentDate(), QLocale::ShortFormat)));
    milestoneName_->setObjectName("milestoneName");
    milestoneName_->setAccessibleName(
        worded("MilestoneNameField", "Name of the milestone", "Name of the version"));
    milestoneName_->setMaxLength(255);
    column->insertWidget(row++, milestoneName_);
    // The list is created within this initializer, so `documents_` is null until here.
    QWidget* const details[] = {milestoneName_, documents_ = new QListWidget};

    documents_->setObjectName("milestoneDocuments");
    documents_->setAccessibleName(worded("MilestoneDocuments", "Designs that the milestone belongs to",
                                         "Designs that get the version"));
    std::vector<const Ks::Document*> offered;
    for (const Ks::Document* other : Ks::Utility::getSavableDocuments(document, asLatest)) {
        if (Ks::takesMilestone(*other))
            offered.push_back(other);
    }
    // A configured design can't become a milestone, but the components that are saved with it can. Others are
    // saved without their assembly, if that is locked or others have changed it.
    const bool onlyComponents = std::ranges::find(offered, document) == offered.end();
    const auto names = Ks::distinctNames(offered);
    for (std::size_t i = 0; i < offered.size(); ++i) {
        auto* entry = new QListWidgetItem(Ks::toQString(names[i]), documents_);
        // The names are only for display. The result is keyed by this ID, so it has to travel with
        // the entry.
        entry->setData(Qt::UserRole, Ks::toQString(offered[i]->lineageId()));
        // If A is saved together with B and C, only A is ticked at first, and the user may add the
        // others. If A itself isn't offered, B and C are both ticked.
        entry->setCheckState(offered[i] == document || onlyComponents ? Qt::Checked : Qt::Unchecked);
    }
    documents_->setFixedHeight(96);
    column->insertWidget(row, documents_);
    // The box isn't hidden but disabled, so that its tooltip can tell why no milestone is
    // possible.
    if (documents_->count() == 0) {
        milestone_->setEnabled(false);
        milestone_->setToolTip(Ks::toQString(
            Ks::whyNoMilestone(Ks::CloudFileUtility::ConfiguredDesignSubType, Ks::DesignState())));
    }

    // If the design itself is the only entry, it is already ticked and the list would offer no
    // choice. A single component is still shown, since the milestone then belongs to something
    // other than the design in the title.
    const bool hasChoice = documents_->count() > 1 || onlyComponents;
    for (QWidget* detail : details)
        detail->hide();
    // `hasChoice` is captured by value, since this function has returned long before the user
    // ticks the box.
    connect(milestone_, &QCheckBox::toggled, this, [=, this](bool checked) {
        milestoneName_->setVisible(checked);
        documents_->setVisible(checked && hasChoice);
        // The dialog grows for the details and shrinks again without them.
        adjustSize();
        if (checked) {
            // With the whole text selected, typing replaces the suggested name at once.
            milestoneName_->selectAll();
            milestoneName_->setFocus();
        }
    });
}

Ks::IString LabelDescriptionDialog::description() const {
    return Ks::Strings::trimmed(description_->toPlainText().toStdWString());
}

QWidget* LabelDescriptionDialog::getQWidget() {
    return description_;
}

bool LabelDescriptionDialog::getDescriptionForLabel(Ks::IString& description,
                                                    const Ks::IString& defaultDescription,
                                                    const Ks::IString& message) {
    LabelDescriptionDialog dialog(clientText("SaveTitle", "Save").toStdWString(), description,
                                  defaultDescription, message);
    if (dialog.doModal() == Rejected)
        return false;
    description = dialog.description();
    return true;
}

bool LabelDescriptionDialog::getDescriptionAndMilestoneForLabel(
    Ks::Document* document, Ks::IString& description, Ks::IString& milestoneName, bool& isMilestone,
    bool& isDefaultNameUsed, std::map<Ks::IString, bool>& milestoneDocuments,
    const Ks::IString& defaultDescription, const Ks::IString& message, bool asLatest) {
    LabelDescriptionDialog dialog(saveTitle(document, asLatest), description, defaultDescription, message);
    dialog.addMilestone(document, asLatest);
    // Kept before the dialog runs, to find out afterwards whether the user has changed the name.
    const QString defaultName = dialog.milestoneName_->text();
    if (dialog.doModal() == Rejected)
        return false;

    description = dialog.description();
    isMilestone = dialog.milestone_->isChecked();
    const QString name = dialog.milestoneName_->text().trimmed();
    // A cleared field counts as the default name, which is then returned below, so `milestoneName`
    // doesn't become empty. Typing "Final" gives false here.
    isDefaultNameUsed = name.isEmpty() || name == defaultName;
    milestoneName = (name.isEmpty() ? defaultName : name).toStdWString();
    // Each offered design gets an entry, with false if no milestone is wanted. This includes a
    // design whose list was never shown, since its entry is ticked. Other entries in the caller's
    // map stay.
    for (int i = 0; i < dialog.documents_->count(); ++i) {
        const auto* entry = dialog.documents_->item(i);
        milestoneDocuments[entry->data(Qt::UserRole).toString().toStdWString()] =
            isMilestone && entry->checkState() == Qt::Checked;
    }
    return true;
}

}  // namespace Ku

/*
 * Presents teams to a user in two ways: as a modal wizard with animated pages, and as a small
 * animated button with a tooltip. The wizard is queued as an urgent task and builds one page for
 * each entry of a constant table. Accepting it requests a new team hub, and a callback then
 * announces the hub and switches to it, or shows the error. The button's widget is hidden until it
 * is asked to appear, plays its picture, and only then shows the button's text and signals that it
 * is done.
 */
#include "UI/Commands/Cloud/Teams/TeamIntroduction.h"

#include "Platform/Base/Application.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Cloud/Teams/TeamPickerMgr.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Widgets/QTWizardDialog.h"
#include "UI/Commands/Widgets/WizardControls.h"

#include <QtCore/QTimer>
#include <QtGui/QMouseEvent>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QToolButton>

namespace Ku {

using Commands::localizedQString;
using Commands::Resources;

namespace {

// `picture` is a function and not a resource, so that the table can be a compile-time constant and
// a resource is fetched only when its page is built. Each key is paired with its default text.
struct Topic {
    Ks::ImageSetResource* (*picture)();
    const char *titleKey, *title, *messageKey, *message;
};

// The order here is the order of the pages, and the length of the table decides which page is the
// last. The page names that the analytics report follow from the position, so moving a topic
// changes what a reported name refers to.
constexpr Topic topics[] = {
    {Resources::TeamIntroductionPage1Gif, "THOIntroduction1PageTitle", "Why Veltra Team?",
     "THOIntroduction1PageMessage",
     "Veltra Team puts power in your collaboration. Centralise team –- permissions, files, versions, markups "
     "and comments all in one place. "},
    {Resources::TeamIntroductionPage2Gif, "THOIntroduction2PageTitle", "Role-Based Security",
     "THOIntroduction2PageMessage",
     "Control who can view and edit team data and safeguard data from download."},
    {Resources::TeamIntroductionPage3Gif, "THOIntroduction3PageTitle", "Manyform Anywhere",
     "THOIntroduction3PageMessage", "Reference almost any CAD file without translation."},
    {Resources::TeamIntroductionPage4Gif, "THOIntroduction4PageTitle", "Cross-Project References",
     "THOIntroduction4PageMessage", "Use and re-use designs between projects in Veltra Team."},
    {Resources::TeamIntroductionPage5Gif, "THOIntroduction5PageTitle", "Work as a Team",
     "THOIntroduction5PageMessage",
     "You only need one Veltra Team, so check with your organisation <br>before creating your team."},
};

class QTIntroductionPage : public QTWizardPage {
public:
    // `index` counts from 0 and must be less than the number of topics. With five topics, index 4
    // gives the name "IntroductionPage5", and 4 + 1 == 5 marks the page as the last.
    QTIntroductionPage(QTWizardDialog* wizard, std::size_t index)
        : QTWizardPage(wizard, QStringLiteral("IntroductionPage%1").arg(index + 1)),
          picture_(new AnimatedPicture(topics[index].picture(), 200)),
          isLastPage_(index + 1 == std::size(topics)) {
        const Topic& topic = topics[index];
        column_->addSpacing(16);
        column_->addWidget(picture_, 0, Qt::AlignHCenter);
        column_->addSpacing(16);
        for (QLabel* label :
             {addText("introductionPageTitle", localizedQString(topic.titleKey, topic.title)),
              addText("introductionPageMessage", localizedQString(topic.messageKey, topic.message))})
            label->setAlignment(Qt::AlignHCenter);
        column_->addStretch();
    }

private:
    void onPageActivated() override {
        // The picture is the receiver of the timer, so if the page is destroyed within the 250 ms,
        // the call is dropped.
        QTimer::singleShot(250, picture_, &AnimatedPicture::play);
        if (isLastPage_)
            wizard_->setButtonText(QTWizardDialog::Next,
                                   localizedQString("THOIntroductionSetupTeam", "Setup Veltra Team"), this);
    }
    // Next on the last page accepts the wizard, which requests the new team. Other buttons, and
    // Next on earlier pages, keep their usual effect.
    void onWizardButton(QTWizardDialog::WizardButtons button) override {
        isLastPage_&& button == QTWizardDialog::Next ? wizard_->acceptWizard()
                                                     : QTWizardPage::onWizardButton(button);
    }

    AnimatedPicture* const picture_;
    const bool isLastPage_;
};

// Receives the outcome of the ticket that `acceptWizard` opens. The answer is read as JSON in both
// cases: a failure is explained by `error_reason`, and a success brings the address of the new hub
// in `url`.
void enterNewTeam(const Ks::HString&, const Ks::HString& data, bool, bool, bool failed) {
    const Ks::JSONNode answer(data);
    if (failed) {
        MessageBox::error(Ks::Strings::sanitizeName(answer["error_reason"].asIString()));
        return;
    }
    Ks::CloudBrowser::BrowserNotificationEvent event;
    // Fired before the switch, so that listeners hear of the new hub before the command that
    // switches to it is started.
    Ks::CloudBrowser::BrowserEventSource::get()->fireHubCreateFinished(event);
    // With `false`, the command gets no `queryJobType` argument, so it isn't told to look for
    // project transfers.
    TeamPickerMgr::switchToTeamHub(answer["url"].asIString(), false);
}

class QTTeamIntroductionWizard : public QTWizardDialog {
public:
    explicit QTTeamIntroductionWizard(QWidget* parent)
        : QTWizardDialog(localizedQString("QTTeamIntroductionWizardTitle", "Welcome to Veltra Team"),
                         L"VeltraTeamIntroduction", L"VTIWizard", parent) {
        for (std::size_t index = 0; index < std::size(topics); ++index)
            addPage(new QTIntroductionPage(this, index));
        trackAnalytics(L"Team introduction wizard invoked");
    }

private:
    void acceptWizard() override {
        // The callback is a free function that holds nothing of the wizard, so the answer may come
        // after the wizard has been destroyed.
        Ks::CloudBrowser::Aggregator::get()->openTicket("create_teamhub", Ks::HString("{}"), enterNewTeam);
        trackAnalytics(L"Team Introduction wizard accepted");
        QTWizardDialog::acceptWizard();
    }
    // The page is read before the base class ends the dialog. Leaving on the third page reports
    // "IntroductionPage3", which tells how far the user got.
    void rejectWizard() override {
        trackAnalytics(L"Team Introduction wizard canceled on page: " +
                       currentPage()->objectName().toStdWString());
        QTWizardDialog::rejectWizard();
    }
};

}  // namespace

QString teamHubOnboardingMessage() {
    return localizedQString(
        "TeamHubOnboardingMessage",
        "A Veltra Team associates people, projects, and data. A project is a unique location "
        "where a team keeps all related information in one shared place.");
}

QTTHOToolTipContent::QTTHOToolTipContent(const QColor& background, int width)
    : QTCustomToolTipContent(background, width) {
    auto* heading = new QLabel(localizedQString("QTTHOToolTipContentTitle", "Upgrade To Team"));
    heading->setObjectName("title");
    heading->setProperty("look", "title");
    auto* message = new QLabel(teamHubOnboardingMessage());
    message->setObjectName("content");
    // With word wrap the label's height depends on its width. `contentHeight` relies on this when
    // it asks for the height for the current width.
    message->setWordWrap(true);
    // The labels are created without a parent. The layout belongs to this widget and gives them to
    // it, so they are deleted along with the tooltip's content.
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(20, 12, 20, 16);
    column->addWidget(heading);
    column->addWidget(message);
}

// Two things are hidden at first: the whole widget, which `showAnimated` shows, and the button
// within it, which appears when the animation has finished. Until then only the picture can be
// seen.
QTHubOnboardingWidget::QTHubOnboardingWidget(QWidget* parent)
    : QWidget(parent), picture_(new AnimatedPicture(Resources::TeamHubGif(), 28)), button_(new QToolButton) {
    setObjectName("hubOnboardingWidget");
    button_->setObjectName("HubWidgetDescription");
    button_->setText(localizedQString("THOBtnDescription", "Work in Team"));
    button_->hide();
    auto* const row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 12, 0);
    row->setSpacing(4);
    row->addWidget(picture_);
    row->addWidget(button_);
    hide();
    connect(button_, &QAbstractButton::clicked, this, [this] {
        // The tooltip is closed before the signal, so that it doesn't linger over whatever a
        // listener opens.
        hideToolTip();
        Q_EMIT click();
    });
    connect(picture_->animation(), &QAbstractAnimation::finished, this, [this] {
        button_->show();
        // The signal comes 250 ms after the button has appeared. As `this` is the receiver,
        // nothing is emitted if the widget is destroyed in the meantime.
        QTimer::singleShot(250, this, &QTHubOnboardingWidget::animationDone);
    });
}

// The tooltip is created without this widget as its parent, so it would otherwise outlive the
// widget on the screen.
QTHubOnboardingWidget::~QTHubOnboardingWidget() {
    hideToolTip();
}

void QTHubOnboardingWidget::showAnimated() {
    // `isHidden` tells whether the widget itself was hidden, not whether it can be seen. A second
    // call therefore doesn't restart the animation, even if the surrounding dialog isn't shown
    // yet.
    if (!isHidden())
        return;
    show();
    picture_->play();
}

bool QTHubOnboardingWidget::event(QEvent* event) {
    // `toolTip_` becomes null by itself when the tooltip is destroyed, so repeated events don't
    // create a second one while the first exists.
    if (event->type() == QEvent::ToolTip && !toolTip_) {
        toolTip_ = new QTCustomToolTip(new QTTHOToolTipContent(Theme::get()->color("raised"), 350));
        // The anchor is 3 pixels beyond the right edge, at half the height. For a widget of 100 by
        // 28 pixels it is the point (103, 14), converted to screen coordinates.
        toolTip_->showAt(mapToGlobal(QPoint(width() + 3, height() / 2)), QTCustomToolTip::left, 0.8F, 0);
    } else if (event->type() == QEvent::Leave) {
        hideToolTip();
    } else if (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonRelease) {
        // A click on the picture counts as a click on the button.
        const auto* const mouse = static_cast<QMouseEvent*>(event);
        // The press is only consumed, and the click happens on release, if it is the left button
        // and the pointer is still inside. Dragging out of the widget thus cancels the click.
        // `click` also works while the button is still hidden during the animation.
        if (event->type() == QEvent::MouseButtonRelease && mouse->button() == Qt::LeftButton &&
            rect().contains(mouse->position().toPoint()))
            button_->click();
        return true;
    }
    return QWidget::event(event);
}

void QTHubOnboardingWidget::hideToolTip() {
    if (toolTip_)
        toolTip_->close();
}

// Looks for a waiting task of the same interface before adding one, so that several calls in a row
// lead to one dialog.
void TeamIntroductionDlgTask::queueOnce() {
    Ks::Tasks* const tasks = Ks::Application::get()->urgentTasks();
    if (tasks->tasks(interfaceId()).empty())
        tasks->add(new TeamIntroductionDlgTask);
}

bool TeamIntroductionDlgTask::onExecute() {
    // The wizard is a temporary object that lives until `doModal` returns. The task ends with true
    // whether the user accepted or canceled.
    QTTeamIntroductionWizard(Utility::UI::topLevelWidget()).doModal();
    return true;
}

}  // namespace Ku

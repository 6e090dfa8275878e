/*
 * Shows the state of a program update as a strip with a text, a progress bar and the buttons that
 * fit the stage. The handled update events all lead to `follow`, which reads the stage, version
 * and progress from the update service anew instead of keeping a copy. The buttons only start an
 * action or open the folder; the strip itself changes when the next event arrives.
 */
#include "UI/Commands/Projects/Jobs/UpdateStatus.h"

#include "Platform/Data/Updates/LiveUpdate.h"
#include "UI/Client/Dialogs/OpenFile.h"
#include "UI/Client/Support/LiveUpdateAnalytics.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtCore/QDeadlineTimer>
#include <QtWidgets/QApplication>
#include <QtWidgets/QProgressBar>

namespace Ku {

namespace {

using Commands::localizedQString;
using Ks::LiveUpdateBase;
using Ks::LiveUpdateEvent;
using Ks::LiveUpdateMgr;
using Stage = LiveUpdateBase::Stage;

// The order matters: a snooze is mentioned only if the update is neither being downloaded, nor
// downloaded, nor failed. `follow` doesn't call this for `Stage::none`.
QString describe(Stage stage) {
    const Ks::IString name = Ks::Strings::trimmed(L"Veltra " + LiveUpdateBase::get()->version());
    if (stage == Stage::downloading)
        return localizedQString("JMUpdateDownloading", "Downloading %1%", name);
    if (stage == Stage::downloaded)
        return localizedQString("JMUpdateDownloaded", "%1% has been downloaded. Veltra does not install it.",
                                name);
    if (stage == Stage::failed)
        return localizedQString("JMUpdateFailed", "%1% could not be downloaded.", name);
    // Part of a day counts as a whole one: 1.2 days left gives 2. A time that has already passed,
    // such as -1.5, is shown as 0 and not as a negative number.
    if (LiveUpdateMgr::snoozeStatus() == LiveUpdateMgr::snoozed)
        return localizedQString("JMUpdateDelayed", "%1% will be downloaded in %2% day(s).", name,
                                std::max(0, int(std::ceil(LiveUpdateMgr::daysLeft()))));
    return localizedQString("JMUpdateAvailable", "%1% is available.", name);
}

class UpdateStatus : public QWidget, private Ks::LiveUpdateEventSite {
public:
    explicit UpdateStatus(QWidget* parent) : QWidget(parent) {
        using namespace LiveUpdateAnalytics;
        setObjectName("updateStatus");
        setFixedHeight(44);
        auto* const row = new QHBoxLayout(this);
        row->setContentsMargins(16, 8, 16, 8);
        row->setSpacing(8);
        text_->setObjectName("updateText");
        // Otherwise the label would guess the format and might take characters of the version for
        // markup.
        text_->setTextFormat(Qt::PlainText);
        row->addWidget(text_, 1);
        bar_->setFixedWidth(240);
        row->addWidget(bar_);
        later_ = DialogParts::addButton(row, "updateLater",
                                        localizedQString("AppClose_UpdateLater", "Update Later"));
        now_ = DialogParts::addButton(row, "updateNow", localizedQString("JMUpdateNow", "Update Now"));
        folder_ = DialogParts::addButton(row, "updateFolder",
                                         localizedQString("DiagnosticsFolderOpenWin", "Open File Location"));
        connect(later_, &QPushButton::clicked, this, [] {
            track(updateLater, jobStatus);
            LiveUpdateMgr::startSnooze();
        });
        connect(now_, &QPushButton::clicked, this, [] {
            track(updateNow, jobStatus);
            LiveUpdateBase::get()->download();
        });
        connect(folder_, &QPushButton::clicked, this, [this] {
            if (secondClickEnd_.hasExpired())
                openFile(LiveUpdateBase::packageFolder());
        });
        // `follow` creates the update service, which then subscribes to the events before this widget does.
        // So the service handles each event first, and the widget shows the new state.
        follow();
        Ks::LiveUpdateEventSource::get()->subscribe(this);
    }

private:
    void follow() {
        const Stage stage = LiveUpdateBase::get()->stage();
        // Without an update the whole strip disappears, so its old text and buttons can stay as
        // they are.
        setVisible(stage != Stage::none);
        if (stage == Stage::none)
            return;
        text_->setText(describe(stage));
        bar_->setVisible(stage == Stage::downloading);
        // The bar keeps its default range of 0 to 100, so a progress of 0.425 is shown as 42.
        bar_->setValue(int(LiveUpdateBase::get()->progress() * 100));
        later_->setVisible(LiveUpdateMgr::snoozeFeatureEnabled() && LiveUpdateMgr::promptUpdate());
        // After a failure the same button starts the download again.
        now_->setVisible(stage == Stage::available || stage == Stage::failed);
        // Must come before the button is shown, so that only the change to this stage starts the
        // time and later events don't extend it. `isHidden` is the button's own state, whereas
        // `isVisible` would also be false while the window is closed.
        if (stage == Stage::downloaded && folder_->isHidden())
            secondClickEnd_.setRemainingTime(QApplication::doubleClickInterval());
        folder_->setVisible(stage == Stage::downloaded);
    }
    void minorUpdateRequested(LiveUpdateEvent&) override { follow(); }
    void updateNoAction(LiveUpdateEvent&) override { follow(); }
    void updateDelayed(LiveUpdateEvent&) override { follow(); }
    void updateProgress(LiveUpdateEvent&) override { follow(); }
    void updateDownloadCompleted(LiveUpdateEvent&) override { follow(); }
    void updateDownloadError(LiveUpdateEvent&) override { follow(); }

    QLabel* const text_ = new QLabel;
    QProgressBar* const bar_ = new QProgressBar;
    // Set in the constructor before its call of `follow`, which uses all three.
    QPushButton *later_, *now_, *folder_;
    /// Until this time, clicks on `folder_` are ignored. They are probably the second half of a double click
    /// on `now_`, which was at the same place.
    QDeadlineTimer secondClickEnd_;
};

}  // namespace

// The parent owns the widget and deletes it.
QWidget* makeUpdateStatus(QWidget* parent) {
    return new UpdateStatus(parent);
}

}  // namespace Ku

/*
 * Keeps a ray-traced canvas rendering step by step and shows its controls. Resuming marks the
 * shared settings as running and queues a repaint; a progress event then updates the indicator and
 * either queues the next repaint or pauses. The user's changes arrive as signals from the button
 * and the indicator and are written to the same settings. One file-wide pointer names the active
 * controller, and end() clears it before anything else, so that each controller ends once.
 */
#include "UI/Commands/Render/InCanvas/QtInCanvasRenderController.h"

#include "Platform/Base/Application.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/Render/InCanvas/QtInCanvasRenderProgressIndicator.h"
#include "UI/Commands/Render/RenderAnalytics.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QToolButton>

namespace Ku::Commands {

using Settings = Ks::Scene::LuxtraceSettings;

namespace {

// Does not own the controller, which belongs to its canvas through Qt's parent relation.
QtInCanvasRenderController* activeController = nullptr;

class LXTRepaintTask : public Ks::Task {
    KS_INTERFACE("LXTRepaintTask", LXTRepaintTask, Ks::Task)
protected:
    bool onExecute() override {
        if (WorkspaceWindow* const window = WorkspaceWindow::activeWorkspaceWindow())
            window->invalidate(1);
        return true;
    }
};

// Each call asks for one more repaint. The window is looked up when the task runs, because the
// active one may have changed or gone by then.
void queueRepaintTask() {
    Ks::Application::get()->tasks()->add(new LXTRepaintTask);
}

}  // namespace

// Builds the controls, subscribes, and starts rendering once the view is set. The settings_ member
// is declared before indicator_, so it is already bound when the quality limit is read here.
QtInCanvasRenderController::QtInCanvasRenderController(GraphicsCanvas* canvas, AssetSession* session)
    : QWidget(canvas),
      session_(session),
      indicator_(new QtInCanvasRenderProgressIndicator(this, settings_.qualityLimit)),
      button_(new QToolButton(this)) {
    setObjectName("InCanvasRenderHUD");
    if (settings_.infiniteMode)
        indicator_->setInfiniteMode();
    indicator_->setIndeterminate(settings_.performanceMode != Settings::advanced);
    button_->setObjectName("PlayStopButton");
    button_->setFixedSize(24, 24);
    auto* const row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(4);
    auto* const column = new QVBoxLayout;
    // Puts the button's middle at 17 + 24 / 2 = 29, level with the middle of the indicator's bar,
    // which starts at 27 and is 4 high.
    column->addSpacing(17);
    column->addWidget(button_);
    column->addStretch();
    row->addLayout(column);
    row->addWidget(indicator_);

    using Indicator = QtInCanvasRenderProgressIndicator;
    connect(indicator_, &Indicator::qualityLimitchanged, this,
            &QtInCanvasRenderController::onQualityLimitChanged);
    connect(indicator_, &Indicator::renderModeChanged, this,
            &QtInCanvasRenderController::onRenderModeChanged);
    connect(button_, &QToolButton::clicked, this, &QtInCanvasRenderController::togglePlayPause);
    canvas->installEventFilter(this);
    Ks::LXTRenderingProgressEventSource::get()->subscribe(this);
    EnvironmentEventSource::get()->subscribe(this);
    SessionEventSource::get()->subscribe(this);

    activeController = this;
    settings_.view = canvas->view()->viewNode();
    resumeRendering();
    place();
    show();
}

// After an ordinary end() the pointer is already null, so the deletion scheduled there does not
// end the controller twice.
QtInCanvasRenderController::~QtInCanvasRenderController() {
    // The ray tracing is still running if the canvas destroys these controls, for example when the window's
    // layout changes.
    if (activeController == this)
        end();
}

QtInCanvasRenderController* QtInCanvasRenderController::active() {
    return activeController;
}

// The view is cleared before the canvas advances, so that the canvas finds nothing left to trace.
// If the canvas itself is being destroyed, its derived part is already gone, the cast gives null
// and the call is skipped. Hiding takes effect at once, whereas deleteLater() waits for the event
// loop.
void QtInCanvasRenderController::end() {
    activeController = nullptr;
    Ks::LXTRenderingProgressEventSource::get()->unsubscribe(this);
    settings_.view = nullptr;
    setRunning(false);
    // Makes the canvas destroy the tracer at once, because the tracer keeps the design in memory.
    if (auto* const canvas = qobject_cast<GraphicsCanvas*>(parentWidget()))
        canvas->advancePhoto();
    hide();
    deleteLater();
    Q_EMIT ended();
}

// Session events can still arrive between end() and the deletion; the second condition ignores
// them, so ended is not emitted again.
void QtInCanvasRenderController::endFor(const AssetSession* session) {
    if (session == session_ && activeController == this)
        end();
}

void QtInCanvasRenderController::environmentDeactivated(EnvironmentEvent& event) {
    endFor(event.environmentState()->assetSession());
}

// The size must be settled before the move uses it. In a canvas of 1000 by 800, controls of 340 by
// 81 go to 656, 715.
void QtInCanvasRenderController::place() {
    adjustSize();
    move(parentWidget()->width() - 4 - width(), parentWidget()->height() - 4 - height());
}

bool QtInCanvasRenderController::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::Resize)
        place();
    // Lets the canvas handle the event as well.
    return false;
}

void QtInCanvasRenderController::setRunning(bool running) {
    settings_.renderState = running ? Settings::running : Settings::paused;
    indicator_->setRunning(running);
    const QString action = running ? localizedQString("InCanvasRenderPause", "Pause rendering")
                                   : localizedQString("InCanvasRenderResume", "Resume rendering");
    // This runs after each rendering step, so the button is touched only when its action changes.
    // The tooltip serves as the record of the state shown.
    if (button_->toolTip() == action)
        return;
    button_->setIcon(
        Icons::of(running ? Resources::ViewInCanvasRenderPause() : Resources::ViewInCanvasRenderStart()));
    button_->setToolTip(action);
    button_->setAccessibleName(action);
}

// Does not test whether rendering is already running: the extra repaint is what makes changed
// settings take effect.
void QtInCanvasRenderController::resumeRendering() {
    setRunning(true);
    queueRepaintTask();
}

void QtInCanvasRenderController::renderingProgress(Ks::LXTRenderingProgressEvent& event) {
    indicator_->setElapsedTime(event.GetElapsedTime());
    indicator_->setIterationCount(event.GetIterations());
    // A step that finishes after a pause still updates the figures, but must not start another
    // one.
    if (settings_.renderState != Settings::running)
        return;
    const bool isMeasured = settings_.performanceMode == Settings::advanced;
    // Capping at the limit means that reaching it gives equality. An index of 100 becomes 1, and
    // with a limit of 0.8 it is stored as 0.8, which pauses an advanced picture outside infinite
    // mode. Other modes have no measured end and go on until paused.
    progress_ = std::min(float(event.GetConvergenceIndex() / 100), settings_.qualityLimit);
    indicator_->setIndeterminate(!isMeasured);
    indicator_->setProgress(isMeasured ? progress_ : 1);
    if (isMeasured && !settings_.infiniteMode && progress_ >= settings_.qualityLimit)
        setRunning(false);
    else
        resumeRendering();
}

void QtInCanvasRenderController::togglePlayPause() {
    if (settings_.renderState == Settings::running) {
        setRunning(false);
        return trackRenderEvent("InCanvasRenderController_Pause");
    }
    const bool hasEnd = settings_.performanceMode == Settings::advanced && !settings_.infiniteMode;
    // A picture that has reached the chosen quality begins anew.
    if (hasEnd && progress_ >= settings_.qualityLimit) {
        indicator_->setProgress(progress_ = 0);
        // Set before the repaint is queued, so that the next step finds the request. A picture
        // paused at 0.5 with a limit of 0.8 skips this and continues.
        settings_.restartRequested = true;
    }
    resumeRendering();
    trackRenderEvent("InCanvasRenderController_Resume");
}

void QtInCanvasRenderController::onQualityLimitChanged(float qualityLimit) {
    if (std::exchange(settings_.qualityLimit, qualityLimit) == qualityLimit)
        return;
    // With progress at 0.6, a limit of 0.8 continues the picture and one of 0.5 pauses it.
    qualityLimit > progress_ ? resumeRendering() : setRunning(false);
    trackRenderEvent("InCanvasRenderController_QualityLimit",
                     {{"QualityLimit", std::to_string(int(qualityLimit * 100))}});
}

void QtInCanvasRenderController::onRenderModeChanged(bool infiniteMode) {
    if (std::exchange(settings_.infiniteMode, infiniteMode) == infiniteMode)
        return;
    // Leaving infinite mode needs no action: the indicator has sent the limit just before, and
    // renderingProgress() pauses once it is reached.
    if (infiniteMode)
        resumeRendering();
    trackRenderEvent(
        "InCanvasRenderController_InfiniteMode",
        {{"InfiniteMode", infiniteMode ? "Infinite Mode Selected" : "Infinite Mode Not Selected"}});
}

void resumeInCanvasRenderIfPaused() {
    if (activeController)
        activeController->resumeRendering();
}

}  // namespace Ku::Commands

#pragma once

#include "Platform/Scene/Photo/Luxtrace.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Sessions/Session.h"

#include <QtWidgets/QWidget>

class QToolButton;

namespace Ku {

class GraphicsCanvas;

namespace Commands {

class QtInCanvasRenderProgressIndicator;

/// The controls in the corner of a ray-traced canvas. They drive the rendering: after each step they start
/// the next one, until the user pauses or the chosen quality is reached. The canvas is ray traced as long as
/// they exist.
class QtInCanvasRenderController : public QWidget,
                                   private Ks::LXTRenderingProgressEventSite,
                                   private EnvironmentEventSite,
                                   private SessionEventSite {
    Q_OBJECT
public:
    /// Starts rendering.
    QtInCanvasRenderController(GraphicsCanvas* canvas, AssetSession* session);
    ~QtInCanvasRenderController() override;
    /// Null while no canvas is ray traced.
    static QtInCanvasRenderController* active();

    void resumeRendering();
    void togglePlayPause();
    /// Ends the ray tracing, and deletes the controls later.
    void end();

Q_SIGNALS:
    void ended();

protected:
    bool eventFilter(QObject* canvas, QEvent* event) override;
    // Mouse events on the controls must not reach the design.
    void mousePressEvent(QMouseEvent*) override {}
    void mouseReleaseEvent(QMouseEvent*) override {}
    void mouseDoubleClickEvent(QMouseEvent*) override {}

private:
    void renderingProgress(Ks::LXTRenderingProgressEvent& event) override;
    void environmentDeactivated(EnvironmentEvent& event) override;
    void sessionDeactivateForAsset(SessionEvent& event) override { endFor(event.assetSession()); }
    void sessionEndForAsset(SessionEvent& event) override { endFor(event.assetSession()); }
    void endFor(const AssetSession* session);

    void setRunning(bool running);
    void onQualityLimitChanged(float qualityLimit);
    void onRenderModeChanged(bool infiniteMode);
    void place();

    Ks::Scene::LuxtraceSettings& settings_ = *Ks::Scene::LuxtraceSettings::get();
    /// Only compared with the sessions in events, since the session may no longer exist.
    const AssetSession* const session_;
    QtInCanvasRenderProgressIndicator* const indicator_;
    QToolButton* const button_;
    float progress_ = 0;
};

/// Makes the tracer read its settings, and continue if it was paused.
void resumeInCanvasRenderIfPaused();

}  // namespace Commands

}  // namespace Ku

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

/// The display in the corner of a ray-traced canvas. It drives the rendering: each report of the tracer is
/// answered with one more step, until the user pauses or the chosen quality is reached. The canvas is ray
/// traced for as long as it has one.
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
    /// Gives the canvas its usual look again; the display is deleted soon.
    void end();

Q_SIGNALS:
    void ended();

protected:
    bool eventFilter(QObject* canvas, QEvent* event) override;
    // Clicks on the display are not meant for the design behind it.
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
    /// Only ever compared.
    const AssetSession* const session_;
    QtInCanvasRenderProgressIndicator* const indicator_;
    QToolButton* const button_;
    float progress_ = 0;
};

/// Has the tracer take up its settings, and go on if it was paused.
void resumeInCanvasRenderIfPaused();

}  // namespace Commands

}  // namespace Ku

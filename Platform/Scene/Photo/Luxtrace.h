#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Ref.h"

namespace Ks {

namespace Scene {

class ViewNode;

/// The settings for ray tracing in the canvas. Must be used on the user-interface thread. After a change,
/// call `WorkspaceWindow::invalidate(1)`, so that the canvas reads them.
class LuxtraceSettings {
public:
    enum RenderState { paused = 0, running = 1 };
    enum PerformanceMode { fast = 1, advanced = 2 };

    static LuxtraceSettings* get();
    /// Whether a canvas is ray traced.
    bool isEnabled() const { return view != nullptr; }

    RenderState renderState = paused;
    /// The view that is ray traced. It may no longer exist, so the pointer is only compared.
    const ViewNode* view = nullptr;
    PerformanceMode performanceMode = advanced;
    /// The part of the canvas's width and height that is used as resolution, from 0.2 to 1.
    float resolutionLimit = 1;
    /// Makes the tracer discard its picture and begin a new one. The tracer then resets this flag.
    bool restartRequested = false;
    /// With `advanced`, the controls in the canvas pause rendering at this part of full convergence, unless
    /// `infiniteMode` is on. With `fast`, it goes on until the user pauses it.
    float qualityLimit = 0.75f;
    bool infiniteMode = false;
    /// Keeps the camera where it is, so that an accidental movement doesn't restart the picture.
    bool lockView = false;
};

}  // namespace Scene

class LXTRenderingProgressEvent : public Event {
public:
    LXTRenderingProgressEvent(double convergence, int seconds, int iterations)
        : convergence_(convergence), seconds_(seconds), iterations_(iterations) {}
    /// From 0 to 100; 100 is a finished picture.
    double GetConvergenceIndex() const { return convergence_; }
    /// The seconds spent on this picture.
    int GetElapsedTime() const { return seconds_; }
    int GetIterations() const { return iterations_; }

private:
    double convergence_;
    int seconds_, iterations_;
};

class LXTRenderingProgressEventSite : public EventSite {
public:
    virtual void renderingProgress(LXTRenderingProgressEvent&) {}
};

class LXTRenderingProgressEventSource : public EventSource<LXTRenderingProgressEventSite> {
public:
    static LXTRenderingProgressEventSource* get();
    void fireRenderingProgress(LXTRenderingProgressEvent& event) {
        fire(&LXTRenderingProgressEventSite::renderingProgress, event);
    }
};

}  // namespace Ks

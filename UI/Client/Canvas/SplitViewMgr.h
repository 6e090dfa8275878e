#pragma once

#include "Platform/Base/Event.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"

namespace Ku {

class CommandBase;

/// Divides the place for canvases; the shell that shows designs does it.
class ISplitViewArrangement {
public:
    virtual ~ISplitViewArrangement() = default;
    /// "" or "1" for one canvas, "2H", "2V", "1H2V", "1V2H", "1H3V", "1V3H", "2x2".
    virtual void updateArrangement(const Ks::IString& id) = 0;
    virtual const Ks::IString& arrangementFilter() const = 0;
};

/// The canvases of one window, and which of them receives commands.
class SplitViewMgr {
public:
    /// -1 stands for the active window; null when there is none.
    static SplitViewMgr* get(int window = -1);

    GraphicsCanvas* activeCanvas() const;
    void activeCanvas(GraphicsCanvas* canvas);
    std::vector<GraphicsView*> visibleViews() const;

    ISplitViewArrangement* getSplitViewArrangement() const { return arrangement_; }
    void splitViewArrangement(ISplitViewArrangement* arrangement) { arrangement_ = arrangement; }
    void updateArrangement(const Ks::IString& id);
    void updateViewsSize();

    /// While set, a change of the number of canvases takes the camera of the active one along.
    void setUpCameraSetForViewTypeCh(bool value) { keepsCamera_ = value; }
    void cacheCameraSettingOfActiveCanvas();

private:
    SplitViewMgr() = default;
    QPointer<GraphicsCanvas> active_;
    ISplitViewArrangement* arrangement_ = nullptr;
    bool keepsCamera_ = false;
    std::optional<Ks::Scene::CameraParameters> camera_;
};

namespace CmdUIUtility {
/// For the window in which a command runs.
SplitViewMgr* getSplitViewMgr(const CommandBase* command);
}  // namespace CmdUIUtility

class SplitViewEvent : public Ks::Event {
public:
    explicit SplitViewEvent(GraphicsView* view) : view_(view) {}
    GraphicsView* view() const { return view_.get(); }

private:
    Ks::StrongRef<GraphicsView> view_;
};

class SplitViewEventSite : public Ks::EventSite {
public:
    virtual void splitViewActivate(SplitViewEvent&) {}
    virtual void splitViewDeactivate(SplitViewEvent&) {}
    virtual void splitViewUnbindView(SplitViewEvent&) {}
    virtual void splitViewBindView(SplitViewEvent&) {}
    virtual void splitViewUpdateArrangement(SplitViewEvent&) {}
};

class SplitViewEventSource : public Ks::EventSource<SplitViewEventSite> {
    using Site = SplitViewEventSite;

public:
    static SplitViewEventSource* get();
    void fireSplitViewActivate(SplitViewEvent& event) { fire(&Site::splitViewActivate, event); }
    void fireSplitViewDeactivate(SplitViewEvent& event) { fire(&Site::splitViewDeactivate, event); }
    void fireSplitViewUnbindView(SplitViewEvent& event) { fire(&Site::splitViewUnbindView, event); }
    void fireSplitViewBindView(SplitViewEvent& event) { fire(&Site::splitViewBindView, event); }
    void fireSplitViewUpdateArrangement(SplitViewEvent& event) {
        fire(&Site::splitViewUpdateArrangement, event);
    }
};

}  // namespace Ku

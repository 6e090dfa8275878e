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
    /// The id of the arrangement that is shown; empty for one canvas.
    Ks::IString arrangementFilter() const;
    /// 0 for an id that is none.
    static int canvasCount(std::wstring_view id);
    /// Divides the place for canvases, and notes that in the active design.
    void updateArrangement(const Ks::IString& id);
    /// Only divides it. The canvases get the design's views in their order, each with a camera of its own.
    void arrange(const Ks::IString& id);
    void updateViewsSize();

    /// The other views look as the active one does: once, or until the arrangement changes.
    void copyCamera();
    void shareCamera();

private:
    SplitViewMgr() = default;
    QPointer<GraphicsCanvas> active_;
    ISplitViewArrangement* arrangement_ = nullptr;
};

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

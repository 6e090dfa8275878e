#pragma once

#include "Platform/Base/Event.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"

namespace Ku {

class CommandBase;

/// Divides the area for canvases. Implemented by the shell that shows designs.
class ISplitViewArrangement {
public:
    virtual ~ISplitViewArrangement() = default;
    /// Divides the area. "" or "1" is one canvas, "2H" a row of two, "2V" a column of two, and "2x2" two rows
    /// of two. "1V2H" and "1V3H" have one canvas above a row of two or three, "1H2V" and "1H3V" one beside a
    /// column.
    virtual void updateArrangement(const Ks::IString& id) = 0;
    /// The id that `updateArrangement` got last; empty for a single canvas.
    virtual const Ks::IString& arrangementFilter() const = 0;
};

/// The canvases of one window, and which of them receives commands.
class SplitViewMgr {
public:
    /// The manager of the window with this index; -1 means the active window. Never null.
    static SplitViewMgr* get(int window = -1);

    GraphicsCanvas* activeCanvas() const;
    void activeCanvas(GraphicsCanvas* canvas);
    std::vector<GraphicsView*> visibleViews() const;

    ISplitViewArrangement* getSplitViewArrangement() const { return arrangement_; }
    void splitViewArrangement(ISplitViewArrangement* arrangement) { arrangement_ = arrangement; }
    /// The id of the current arrangement; empty for a single canvas.
    Ks::IString arrangementFilter() const;
    /// 0 for an unknown id.
    static int canvasCount(std::wstring_view id);
    /// Divides the area. The canvases get the design's views in their order, each with its own camera.
    void updateArrangement(const Ks::IString& id);
    void updateViewsSize();

    /// The other views get the camera of the active one: a copy, or the same camera until the arrangement
    /// changes.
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

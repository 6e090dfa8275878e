#pragma once

#include "Platform/Base/Event.h"

#include <QtCore/QPoint>

namespace Ku {

class GraphicsCanvas;

/// A mouse event of a canvas. `position` is on the screen and `logicalPosition` in the canvas, both in Qt's
/// logical pixels. Buttons and modifiers have Qt's numbers (left 1, right 2, middle 4). A drag consists of
/// down, drag begin, drag …, drag end and up.
class MouseEvent : public Ks::Event {
public:
    MouseEvent(GraphicsCanvas* sender, QPoint position, QPoint logicalPosition, int button, int modifiers,
               int delta = 0, int orientation = Qt::Vertical, bool isGesture = false)
        : sender_(sender),
          position_(position),
          logicalPosition_(logicalPosition),
          button_(button),
          modifiers_(modifiers),
          delta_(delta),
          orientation_(orientation),
          isGesture_(isGesture) {}

    GraphicsCanvas* sender() const { return sender_; }
    /// On the screen.
    QPoint position() const { return position_; }
    /// In the canvas.
    QPoint logicalPosition() const { return logicalPosition_; }
    int button() const { return button_; }
    int modifierMask() const { return modifiers_; }
    /// The turn of the wheel, with 120 for each notch.
    int delta() const { return delta_; }
    int orientation() const { return orientation_; }
    /// Whether this is a pinch gesture. With a positive delta the fingers move apart.
    bool windowsLegacyGesture() const { return isGesture_; }

private:
    GraphicsCanvas* sender_;
    QPoint position_, logicalPosition_;
    int button_, modifiers_, delta_, orientation_;
    bool isGesture_;
};

class MouseEventSite : public Ks::EventSite {
public:
    virtual void mouseDown(MouseEvent&) {}
    virtual void mouseUp(MouseEvent&) {}
    virtual void mouseMove(MouseEvent&) {}
    /// Fired for every movement. During a drag, `mouseMove` isn't fired.
    virtual void mouseMoveGlobal(MouseEvent&) {}
    virtual void mouseDragBegin(MouseEvent&) {}
    virtual void mouseDrag(MouseEvent&) {}
    virtual void mouseDragEnd(MouseEvent&) {}
    virtual void mouseDoubleClick(MouseEvent&) {}
    virtual void mouseScroll(MouseEvent&) {}
};

class MouseEventSource : public Ks::EventSource<MouseEventSite> {
public:
    static MouseEventSource* get();
    void fireMouseDown(MouseEvent& event) { fire(&MouseEventSite::mouseDown, event); }
    void fireMouseUp(MouseEvent& event) { fire(&MouseEventSite::mouseUp, event); }
    void fireMouseMove(MouseEvent& event) { fire(&MouseEventSite::mouseMove, event); }
    void fireMouseMoveGlobal(MouseEvent& event) { fire(&MouseEventSite::mouseMoveGlobal, event); }
    void fireMouseDragBegin(MouseEvent& event) { fire(&MouseEventSite::mouseDragBegin, event); }
    void fireMouseDrag(MouseEvent& event) { fire(&MouseEventSite::mouseDrag, event); }
    void fireMouseDragEnd(MouseEvent& event) { fire(&MouseEventSite::mouseDragEnd, event); }
    void fireMouseDoubleClick(MouseEvent& event) { fire(&MouseEventSite::mouseDoubleClick, event); }
    void fireMouseScroll(MouseEvent& event) { fire(&MouseEventSite::mouseScroll, event); }
};

/// A key event of the window, with Qt's numbers. A site that has used the key sets `handled`, which the other
/// sites have to check.
class KeyEvent : public Ks::Event {
public:
    KeyEvent(int key, int modifiers) : key_(key), modifiers_(modifiers) {}
    int key() const { return key_; }
    int modifierMask() const { return modifiers_; }
    bool handled = false;

private:
    int key_, modifiers_;
};

class KeyEventSite : public Ks::EventSite {
public:
    virtual void keyPress(KeyEvent&) {}
    virtual void keyRelease(KeyEvent&) {}
};

class KeyEventSource : public Ks::EventSource<KeyEventSite> {
public:
    static KeyEventSource* get();
    void fireKeyPress(KeyEvent& event) { fire(&KeyEventSite::keyPress, event); }
    void fireKeyRelease(KeyEvent& event) { fire(&KeyEventSite::keyRelease, event); }
};

/// An interaction that takes some time, such as turning the view (kind 4).
class InteractionEvent : public Ks::Event {
public:
    enum Kind { none = 0, camera = 4 };
    InteractionEvent(class AssetSession* session, int interaction)
        : session_(session), interaction_(interaction) {}
    AssetSession* assetSession() const { return session_; }
    int interaction() const { return interaction_; }

private:
    AssetSession* session_;
    int interaction_;
};

class InteractionEventSite : public Ks::EventSite {
public:
    virtual void startInteraction(InteractionEvent&) {}
    virtual void endInteraction(InteractionEvent&) {}
};

class InteractionEventSource : public Ks::EventSource<InteractionEventSite> {
public:
    static InteractionEventSource* get();
    void fireStartInteraction(InteractionEvent& event);
    void fireEndInteraction(InteractionEvent& event);
};

}  // namespace Ku

#pragma once

#include "UI/Client/Framework/InputEvents.h"

namespace Ku::Commands {

class CameraCmd;

/// Starts a camera command when the user presses the mouse buttons and keys that the option
/// `mouseNavigationMode` assigns to it. A camera command that the user has chosen is only interrupted.
class PassiveCameraCmdAgent : public MouseEventSite, public KeyEventSite {
public:
    /// The agent works from the first call on.
    static PassiveCameraCmdAgent* get();

    void mouseDown(MouseEvent& event) override;
    void mouseUp(MouseEvent& event) override;
    void mouseDragBegin(MouseEvent&) override { dragged_ = true; }
    void mouseDoubleClick(MouseEvent& event) override;
    void mouseScroll(MouseEvent& event) override;
    void keyPress(KeyEvent& event) override { lastKey_ = event.key(); }
    void keyRelease(KeyEvent&) override { lastKey_ = 0; }

private:
    PassiveCameraCmdAgent();
    CommandDefinition* definitionForMouseDown(const MouseEvent& event) const;
    /// Handles a click with the middle or the right button that hasn't moved the view. `hadCommand` says that
    /// the press has started a camera command, so the command that this has interrupted doesn't know the
    /// click.
    static void click(MouseEvent& event, bool hadCommand);

    /// The command that was started. It may have ended.
    Ks::PassiveRef<CameraCmd> startedCommand_;
    /// The first mouse button that is held down, or 0. Other buttons are ignored until it is released.
    int startButton_ = 0;
    int lastKey_ = 0;
    bool dragged_ = false;
};

}  // namespace Ku::Commands

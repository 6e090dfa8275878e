#pragma once

#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/InputEvents.h"

namespace Ku::Commands {

/// Lets the mouse look around while no camera command was chosen, after the conventions that the user
/// prefers.
class PassiveCameraCmdAgent : public MouseEventSite, public KeyEventSite {
public:
    /// Made on the first call, and there from then on.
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

    /// May have ended long ago.
    Ks::PassiveRef<CommandBase> startedCommand_;
    /// The button whose press began the gesture.
    int startButton_ = 0;
    int lastKey_ = 0;
    bool dragged_ = false;
};

}  // namespace Ku::Commands

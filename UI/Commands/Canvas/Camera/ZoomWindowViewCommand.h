#pragma once

#include "UI/Client/Canvas/TransientPolygonAdorner.h"
#include "UI/Commands/Canvas/Camera/CameraCommand.h"

namespace Ku::Commands {

class ZoomWindowViewCmdDef : public CameraCmdDef {
public:
    ZoomWindowViewCmdDef() : CameraCmdDef(info()) {}
    static Info* info();

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
};

/// Shows the part of the view inside a rectangle, which the user draws by a drag or by two clicks.
class ZoomWindowViewCmd : public CameraCmd {
public:
    ZoomWindowViewCmd(ZoomWindowViewCmdDef* definition, const CommandContext& context);

    void mouseMove(MouseEvent& event) override;
    void mouseUp(MouseEvent& event) override;
    void mouseDragBegin(MouseEvent& event) override;
    void mouseDrag(MouseEvent& event) override;
    void messageBoxShown(MessageBoxEvent&) override {}

protected:
    void onDeactivate() override;

private:
    void begin(const MouseEvent& event);
    void update(const MouseEvent& event);
    void zoom();

    QRect rectangle() const { return QRect(first_, second_).normalized(); }
    std::unique_ptr<TransientPolygonAdorner> band_;
    QPoint first_, second_;
};

}  // namespace Ku::Commands

#include "UI/Client/Framework/InteractiveCommand.h"

#include "Platform/Base/Resource.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/AssetSession.h"

namespace Ku {

void CommandUIData::showCmdDialog(bool value) {
    shown_ = value;
    if (listener_)
        listener_(value);
}

InteractiveCommandBase::InteractiveCommandBase(CommandDefinition* definition, const CommandContext& context)
    : StackingCommand(definition, context) {}

InteractiveCommandBase::~InteractiveCommandBase() = default;

SelectionMgr* InteractiveCommandBase::selectionManager() const {
    return assetSession() ? assetSession()->selectionManager() : nullptr;
}

bool InteractiveCommandBase::areInputsValidForCommit() const {
    return inputsAreValid();
}

bool InteractiveCommandBase::commit() {
    // A script may press OK while the user is typing.
    if (inputsAreValid())
        uiData_.takeTyped();
    if (!inputsAreValid())
        return false;
    endCommand(completed);
    return true;
}

void InteractiveCommandBase::onBegin() {}

void InteractiveCommandBase::onActivate() {
    showsCursor_ = true;
    GraphicsCanvas::commandCursor(uiData_.cursor());
}

void InteractiveCommandBase::onDeactivate() {
    showsCursor_ = false;
    GraphicsCanvas::commandCursor({});
}

void InteractiveCommandBase::cursor(const Ks::CursorResource* cursor) {
    const QPixmap picture = cursor->shape() >= 0 ? QPixmap() : QPixmap::fromImage(cursor->image(32));
    if (picture.isNull())
        uiData_.setCursor(Qt::CursorShape(std::max(0, cursor->shape())));
    else
        uiData_.setCursor(QCursor(picture, cursor->x(), cursor->y()));
    if (showsCursor_)
        GraphicsCanvas::commandCursor(uiData_.cursor());
}

void InteractiveCommandBase::onEnd(ETerminationReason) {}

void InteractiveCommand::executeCommandRequest(bool preview, Ks::Status& status) {
    onExecuteRequest(preview, status);
    executed_ = executed_ || !preview;
}

bool InteractiveCommand::inputsAreValid() const {
    CommandInputStatus status;
    return InteractiveCommandBase::inputsAreValid() && onValidateInputs(status) && status.valid;
}

void InteractiveCommand::onEnd(ETerminationReason reason) {
    Ks::Status status;
    if (reason == completed && !executed_)
        executeCommandRequest(false, status);
    if (status.isError())
        commandDefinition()->cacheCommandStatus(status);
    InteractiveCommandBase::onEnd(reason);
}

InteractiveCommandBase* InteractiveCommandBaseUtil::activeInteractiveCommand() {
    return dynamic_cast<InteractiveCommandBase*>(CommandMgr::getActiveCommandManager(-1)->activeCommand());
}

}  // namespace Ku

/*
 * Registers command definitions by id, decides whether a command may run and hands runs to a
 * command manager. The constructor enters a definition in the map of CommandDefinitionMgr and the
 * destructor takes it out, so a lookup by id doesn't return a destroyed one. A click tests the
 * context of the active design before the run, whereas executeCommand passes a run on without that
 * test. Changes to the name, icon, tooltip or input control end in invalidate, which informs the
 * listeners.
 */
#include "UI/Client/Framework/CommandDefinition.h"

#include "Platform/Base/Log.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/Asset.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Support/ClientText.h"

#include <boost/format.hpp>

namespace Ku {

CommandDefinition::CommandDefinition(Info* info) : info_(info) {
    const bool isNew = CommandDefinitionMgr::get()->definitions_.emplace(id(), this).second;
    // emplace keeps the first definition of an id. The second one is reported and can't be found
    // by id.
    if (!isNew)
        KS_BUG("Two commands have the id " + Ks::ToHString(id()));
}

CommandDefinition::~CommandDefinition() {
    // Listeners are told while the definition is still in the map. The derived part of the object
    // is already destroyed, so they can't rely on overridden functions.
    CommandDefinitionEvent event(this);
    CommandDefinitionEventSource::get()->fireRemoved(event);
    // Compares the pointer and not the id, because a definition that was turned away as a
    // duplicate must not remove the first one.
    std::erase_if(CommandDefinitionMgr::get()->definitions_,
                  [this](const auto& entry) { return entry.second == this; });
}

/// Whether another design is being edited in place inside the context's design.
static bool isEditingInPlace(const CommandContext* context) {
    // Without a context, the answer is about the design that is active now.
    const Ks::Asset* const asset =
        context ? context->asset() : CommandContext::activeContext(CommandContext::menu).asset();
    return asset && Ks::EIPMgr::get()->isEditInPlaceSessionActive(asset->document());
}

bool CommandDefinition::isApplicable(const CommandContext* context) const {
    // While nobody is signed in, the program is offline too, but the commands for signing in must work.
    if (requiresConnection() && Ks::OfflineFileCache::get()->isOffline() &&
        Ks::BaseAuth::isGlobalInstanceAuthenticated())
        return false;
    // The command's own hook comes last and runs only if the general conditions hold. It gets the
    // context as passed, which may be null.
    return !isBlocked() && (onIsEIPSupported() || !isEditingInPlace(context)) && onIsApplicable(context);
}

Ks::IString CommandDefinition::whyItWaits() const {
    // Only editing in place gives a reason. A command that is unavailable because it is blocked or
    // offline gets an empty text.
    if (onIsEIPSupported() || !isEditingInPlace(nullptr))
        return {};
    if (info()->name().empty())
        return clientString("FinishEditInPlace", "Finish Edit in Place first.");
    const Ks::IString text = clientString("FinishEditInPlaceFirst",
                                          "Finish Edit in Place first. Until then, %1% is not available.");
    // The text must contain %1% and no higher placeholder. By default, the library throws if the
    // placeholders and arguments don't match in number.
    return (boost::wformat(text) % info()->name()).str();
}

bool CommandDefinition::isVisible(const CommandContext* context) const {
    return onIsVisible(context);
}

Ks::Status CommandDefinition::executeCommand(const CommandContext& context) {
    // The session in the context picks the manager, even if another design is active.
    CommandMgr* manager =
        context.assetSession() ? CommandMgr::find(context.assetSession()) : CommandMgr::get();
    return manager->executeCommand(this, context);
}

void CommandDefinition::onClicked() {
    const CommandContext context = CommandContext::activeContext(CommandContext::click);
    // The test and the run share one context, so both concern the same design. A refused click
    // does nothing unless whyItWaits has a reason to show.
    if (isAvailable(context))
        executeCommand(context);
    else if (const Ks::IString why = whyItWaits(); !why.empty())
        MessageManager::get()->addMessage(Message::make(why, Ks::EIPMgr::waitingNotice, 2));
}

void CommandDefinition::clearCachedInfo() {
    cachedStatus_.clear();
    cachedResult_ = {};
}

void CommandDefinition::changeAppearance(const Ks::IString& name, Ks::ImageSetResource* icon,
                                         const Ks::IString& tooltip) {
    // The name is replaced even by an empty one, while a null icon or an empty tooltip keeps the
    // old value.
    info_->name(name);
    if (icon)
        info_->icon(icon);
    if (!tooltip.empty())
        info_->tooltip(tooltip);
    invalidate();
}

void CommandDefinition::setTooltip(ToolTipInfo tooltip) {
    info_->tooltip(std::move(tooltip));
    invalidate();
}

void CommandDefinition::setTooltipDescription(const Ks::IString& description) {
    // Changes a copy, since setTooltip replaces the whole tooltip and its other fields must
    // survive.
    ToolTipInfo tooltip = info_->tooltip();
    tooltip.description = description;
    setTooltip(std::move(tooltip));
}

void CommandDefinition::invalidate() {
    CommandDefinitionEvent event(this);
    CommandDefinitionEventSource::get()->fireInvalidated(event);
}

InputControl* CommandDefinition::ownInputControl() {
    isInputControlCreated();
    return onInputControl();
}

void CommandDefinition::updateInputControl(const CommandContext& context) {
    // The update comes before the event, so that listeners find the new state of the control.
    onUpdateInputControl(context);
    invalidate();
}

CommandDefinitionEventSource* CommandDefinitionEventSource::get() {
    static auto* instance = new CommandDefinitionEventSource;
    return instance;
}

CommandDefinitionMgr* CommandDefinitionMgr::get() {
    static auto* instance = new CommandDefinitionMgr;
    return instance;
}

CommandDefinition* CommandDefinitionMgr::findCommandDefinitionById(std::wstring_view id) const {
    const auto found = definitions_.find(id);
    return found != definitions_.end() ? found->second : nullptr;
}

std::vector<CommandDefinition*> CommandDefinitionMgr::commandDefinitions(bool withInternal) const {
    // The caller may add or remove definitions while walking this separate list, but a pointer in
    // it dangles once its definition is destroyed.
    std::vector<CommandDefinition*> list;
    for (const auto& [id, definition] : definitions_) {
        if (withInternal || !definition->isCmdInternal())
            list.push_back(definition);
    }
    return list;
}

Ks::Status CommandDefinitionMgr::executeCommand(std::wstring_view id, const CommandContext& context) {
    if (CommandDefinition* definition = findCommandDefinitionById(id))
        return definition->executeCommand(context);
    // An unknown id is an error only here; invalidateById and updateInputControlById ignore it.
    return Ks::StatusCode::makeError(L"There is no command \"" + Ks::IString(id) + L"\".", "NO_COMMAND");
}

void CommandDefinitionMgr::invalidate() {
    // This event names no single command, so listeners have to expect a null definition.
    CommandDefinitionEvent event(nullptr);
    CommandDefinitionEventSource::get()->fireInvalidated(event);
}

void CommandDefinitionMgr::invalidateById(std::wstring_view id) {
    if (CommandDefinition* definition = findCommandDefinitionById(id))
        definition->invalidate();
}

void CommandDefinitionMgr::updateInputControlById(std::wstring_view id) {
    if (CommandDefinition* definition = findCommandDefinitionById(id))
        definition->updateInputControl(CommandContext::activeContext(CommandContext::programCode));
}

void CommandDefinitionMgr::updateInputControlsByIds(const std::vector<Ks::IString>& ids) {
    for (const Ks::IString& id : ids)
        updateInputControlById(id);
}

void CommandDefinitionMgr::executeCommitCommand() {
    // Commit and cancel differ only in the termination reason. Without an active command, both do
    // nothing.
    if (CommandBase* command = CommandMgr::getActiveCommandManager(-1)->activeCommand())
        command->endCommand(CommandBase::completed);
}

void CommandDefinitionMgr::executeCancelCommand() {
    if (CommandBase* command = CommandMgr::getActiveCommandManager(-1)->activeCommand())
        command->endCommand(CommandBase::cancelled);
}

}  // namespace Ku

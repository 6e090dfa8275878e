/*
 * Holds the registered kinds of design and turns a choice among them into a command identifier and
 * its arguments. The choice is made in one of three ways: in a dialog before the design exists, by
 * default without asking, or in a modeless dialog after a design was created. In the last case the
 * open design is converted if it is still untouched, and otherwise the command creates another
 * one.
 */
#include "UI/Commands/Documents/New/NewDocumentHandler.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/New/DocumentTypeSelectorDialog.h"
#include "UI/Commands/Documents/New/NewDocumentCommand.h"

namespace Ku {

NewDocumentHandler* NewDocumentHandler::getInstance() {
    static NewDocumentHandler instance;
    return &instance;
}

void NewDocumentHandler::addNewDocCreationInfoObject(std::unique_ptr<BaseDocumentCreationInfo> info) {
    // The handler owns the kinds and never removes one. The plain pointers that `infos` and `info`
    // return therefore stay valid when the vector grows, because only the `unique_ptr`s move.
    if (info)
        infos_.push_back(std::move(info));
}

std::vector<BaseDocumentCreationInfo*> NewDocumentHandler::infos() const {
    std::vector<BaseDocumentCreationInfo*> sorted;
    for (const auto& info : infos_) {
        // Repeated at each call, so that a change of the preferences shows in the next dialog.
        info->initialise();
        sorted.push_back(info.get());
    }
    // Sorts the copy and leaves `infos_` in the order of registration. Kinds with equal ids keep
    // that order.
    std::stable_sort(sorted.begin(), sorted.end(), [](auto* a, auto* b) { return a->getId() < b->getId(); });
    return sorted;
}

BaseDocumentCreationInfo* NewDocumentHandler::info(int id) const {
    // Doesn't initialise the kind. Both callers in this file have called `infos` for their dialog
    // before they look up the answer.
    const auto found =
        std::find_if(infos_.begin(), infos_.end(), [id](const auto& i) { return i->getId() == id; });
    return found != infos_.end() ? found->get() : nullptr;
}

void NewDocumentHandler::setDefaultDocumentCreationArguments(CommandContext& context,
                                                             Ks::IString& commandId) const {
    const auto kinds = infos();
    if (kinds.empty()) {
        // `commandId` isn't touched here, so the command that the caller has put there is executed
        // with the preferred asset type.
        KS_BUG("Nobody has said which kinds of design can be made");
        context.addArgument(
            CommandContext::assetTypeArgumentName(),
            Ks::ToIString(Ks::GeneralOptionGroup::get()->getAssetTypeForSelectedDefaultDocument()->name()));
        return;
    }
    const auto preselected =
        std::find_if(kinds.begin(), kinds.end(), [](auto* kind) { return kind->preselected(); });
    // With the ids 1, 2 and 3, of which 2 and 3 are preselected, this is 2. If none is
    // preselected, it is 1, the lowest id.
    BaseDocumentCreationInfo* const kind = preselected != kinds.end() ? *preselected : kinds.front();
    kind->setCommandArguments(context);
    commandId = kind->getCommandId();
}

bool NewDocumentHandler::setDocumentCreationArguments(CommandContext& context, Ks::IString& commandId) const {
    const int id = DocumentTypeSelectorDialog::show(infos());
    // Ids must be positive, as 0 and below mean that nothing was chosen. A kind without a command
    // counts as no choice too, and the context is then unchanged.
    BaseDocumentCreationInfo* const kind = id > 0 ? info(id) : nullptr;
    if (!kind || kind->getCommandId().empty())
        return false;
    commandId = kind->getCommandId();
    kind->setCommandArguments(context);
    kind->onSelected();
    return true;
}

void NewDocumentHandler::showNonModalPromptIfNeeded() {
    const auto* tests = Ks::Test::TestMgr::get();
    // A return here keeps the flag, so a later call can still ask.
    if (!shouldShowNonModalPrompt_ || Ks::Utility::isBuildMachine() || tests->testing() ||
        tests->inAutoLogin())
        return;
    // Reset before anything else can fail, so the question comes once at most for each time the
    // flag is set.
    shouldShowNonModalPrompt_ = false;
    const AssetSession* const session = SessionMgr::get()->currentAssetSession();
    if (!session)
        return KS_BUG("The new design has no session");

    // Copied as text, because the answer may come much later, when this session is closed or
    // another one is current.
    const Ks::IString assetType = Ks::ToIString(session->asset()->assetTypeIdentifier());
    const auto ask = [assetType] {
        DocumentTypeSelectorDialog::showModeless(getInstance()->infos(), [assetType](int id) {
            if (BaseDocumentCreationInfo* const kind = getInstance()->info(id))
                applyToNewDesign(kind, assetType);
        });
    };
    Ks::Application::get()->urgentTasks()->add(ask, "ShowDocumentTypeSelectorDialogOnStartup");
}

/// Converts the new design to the chosen kind if possible, or else creates a second design.
void NewDocumentHandler::applyToNewDesign(BaseDocumentCreationInfo* kind, const Ks::IString& assetType) {
    AssetSession* const session = SessionMgr::get()->currentAssetSession();
    const Ks::Document* const document = session ? session->asset()->document() : nullptr;
    // A design that a link has opened while the dialog was shown is not new, and must not be converted.
    const bool isFresh = document && Ks::DocumentMgr::get()->isValid(document) && !document->isOnDisk() &&
                         !document->isDirty();
    // The order matters: `updateDocument` changes the design, so it may only be called after both
    // other conditions hold.
    const bool adapted =
        isFresh && kind->getAssetType() == assetType && kind->updateDocument(document, session);

    kind->updatePreferences();
    CommandContext context = CommandContext::activeContext(CommandContext::click);
    kind->setCommandArguments(context);
    // With this argument the command creates nothing and only reports to analytics. Without it,
    // the same call creates the second design.
    if (adapted)
        context.addArgument(CommandContext::trackAnalyticsOnlyName(), L"true");
    NewDocumentCommandEvent event(context);
    CommandEventSource::get()->fireNewDocumentCommandSelected(event);
    CommandDefinitionMgr::get()->executeCommand(kind->getCommandId(), context);
}

}  // namespace Ku

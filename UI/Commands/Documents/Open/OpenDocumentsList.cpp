/*
 * Fills a list control with the open designs and turns a choice in it into a run of the command.
 * Each refresh builds new items from the document manager and passes them to `show`, which gives
 * the control plain pointers and keeps the ownership here. A choice takes the opposite way: the
 * item's key is looked up among the designs that are open at that moment, and the asset session
 * found through it becomes the command's argument.
 */
#include "Platform/Base/OperationContext.h"
#include "Platform/Data/Documents/DistinctNames.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/Open/CurrentlyOpenDocumentsCommand.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

/// The list of open designs. The last opened one is first. Choosing a design activates it.
class CurrentlyOpenDocumentsCmdDefUI : public CommandDefinitionUI, public IListControlHandler {
    KS_INTERFACE("Ku::Commands::CurrentlyOpenDocumentsCmdDefUI", CurrentlyOpenDocumentsCmdDefUI,
                 CommandDefinitionUI)
public:
    explicit CurrentlyOpenDocumentsCmdDefUI(CurrentlyOpenDocumentsCmdDef* definition)
        : definition_(definition) {}

    InputControl* onInputControl() override {
        if (!control_)
            control_.reset(ListControl::make(CurrentlyOpenDocumentsCmdDef::info(), this));
        // The control must exist before this call, because `updateListControl` returns at once
        // without one. A list that was cleared is filled again here.
        if (control_->items().empty())
            updateListControl();
        return control_.get();
    }
    void onUpdateSelectedControl(const CommandContext&) override { updateListControl(); }
    void onClearListControl() override { show({}); }
    void onPrepareList() override { updateListControl(); }
    void onListSelectionChanged(Info* item) override;

private:
    using Items = std::vector<std::unique_ptr<Info>>;
    void updateListControl();
    void show(Items items);

    CurrentlyOpenDocumentsCmdDef* const definition_;
    std::unique_ptr<ListControl> control_;
    // Owns the items to which the control has only plain pointers, so they must live until the
    // control has got others.
    Items items_;
};

namespace {

/// Returns a unique key. Two designs may have the same name, and two versions of one design also have the
/// same identifier.
Ks::IString keyOf(const Ks::Document* document) {
    return std::to_wstring(document->sessionWideID());
}

// Searches the open designs anew, so that the key of a design closed meanwhile gives null and not
// a dangling pointer.
Ks::Document* documentWithKey(const Ks::IString& key) {
    for (Ks::Document* const document : Ks::DocumentMgr::get()->openDocuments()) {
        if (keyOf(document) == key)
            return document;
    }
    return nullptr;
}

}  // namespace

void CurrentlyOpenDocumentsCmdDefUI::updateListControl() {
    if (!control_ || Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationClosing))
        return;
    Items items;
    const DocumentSession* const current = SessionMgr::get()->currentDocumentSession();
    const auto documents = Ks::DocumentMgr::get()->openDocuments();
    if (documents.empty())
        items.push_back(
            std::make_unique<Info>(L"emptyCurrentItems", localizedString("emptyCurrentItems", "Empty")));
    std::vector<const Ks::Document*> listed;
    for (const Ks::Document* const document : documents) {
        if (!document->openedForReference() && !document->isNoUI() && SessionMgr::documentSession(document))
            listed.push_back(document);
    }
    // `names[i]` belongs to `listed[i]`, so filter before this call and change the order only
    // after the loop.
    const auto names = Ks::distinctNames(listed);
    for (std::size_t i = 0; i < listed.size(); ++i) {
        const Ks::Document* const document = listed[i];
        const Ks::IString mark = current && current->document() == document
                                     ? L" " + localizedString("CurrentDocInBracket", "[Current]")
                                     : Ks::IString();
        items.push_back(
            std::make_unique<Info>(keyOf(document), names[i] + mark, document->documentType()->icon()));
    }
    // Designs that the manager returns as A, B, C are listed as C, B, A.
    std::ranges::reverse(items);
    show(std::move(items));
}

void CurrentlyOpenDocumentsCmdDefUI::show(Items items) {
    if (!control_)
        return;
    std::vector<Info*> shown;
    for (const auto& item : items)
        shown.push_back(item.get());
    // The control must get the new pointers before the assignment to `items_` deletes the old
    // items. Moving the vector leaves the items themselves where they are, so the new pointers
    // stay valid.
    control_->items(shown);
    items_ = std::move(items);
}

void CurrentlyOpenDocumentsCmdDefUI::onListSelectionChanged(Info* item) {
    // Read first, since the command rebuilds the list and deletes the item.
    const Ks::Document* const document = item ? documentWithKey(item->key()) : nullptr;
    // Without an item, or with the key of the "Empty" entry, there is no document and hence no
    // session, and nothing is executed.
    AssetSession* const session = document ? SessionMgr::assetSession(document->activeAsset()) : nullptr;
    if (!session)
        return;
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument(CommandContext::assetSessionArgumentName(), session);
    definition_->executeCommand(context);
}

const QScopeGuard registered = CompanionFactory<CurrentlyOpenDocumentsCmdDef>::get()->add(
    [](CurrentlyOpenDocumentsCmdDef* definition) -> Ks::StrongRef<ScCompanionBase> {
        return Ks::makeRef<CurrentlyOpenDocumentsCmdDefUI>(definition);
    });

}  // namespace Ku::Commands

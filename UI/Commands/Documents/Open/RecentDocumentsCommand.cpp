/*
 * Keeps a list control of recently used designs and opens the one the user picks. refresh rebuilds
 * the rows from RecentDocumentMgr and leaves out designs that isGone rejects. It runs when the
 * control is made, when the list is prepared, after clearing, after a hub switch and after some
 * documents close. A design's row has the document path as its key, and this key carries the
 * choice from onListSelectionChanged to open. There a file known to the cloud store goes to
 * openFromProject, and another path goes to the ordinary open command.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/RecentDocumentMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/Open/AttachmentOpening.h"
#include "UI/Commands/Documents/Open/CyclonOpenAttachment.h"
#include "UI/Commands/Documents/Open/OpenDocumentCommand.h"
#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <ranges>

namespace Ku::Commands {

namespace {

// These two keys share one key space with the document paths, and onListSelectionChanged tells the
// rows apart by them.
constexpr wchar_t clearKey[] = L"clearRecentItems";
constexpr wchar_t emptyKey[] = L"emptyRecentItems";
// Counts rows for designs. With the separator and the clear row, a full list has eight rows.
constexpr std::size_t listed = 6;
/// At least as many as the program remembers, since some of them may be gone.
constexpr int kept = 1000;

// Null if the store doesn't know the path, which callers take to mean a local file.
std::unique_ptr<Ks::CloudService::CloudFile> cachedFile(const Ks::IString& path) {
    return Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(path));
}

/// Whether the design is in the trash, or the user can't access it any more, or a configured design takes its
/// place, or its file has left the cache.
bool isGone(const Ks::IString& path) {
    // A file that the store knows is judged by these three tests alone. The trash is asked only
    // about a file that is ready.
    if (const auto file = cachedFile(path))
        return (file->isReady() && isOnlyInTrash(file->lineageUrn)) ||
               Ks::CloudBrowser::whyClosed(*file).isMissing() ||
               Ks::CloudService::CloudFileStore::get()->isBeingConverted(file->lineageUrn);
    // A path below the cache directory that the store doesn't know is a leftover. A path elsewhere
    // counts as present, without a check that the file exists.
    return Ks::FileUtil::isBelow(Ks::toPath(path), Ks::CloudService::CloudFileStore::get()->cacheDirectory());
}

}  // namespace

/// A list of the designs that the user has worked with recently. Choosing a design opens it.
class RecentDocumentsCmdDef : public SimpleCommand,
                              public IListControlHandler,
                              private Ks::DocumentEventSite,
                              private Ks::CloudFileStoreEventSite {
public:
    RecentDocumentsCmdDef()
        : SimpleCommand({.id = "RecentDocumentsCommand",
                         .name = localizedString("RecentDocumentsCommand", "Recent Documents"),
                         .icon = Resources::RecentFile(),
                         .textCommand = {"RecentDocumentsCmd", "<asset_type> Recent Documents", "%s%s"},
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup}}) {
        Ks::DocumentEventSource::get()->subscribe(this);
        Ks::CloudFileStoreEventSource::get()->subscribe(this);
    }

    void onPrepareList() override { refresh(); }
    void onListSelectionChanged(Info* item) override;

protected:
    // Makes the control on the first request and keeps ownership of it. control_ must be set
    // before refresh runs, since refresh returns at once without a control.
    InputControl* onInputControl() override {
        if (!control_) {
            control_.reset(ListControl::make(info(), this));
            refresh();
        }
        return control_.get();
    }

private:
    void refresh();
    void open(const Info& item);
    void openFromProject(const Ks::CloudService::CloudFile& file, CommandContext& context);
    bool isListed(const Ks::IString& path) const;

    void documentClosed(Ks::DocumentEvent& event) override;
    // The switch comes first because refresh reads its documents from the manager.
    void hubSwitched(Ks::CloudFileStoreEvent&) override {
        RecentDocumentMgr::get()->switchRecentDocuments();
        refresh();
    }

    std::unique_ptr<ListControl> control_;
    // Owns the rows. The control gets plain pointers to them, so they must live as long as it
    // shows them.
    std::vector<std::unique_ptr<Info>> items_;
};

// Builds the new rows in a local vector, hands them to the control and then swaps ownership.
// Before the control exists there is nothing to fill, so events that arrive earlier have no effect
// here.
void RecentDocumentsCmdDef::refresh() {
    if (!control_)
        return;
    std::vector<std::unique_ptr<Info>> items;
    // Walks the remembered documents backwards, so the last one returned becomes the top row.
    for (const RecentDocument* document :
         RecentDocumentMgr::get()->recentDocuments(kept) | std::views::reverse) {
        // Counts accepted rows and not visited documents. If 3 of 10 remembered designs are gone,
        // 6 of the other 7 are still listed. Testing this before isGone also spares lookups once
        // the list is full.
        if (items.size() == listed)
            break;
        if (isGone(document->path()))
            continue;
        const std::filesystem::path path = Ks::toPath(document->path());
        // Can be null for an extension without a document type. The row then has no icon.
        const auto* const type = Ks::DocumentMgr::get()->documentType(Ks::ToIString(path.extension()));
        // Shows the present name of a file in a project, since it may have been renamed.
        const auto file = cachedFile(document->path());
        const Ks::IString name = file ? Ks::DesignStates::get()->of(file->lineageUrn).shownName(file->name)
                                      : document->displayName();
        // The path is the key by which the design is opened later. An empty name falls back to the
        // file name, so that the row isn't blank.
        items.push_back(std::make_unique<Info>(document->path(),
                                               name.empty() ? Ks::ToIString(path.filename()) : name,
                                               type ? type->icon() : nullptr));
    }
    // The placeholder stands alone, without a separator or a clear row, and choosing it does
    // nothing.
    if (items.empty()) {
        items.push_back(std::make_unique<Info>(emptyKey, localizedString("emptyRecentItems", "Empty")));
    } else {
        items.push_back(std::make_unique<Info>(ListControl::separatorKey, ListControl::separatorKey));
        items.push_back(
            std::make_unique<Info>(clearKey, localizedString("clearRecentItems", "Clear Recent")));
    }
    std::vector<Info*> shown;
    for (const auto& item : items)
        shown.push_back(item.get());
    control_->items(shown);
    // The old items are deleted only now, since the control has shown them until here.
    items_ = std::move(items);
}

// Compares with the rows as last built, which may be older than the manager's present list.
bool RecentDocumentsCmdDef::isListed(const Ks::IString& path) const {
    return std::any_of(items_.begin(), items_.end(), [&](const auto& item) { return item->key() == path; });
}

void RecentDocumentsCmdDef::onListSelectionChanged(Info* item) {
    // Rows that stand for no action end here, as does the command's own info, which isn't one of
    // the rows.
    if (!item || item == info() || item->key() == emptyKey || item->key() == ListControl::separatorKey)
        return;
    if (item->key() == clearKey) {
        RecentDocumentMgr::get()->clearRecent();
        // Without this the control would go on showing the rows from before the clearing.
        return refresh();
    }
    // Copied, since opening may refresh the list and so delete the item.
    open(Info(*item));
}

// Opens a design that the store knows: by its lineage if it is ready, otherwise from its local
// file, which is fetched again if it is missing.
void RecentDocumentsCmdDef::openFromProject(const Ks::CloudService::CloudFile& file,
                                            CommandContext& context) {
    if (file.isReady()) {
        context.addArgument(CyclonOpenAttachmentCmdDef::fileUri(), Ks::ToIString(file.lineageUrn));
        context.addArgument("extUrn", Ks::ToIString(file.lineageUrn));
        CommandDefinitionMgr::get()->executeCommand(CyclonOpenAttachmentCmdDef::info()->key(), context);
        return;
    }
    // The design hasn't arrived in its project yet, so its local file is opened.
    Ks::Status status;
    // Selects the overload of exists that doesn't throw. An error then counts as a missing file
    // and leads to fetchAgain.
    std::error_code ignored;
    // The fetch is tried only if the local file isn't there, because the second operand is skipped
    // otherwise.
    if (std::filesystem::exists(file.localPath, ignored) ||
        Ks::CloudService::CloudFileStore::get()->fetchAgain(file.localPath)) {
        OpenDocumentUtil::openDocument(Ks::ToIString(file.localPath), file.displayName(), status, true,
                                       &context, this);
        return;
    }
    // Reached when the file is neither on the disk nor could be fetched. The path goes through
    // sanitizeName because the text around it contains markup.
    MessageBox box;
    box.title(localizedString("titleOpenLocalCacheFromMRU", "Error accessing file."));
    box.text(localizedString("textOpenLocalCacheFromMRU",
                             "Couldn't access the file. Make sure you're connected to the internet.") +
             L"<br>" + Ks::Strings::sanitizeName(Ks::ToIString(file.localPath)));
    box.addButton(MessageBox::ok);
    box.show();
}

void RecentDocumentsCmdDef::open(const Info& item) {
    const Ks::IString& path = item.key();
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    if (const auto file = cachedFile(path))
        return openFromProject(*file, context);
    // From here on the path is a local file. Opening it needs either offline workflows or the
    // debug environment.
    if (!Ks::CloudOptionGroup::get()->offlineWorkflowsEnabled() &&
        !UIBaseOptionGroupDI::get()->displayDebugEnvironment()) {
        MessageBox::error(localizedString("disableOpenFromMRU", "Opening of local files not supported!"));
        return;
    }
    context.addArgument(CommandContext::pathArgumentName(), path);
    // Passes the shown name along unless it merely repeats the path, ignoring case.
    if (!Ks::Strings::equalIgnoringCase(item.name(), path))
        context.addArgument(OpenDocumentCmdDef::displayNameArgument(), item.name());
    CommandDefinitionMgr::get()->executeCommand(OpenDocumentCmdDef::info()->key(), context);
}

void RecentDocumentsCmdDef::documentClosed(Ks::DocumentEvent& event) {
    using Ks::OperationContext;
    const Ks::Document* const document = event.document();
    // While the program exits, each closing document would otherwise rebuild a list that nobody
    // will see again.
    if (!document || Ks::Test::TestMgr::testing() ||
        OperationContext::isOperationActive(OperationContext::eApplicationExit))
        return;
    // A document that is already listed causes no rebuild, so its row keeps its place until
    // onPrepareList runs. Unsaved documents and those opened as references don't count as recent
    // work.
    if (document->isOnDisk() && !document->openedForReference() && !isListed(document->path()))
        refresh();
}

KU_ADDIN_MEMBER(RecentDocumentsCmdDef);

}  // namespace Ku::Commands

// Renames open designs and cached files after their item was renamed in its project.

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DataReadyEvents.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Dashboard/DashboardEvents.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

using Ks::IString;
using Ks::UniqueString;
using Ks::CloudService::CloudFileStore;

namespace {

/// Renames the document without marking it as changed, since the new name needn't be saved.
void rename(Ks::Document& document, const IString& name) {
    // A document that already has the name is left alone and fires no event, so running the
    // command again for the same rename does no harm.
    if (document.documentName() == name)
        return;
    document.setDocumentNameSilently(name);
    // The event is marked `after` and fired once the new name is set, so a subscriber that reads
    // the document finds the new name.
    Ks::DocumentEvent renamed(&document, Ks::Event::after);
    Ks::DocumentEventSource::get()->fireDocumentRenamed(renamed);
}

// Passes the new name on through a command that is looked up by its id. If no such command is
// registered, the factory name simply stays as it is.
void refreshFactoryName(const IString& lineage, const IString& name) {
    auto* const refresh =
        CommandDefinitionMgr::get()->findCommandDefinitionById(L"RefreshConfigurationFactoryNameCmd");
    if (!refresh)
        return;
    auto context = CommandContext::activeContext(CommandContext::programCode);
    context.postponeToDeferQueue(true);
    context.addArgument(UniqueString::find("factoryLineage"), lineage);
    context.addArgument(UniqueString::find("newFactoryName"), name);
    refresh->executeCommand(context);
}

// Works in a fixed order: first the cached files, then the open documents, then the factory name.
// Earlier versions take their names from the cached files, so those have to be changed before.
void refreshRenamedItem(const CommandContext& context) {
    const IString lineage = context.argumentAsString(UniqueString::find("extUrn"));
    const IString name = context.argumentAsString(UniqueString::find("name"));
    CloudFileStore* const store = CloudFileStore::get();
    // An empty name skips the lookup, so an empty name and an unknown id both end here, before
    // anything is changed.
    const auto record = name.empty() ? nullptr : store->fileById(Ks::ToHString(lineage));
    if (!record)
        return;
    for (const auto& file : store->files(record->lineageUrn))
        store->change(file.localPath, [&](auto& cached) { cached.name = name; });
    for (Ks::Document* document : Ks::DocumentMgr::get()->documentsByLineage(lineage)) {
        // Earlier versions keep the version number in their names.
        const auto file = Ks::EarlierVersions::isEarlierVersion(*document)
                              ? store->fileByPath(Ks::toPath(document->path()))
                              : nullptr;
        // An earlier version whose file isn't in the store gets the plain name.
        rename(*document, file ? file->displayName() : name);
    }
    // Preset to 1 because the argument is optional: the handler below runs the command without it.
    int withFactoryInfo = 1;
    context.argument(UniqueString::find("configFactoryInfo"), CommandContext::intType, withFactoryInfo);
    if (withFactoryInfo && record->isConfiguredDesign)
        refreshFactoryName(lineage, name);
}

/// Renames an open design if the service has stored it under another name, for example because its name was
/// taken meanwhile.
class DataReadyNotificationUIEventHandler : private Ks::DataReadyEventSite {
public:
    DataReadyNotificationUIEventHandler() { Ks::DataReadyEventSource::get()->subscribe(this); }

private:
    void dataReadyNotificationReceived(Ks::DataReadyEvent& event) override {
        const IString lineage = Ks::ToIString(event.getLineageUri());
        // Decides only whether the command is run. Once one document qualifies, the command goes
        // through all open documents of the lineage, including earlier versions.
        const auto isNamedOtherwise = [&](const Ks::Document* document) {
            return document->isCloudTipVersion() && !document->isReadOnlyOnDisk() &&
                   document->documentName() != event.getName();
        };
        // This also returns if no design of the lineage is open, since `none_of` is true for an
        // empty list.
        if (std::ranges::none_of(Ks::DocumentMgr::get()->documentsByLineage(lineage), isNamedOtherwise))
            return;
        CommandContext context(CommandContext::programCode);
        context.addArgument("extUrn", lineage);
        context.addArgument("name", event.getName());
        // Goes through the command instead of calling `rename`, so that the cached files get the
        // new name too.
        CommandDefinitionMgr::get()->executeCommand(L"CyclonRefreshRenamedItemCommand", context);
    }
};

}  // namespace

// Defines the command and also watches the dashboard for names that differ from the cached ones.
class CyclonRefreshRenamedItemCmdDef : public SimpleCommand, private DashboardEventSite {
public:
    CyclonRefreshRenamedItemCmdDef()
        : SimpleCommand({.id = "CyclonRefreshRenamedItemCommand",
                         .name = localizedString("CyclonRefreshRenamedItemCommand", "Refresh renamed file"),
                         .icon = Resources::New(),
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         .scriptable = false,
                         .undisturbing = true,
                         .run = refreshRenamedItem}) {
        DashboardEventSource::get()->subscribe(this);
    }

private:
    /// Applies renames that the application wasn't told about, for example while it was offline.
    void designDataUpdated(DashboardEvent& event) override {
        if (CloudFileStore::get()->isOffline())
            return;
        for (const auto& cached : CloudFileStore::get()->files()) {
            // A file that is still uploading is passed over, as are those of other folders than
            // the one that was updated.
            if (cached.parentFolderUrn != Ks::ToHString(event.folderUrn) || cached.isUploading())
                continue;
            const auto file = Ks::CloudBrowser::Browser::get()->getFileById(cached.lineageUrn);
            // Files that the browser doesn't know are skipped. Equal names cause no request, so
            // repeated updates of an unchanged folder rename nothing.
            if (file && Ks::ToIString(file->name()) != cached.name)
                Ks::CloudBrowser::Aggregator::get()->getUIHelperInterface()->refreshRenamedItem(file->id(),
                                                                                                file->name());
        }
    }

    // Subscribes in its own constructor, so holding it as a member is all that is needed to make
    // it work.
    DataReadyNotificationUIEventHandler dataReady_;
};
KU_ADDIN_MEMBER(CyclonRefreshRenamedItemCmdDef);

}  // namespace Ku::Commands

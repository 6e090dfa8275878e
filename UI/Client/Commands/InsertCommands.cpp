#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/Transaction.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Canvas/TransitionMgr.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Commands/CommandRows.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"

#include <QtCore/QDir>

#include <ranges>
#include <set>

/// Commands for designs in projects: opening them, inserting them, and replacing components by them.
namespace Ku::Commands {

namespace {

using ClientCommands::text;
using Ks::CloudService::CloudFileStore;
using Ks::Comp::ComponentAssetAdapter;
using Ks::Comp::ComponentInstance;

Ks::CloudBrowser::AggregatorUIHelperInterface& picker() {
    return *Ks::CloudBrowser::Aggregator::get()->getUIHelperInterface();
}

bool isModifiable(const CommandContext& context) {
    return context.isModelingAsset();
}

/// The path of the design. A design in a project is downloaded first. Scripts and links can also name its
/// newest version, which means the same, since a new component follows that.
Ks::IString localPath(const Ks::IString& pathOrUrn, Ks::Status& status) {
    if (!Ks::LinkUtility::isLineageURIOrVersionURI(pathOrUrn))
        return pathOrUrn;
    CloudFileStore* const store = CloudFileStore::get();
    const Ks::HString urn = Ks::ToHString(pathOrUrn), lineage = Ks::Store::lineageOf(urn);
    const auto refuse = [&status](const Ks::IString& why) {
        status.addError(text("InsertDownload", "The design can't be downloaded now.") + L" " + why);
        return Ks::IString();
    };
    // A copy of a deleted design may still be on this computer, but other users couldn't load the component.
    const auto state = Ks::DesignStates::get()->ask(lineage);
    if (state.isInTrash() && !store->isOffline())
        return refuse(state.reason());
    Ks::CloudService::awaitNewerWork(lineage, status);
    if (status.isOk() && Ks::LinkUtility::isVersionURI(urn)) {
        const auto last = Ks::CloudService::awaitLastSave(lineage, status);
        // If the project doesn't have the design any more, the download says why.
        if (status.isOk() && !last.versionUrn.empty() && (!last.isInProject() || last.versionUrn != urn))
            status.addError(text("InsertEarlier",
                                 "This isn't the newest version of the design. Insert the design itself, "
                                 "then use Choose Version to show an earlier one."));
    }
    if (status.isError())
        return {};
    std::filesystem::path path;
    Ks::Status why;
    // The progress window tells the user that the command is running, so that he doesn't start it again.
    const bool isWanted =
        Ks::LongWork::run(text("InsertDownloading", "Downloading the design"), [&](Ks::Progress&) {
            auto downloaded = CloudFileStore::cloudError;
            try {
                path = store->downloadLatest(lineage, downloaded);
            } catch (const std::runtime_error&) {
                path.clear();
            }
            why = CloudFileStore::whyNotDownloaded();
        });
    if (!isWanted) {
        status += Ks::LongWork::cancelled();
        return {};
    }
    return path.empty() ? refuse(why.toString()) : Ks::ToIString(path);
}

/// Returns the lineage of a design. For a configuration, returns that of its configured design, since both
/// contain the same components.
Ks::HString designOf(const Ks::Document& document) {
    const Ks::HString configured = Ks::Store::configuredDesignOf(Ks::ToHString(document.parentFolderUrn()));
    return configured.empty() ? Ks::ToHString(document.lineageUrl()) : configured;
}

/// Whether a design contains any version of another one or geometry from it, at any depth. Open designs can
/// have changes that their projects lack, so these are asked only about the others. With `orDid`, the last
/// saves count too, since the user can go back to them.
bool shows(const Ks::Document& design, const Ks::Document& wanted, bool orDid) {
    const Ks::HString lineage = designOf(wanted);
    const auto isStoredWith = [&](const Ks::IString& urn) {
        return Ks::LinkedDesigns::isMadeOf(Ks::ToHString(urn), lineage);
    };
    std::set<const Ks::Document*> seen;
    for (std::vector next{&design}; !next.empty();) {
        const Ks::Document* const each = next.back();
        next.pop_back();
        if (!seen.insert(each).second)
            continue;
        if (each == &wanted || (!lineage.empty() && designOf(*each) == lineage) ||
            (Ks::EarlierVersions::isOutdated(*each) && isStoredWith(each->lineageId())))
            return true;
        auto links = orDid && each->isDirty() ? Ks::LinkMgr::readLinksFromDisk(each->path())
                                              : std::vector<std::shared_ptr<Ks::LinkInfo>>();
        std::ranges::copy(each->linkMgr()->allLinkInfos() | std::views::values, std::back_inserter(links));
        for (const auto& link : links) {
            if (const Ks::Document* const component = link->toDocument())
                next.push_back(component);
            else if (isStoredWith(link->lineageId()))
                return true;
        }
    }
    return false;
}

void tellOlderInserted(const Ks::Document& component, const Ks::Status& why, Ks::Status& status) {
    // Nobody reads the message while a script runs.
    if (Ks::TextCommandMgr::get()->runningTextCmds())
        status.addWarning(Ks::DesignStates::get()->shownName(component) + L": " + why.toString());
    const Ks::IString what =
        (boost::wformat(text("InsertedOlder", "<b>%1%</b> was inserted without the newest changes.")) %
         Ks::Strings::sanitizeName(Ks::DesignStates::get()->shownName(component)))
            .str();
    MessageManager::get()->addMessage(Message::make(what + L" " + Ks::Strings::sanitizeName(why.toString()),
                                                    L"inserted_older", MessageBox::warningIcon));
}

/// The row that a configured design in a project shows now; null for other designs.
const Ks::Entity* shownRow(const Ks::Document* design) {
    const auto* const table = Ks::ConfigurationTable::of(design);
    return table && design->isCloud() && design->isConfiguredDesign() ? table->activeRow() : nullptr;
}

/// Returns the lineage of the row's configuration; empty, with an error, if the project doesn't have it yet.
Ks::HString configurationOf(const Ks::Document& design, const Ks::Entity* row, Ks::Status& status) {
    const Ks::HString lineage = Ks::ToHString(design.lineageId()), key = Ks::ConfigurationTable::keyOf(row);
    const Ks::IString name = row->name();
    Ks::CloudService::awaitLastSave(lineage, status);
    const auto members = Ks::Store::configurationsOf(lineage);
    if (const auto member = members.find(key); status.isOk() && member != members.end())
        return member->second.id;
    if (status.isOk())
        status.addError(
            (boost::wformat(text("InsertNewRow", "The configuration %1% is not in the project yet. %2%")) %
             name % Ks::CloudService::whatProjectLacks(lineage))
                .str());
    return {};
}

/// Opens a design that will be a component of `into`. When editing in place, `into` is the edited design.
Ks::Document* openComponent(const CommandContext& context, const Ks::IString& pathOrUrn, Ks::Document* into,
                            Ks::Status& status) {
    const Ks::StrongRef<Ks::Document> kept = into;
    const auto isLeft = [&] { return !into->isOpen() || !SessionMgr::assetSession(context.asset()); };
    const Ks::IString path = localPath(pathOrUrn, status);
    // The user may have signed out during the download, which closes the design.
    if (path.empty() || isLeft())
        return nullptr;
    // If another design shows an older version of the component, both show the newest one from now on.
    const Ks::Document* const shown = Ks::DocumentMgr::get()->document(path);
    Ks::Status whyOlder;
    if (shown && shown != into && Ks::EarlierVersions::isOutdated(*shown)) {
        if (const auto item = Ks::LocalService::get()->item(Ks::ToHString(shown->lineageId())))
            Ks::EarlierVersions::openForReference(item->tipVersionId(), whyOlder);
        if (Ks::LongWork::wasCancelled(whyOlder))
            status += whyOlder;
        if (status.isError() || isLeft())
            return nullptr;
    }
    const bool wasOpen = Ks::DocumentMgr::get()->document(path);
    Ks::Document* const component = Ks::DocumentMgr::get()->open(path, true, into->isNoGraphics(), status);
    const bool isOnlyForThis = component && !wasOpen && component->isNoUI();
    if (isOnlyForThis)
        component->openedForReference(true);
    // `open` downloads a damaged copy again. The user may have closed the edited design meanwhile.
    if (component && isLeft()) {
        if (isOnlyForThis)
            component->close();
        return nullptr;
    }
    if (component && component->findAsset(Ks::drawingAssetType)) {
        if (isOnlyForThis)
            component->close();
        status.addError(text("InsertDrawing", "Drawings can't be inserted into designs."));
        return nullptr;
    }
    // The assembly gets the configuration, so that it keeps this one when another row is activated.
    if (const Ks::Entity* const row = shownRow(component)) {
        const Ks::StrongRef<Ks::Document> design = component;
        const Ks::HString configuration = configurationOf(*design, row, status);
        const Ks::IString lacks = Ks::CloudService::whatProjectLacks(Ks::ToHString(design->lineageId()));
        if (isOnlyForThis)
            design->close();
        Ks::Document* const inserted =
            configuration.empty() || isLeft()
                ? nullptr
                : openComponent(context, Ks::ToIString(configuration), into, status);
        if (inserted && !lacks.empty())
            tellOlderInserted(*inserted, Ks::StatusCode::makeError(lacks), status);
        return inserted;
    }
    // There is only one link to each design. If it belongs to derived bodies, it can't show a component.
    const auto link = component ? into->linkMgr()->linkTo(component->lineageId()) : nullptr;
    if (link && link->linkType() == Ks::LinkInfo::derived) {
        status.addError(
            text("InsertDerived",
                 "The open design is derived from this one, and can't have it as a component too."));
        return nullptr;
    }
    if (!component || !shows(*component, *into, true)) {
        if (const Ks::IString lost =
                component ? Ks::CloudService::lostWork(Ks::ToHString(component->lineageId())) : Ks::IString();
            !lost.empty())
            whyOlder.addError(lost);
        if (component && whyOlder.isError())
            tellOlderInserted(*component, whyOlder, status);
        return component;
    }
    const Ks::IString circle =
        shows(*component, *into, false)
            ? text("InsertCircle", "This design contains %1%, and can't be inserted into it.")
            : text("InsertFormerCircle",
                   "This design contained %1% when it was last saved. Save it before you insert it.");
    const bool isSame =
        component == into || (!into->lineageUrl().empty() && designOf(*component) == designOf(*into));
    status.addError(isSame ? text("InsertItself", "A design can't be inserted into itself.")
                           : (boost::wformat(circle) % Ks::EarlierVersions::designName(*into)).str());
    return nullptr;
}

// ---- the commands

/// If the arguments have a folder, the dialog offers it besides the projects.
void openDesign(const CommandContext& arguments, Ks::Status& status) {
    constexpr int open = 0, openLocal = 2;
    const Ks::IString folder = arguments.argumentAsString(CommandContext::pathArgumentName());
    bool localChosen = false;
    Ks::HString projectId;
    const auto file = picker().selectFileInProject(
        folder.empty() ? open : openLocal, text("OpenTitle", "Open"), "*", {}, localChosen, projectId,
        {folder, QDir(Ks::toQString(folder)).dirName().toStdWString()}, {});
    auto* const definitions = CommandDefinitionMgr::get();
    if (localChosen) {
        status += definitions->executeCommand(L"OpenDocumentCommand",
                                              CommandContext::activeContext(CommandContext::menu));
    } else if (file) {
        CommandContext context = CommandContext::activeContext(CommandContext::menu);
        context.addArgument("fileUri", Ks::ToIString(file->id()));
        status += definitions->executeCommand(L"CyclonOpenAttachmentCommand", context);
    } else {
        status += Ks::LongWork::cancelled();
    }
}

/// Whether other designs can be inserted into the edited one. A part can't contain any.
bool takesDesigns(const CommandContext& context) {
    constexpr int part = 1;
    const auto* const settings =
        Ks::CommonData::CommonDataAssetSettings::of(Ks::EIPMgr::get()->editedAsset(context.asset()));
    return isModifiable(context) && settings && settings->DesignSubType() != part;
}

/// An object that is this many times smaller or larger than the view can easily be overlooked.
constexpr double findable = 200;
/// A new component that is more than this many times larger than the view would fill it, or surround the
/// camera.
constexpr double coverable = 4;

/// Whether a component is visible in the view at a reasonable size.
bool isSeen(const GraphicsView& view, const Ks::BBox& component) {
    const Ks::Scene::CameraParameters& camera = view.camera()->parameters();
    const DrGeVector3d way = component.midPt() - camera.position;
    const double size = component.diameter(), depth = way.dotProduct(camera.direction());
    // The camera's extents are those of the shorter side of the picture.
    const auto extentAt = [&](double distance) {
        return camera.extentsWidth *
               (camera.projection == Ks::Scene::EProjection::perspective ? std::max(distance, 0.0) : 1);
    };
    const auto isBeside = [&](const DrGeVector3d& axis, double side) {
        return std::abs(way.dotProduct(axis)) > (extentAt(depth) * std::max(1.0, side) + size) / 2;
    };
    const double usual = extentAt(camera.position.distanceTo(camera.target));
    return depth > -size / 2 && !isBeside(camera.right(), view.aspect()) &&
           !isBeside(camera.upright(), 1 / view.aspect()) && size < usual * coverable &&
           usual < size * findable;
}

/// Changes the camera if a new component isn't visible: it shows the whole design or, if the component would
/// be too small then, the component with its surroundings.
void showInserted(GraphicsView& view, const ComponentInstance& inserted, const Ks::Comp::Component& root) {
    Ks::BBox component = inserted.bounds();
    if (component.isEmpty() || isSeen(view, component))
        return;
    const Ks::BBox design = root.bounds();
    const bool vanishes = component.diameter() * findable < design.diameter();
    component.scale(5);
    changeCamera(view, [&](Ks::Scene::Camera& camera, Ks::Scene::ViewFragment&) {
        camera.fit(vanishes ? component : design, view.aspect());
    });
}

/// Inserts another design into the edited one. The component shows the newest version until the user chooses
/// another one.
void insertDesign(const CommandContext& context, Ks::Status& status) {
    Ks::Asset* const asset = Ks::EIPMgr::get()->editedAsset(context.asset());
    Ks::Comp::Component* const root = Ks::Comp::rootComponentOf(asset);
    if (!root)
        return status.addError(
            text("InsertInto", "Open the design into which the other one is to be inserted."));
    // Checked here too, since pages and drags start this command even if a drawing is active.
    if (!isModifiable(context))
        return status.addError(text("InsertIntoDesign", "Designs can only be inserted into other designs."));
    if (!takesDesigns(context))
        return status.addError(text("InsertIntoPart",
                                    "A single part can't contain other designs. In the part's own tab, "
                                    "choose Convert to Assembly on the toolbar first."));
    // A sample can't be saved, so the user has to insert the design into a copy of it.
    if (asset->document()->isReadOnly(Ks::ROType::sample))
        return status.addError(text("InsertIntoSample",
                                    "The open design is a sample. Copy it in the data panel while you are "
                                    "online, then insert into the copy."));
    Ks::IString design = context.argumentAsString("DashboardImportFile");
    if (design.empty())
        design = context.argumentAsString(CommandContext::pathArgumentName());
    if (design.empty()) {
        constexpr int insertDocument = 6;
        const auto file =
            picker().selectFile(text("InsertTitle", "Insert Design"), "v3d", {}, insertDocument);
        if (!file) {
            status += Ks::LongWork::cancelled();
            return CommandTranscript::drop();
        }
        design = Ks::ToIString(file->id());
        CommandTranscript::addArgument(CommandContext::pathArgumentName(), design);
    }
    Ks::Document* const other = openComponent(context, design, asset->document(), status);
    if (!other)
        return;
    const bool wasEmpty = root->instances().empty() && root->bodies().empty();
    const Ks::IString name =
        (boost::wformat(text("InsertNamed", "Insert %1%")) % Ks::EarlierVersions::designName(*other)).str();
    Ks::TransactionScope step(asset->transactionMgr(), name, L"VeltraImportCommand");
    auto* const inserted =
        Ks::query<ComponentAssetAdapter>(asset->adapter())->insert(other, root, DrGeMatrix3d());
    step.commit();
    // The next keys apply to the design, not to the list from which the component was dragged.
    if (auto* const canvas = SceneUtilities::getActiveGraphicsCanvas())
        canvas->setFocus();
    auto* const view = ActiveAssetUtilsUI::graphicsView(context.assetSession());
    // The camera of an empty design doesn't suit the size of the component.
    if (view && wasEmpty)
        view->navora().goHome();
    else if (view && asset == context.asset()) {
        showInserted(*view, *inserted, *root);
        // Selects the new component, since it may lie within the others and the user usually moves it next.
        Ks::SelectionSet* const selection = context.assetSession()->selectionManager()->selectionSet();
        selection->clear();
        selection->add(Ks::LogicalSelection::make(Ks::ObjectPath(inserted)));
    }
}

ComponentInstance* selectedComponent() {
    ComponentInstance* const instance =
        Ks::Comp::selectedComponent(SelectionMgr::activeSessionSelectionSet());
    return instance && !instance->isRootComponentInstance() ? instance : nullptr;
}

bool canReplace(const CommandContext& context) {
    const ComponentInstance* const instance = isModifiable(context) ? selectedComponent() : nullptr;
    return instance && instance->asset() == Ks::EIPMgr::get()->editedAsset(context.asset());
}

/// Replaces the selected component by another design. If the user wants it, or the argument
/// "ReplaceAllInstances" is 1, all other components of the same design are replaced too.
void replaceComponent(const CommandContext& context, Ks::Status& status) {
    ComponentInstance* const instance = selectedComponent();
    Ks::Asset* const asset = Ks::EIPMgr::get()->editedAsset(context.asset());
    if (!instance || instance->asset() != asset)
        return status.addError(text("ReplaceWhat", "Select the component that is to be replaced."));
    const auto former = instance->linkInfo();
    Ks::IString design = context.argumentAsString(CommandContext::pathArgumentName());
    bool all = context.argumentAsString("ReplaceAllInstances") == L"1";
    if (design.empty()) {
        const auto file =
            picker().selectReplacementFile(text("ReplaceTitle", "Replace Component"), "v3d",
                                           former ? Ks::ToHString(former->lineageId()) : "", {}, all);
        if (!file) {
            status += Ks::LongWork::cancelled();
            return CommandTranscript::drop();
        }
        design = Ks::ToIString(file->id());
        CommandTranscript::addArgument(CommandContext::pathArgumentName(), design);
        CommandTranscript::addArgument("ReplaceAllInstances", all ? L"1" : L"0");
    }
    const auto id = instance->id();
    Ks::Document* const other = openComponent(context, design, asset->document(), status);
    // The component may have been deleted meanwhile.
    if (!other || !asset->entities().contains(id))
        return;
    Ks::TransactionScope step(asset->transactionMgr(), text("ReplaceComponent", "Replace Component"),
                              L"ReplaceComponentCommand");
    Ks::LinkMgr* const links = asset->document()->linkMgr();
    // Otherwise the link would keep the earlier version that the user had chosen, and nothing would change.
    if (former && Ks::EarlierVersions::isPinned(*former) && former->lineageId() == other->lineageId() &&
        former->name() == Ks::LinkMgr::getLinkName(other))
        links->removeLink(former->name());
    const Ks::IString link = links->addLink(other)->name();
    const Ks::Comp::Component* const replaced = instance->targetComponent();
    const Ks::IString formerLink = instance->xAssetLinkName();
    for (const auto& [id, entity] : asset->entities()) {
        auto* const each = Ks::query<ComponentInstance>(entity.get());
        // All components whose designs are missing have the same null component, so the link is compared too.
        const bool isAlike =
            each && each->xAssetLinkName() == formerLink && each->targetComponent() == replaced;
        if (each != instance && !(all && isAlike))
            continue;
        if (const auto* const holder = Ks::query<Ks::Comp::Component>(each->parent()))
            each->name(Ks::Comp::numberedName(Ks::EarlierVersions::designName(*other), *holder, each));
        each->target(nullptr);
        each->xAssetLinkName(link);
    }
    step.commit();
}

const Ks::Initializer makeCommands([] {
    ClientCommands::make({
        {"OpenDesignCommand", "Open...", L"Open", nullptr, openDesign, false, "Ctrl+O"},
        {"VeltraImportCommand", "Insert into Current Design", L"Insert", takesDesigns, insertDesign, true},
        {"ReplaceComponentCommand", "Replace Component", L"Replace", canReplace, replaceComponent, true},
    });
    // Not recorded, since it starts another command with the user's choice, which is recorded instead.
    CommandDefinitionMgr::get()->findCommandDefinitionById(L"OpenDesignCommand")->scriptable(false);
});

}  // namespace
}  // namespace Ku::Commands

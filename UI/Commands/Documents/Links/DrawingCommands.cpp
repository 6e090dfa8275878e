#include "Platform/Base/LongWork.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/JobManager.h"
#include "UI/Client/Commands/CloseDocumentCommand.h"
#include "UI/Client/Sessions/DocumentSession.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtCore/QTimer>

/// Commands that create drawings. A drawing shows one saved version of a design.
namespace Ku::Commands {

namespace {

using Ks::JobManager::Job;
using Ks::LinkedDesigns::Drawing;

constexpr char automatedFlag[] = "IsAutomatedDrawing";

Ks::IString argument(const CommandContext& context, const char* name) {
    return context.argumentAsString(Ks::UniqueString::find(name, true));
}

/// The owner of all running automations. It is destroyed together with the add-in, whose code they need.
QObject* automations() {
    static QObject owner;
    return &owner;
}

/// A job that adds the views to the sheet one by one, and the rest at once when the drawing is saved or
/// backed up. In a script it adds all at once, since the next line may need them. Cancelling the job
/// closes the drawing, and closing the drawing cancels the job.
class Automation : public QTimer,
                   private Ks::DocumentEventSite,
                   private Ks::AssetEventSite,
                   private Ks::AutoSaveEventSite {
public:
    Automation(Ks::Document* document, Drawing drawing)
        : QTimer(automations()), document_(document), drawing_(std::move(drawing)) {
        const Ks::JSONNode description("{}");
        description["name"] = document->displayName();
        description["status"] = "processing";
        description["canCancel"] = true;
        job_ = std::make_shared<Job>(Job::drawingAutomation, Ks::Store::newId(), description);
        job_->onCancel = [document = document_] {
            if (document)
                CloseDocumentCmd::closeAndShowNeighbour(document.get());
            return Ks::Status();
        };
        Ks::JobManager::Manager::get()->add(job_);
        Ks::DocumentEventSource::get()->subscribe(this);
        Ks::AssetEventSource::get()->subscribe(this);
        Ks::AutoSaveEventSource::get()->subscribe(this);
        document->setCustomFlag(automatedFlag, "true");
        callOnTimeout(this, [this] { show(shown_ + 1); });
        start(1000);
        if (Ks::TextCommandMgr::isScript())
            finish(document);
    }

private:
    /// Ends the job together with the drawing, so that a user who quits the program isn't also asked about
    /// the running job.
    void documentClosed(Ks::DocumentEvent& event) override {
        if (event.document() == document_.get() && !job_->complete())
            end("cancelled");
    }

    void assetSaving(Ks::AssetEvent& event) override { finish(event.asset()->document()); }
    void autoSaveStarted(Ks::AutoSaveEvent& event) override { finish(event.document.get()); }
    void finish(const Ks::Document* stored) {
        if (stored == document_.get() && !job_->complete())
            show(int(drawing_.views.size()));
    }

    void show(int count) {
        const auto first = drawing_.views.begin();
        const int all = int(drawing_.views.size());
        const auto link = document_->linkMgr()->linkInfo(drawing_.link->name());
        // If the drawing was updated meanwhile, it has a new link, and already shows all views of that.
        const bool isUpdated = link != drawing_.link;
        shown_ = isUpdated ? all : count;
        if (!isUpdated)
            Ks::LinkedGeometry::showViews(*document_.get(), link->name(), {first, first + shown_});
        document_->transactionMgr()->trimUndo();
        job_->update([&](const Ks::JSONRef& job) { job["progress"] = 100 * shown_ / all; });
        if (shown_ < all)
            return;
        document_->setCustomFlag(automatedFlag, {});
        end("complete");
    }

    void end(const char* status) {
        job_->update([&](const Ks::JSONRef& job) {
            job["status"] = status;
            job["canCancel"] = false;
        });
        stop();
        deleteLater();
    }

    const Ks::PassiveRef<Ks::Document> document_;
    const Drawing drawing_;
    std::shared_ptr<Job> job_;
    int shown_ = 0;
};

/// A drawing that an earlier version of the program has saved during its job still has the flag of a running
/// job. Removes the flag when the drawing is opened, since the job doesn't continue.
struct EndedAutomations : Ks::DocumentEventSite {
    EndedAutomations() { Ks::DocumentEventSource::get()->subscribe(this); }
    void documentFullyOpened(Ks::DocumentEvent& event) override {
        event.document()->setCustomFlag(automatedFlag, {});
    }
};
const EndedAutomations endedAutomations;

/// Tells the user how to save the changes, which a drawing would not show.
Ks::IString askForSave(const Ks::Document& design) {
    if (Ks::EIPMgr::get()->isEditInPlaceSessionActive(&design))
        return localizedString(
            "DrawingNeedsEndOfEditing",
            "A drawing shows what was saved. Finish Edit in Place, then save your changes.");
    if (design.isDirty() && design.isReadOnly())
        return localizedString(
            "DrawingNeedsCopy",
            "A drawing shows what was saved. This design is read-only, so use Save As first.");
    return localizedString("DrawingNeedsChangesSaved",
                           "A drawing shows what was saved. Save your changes first.");
}

/// Returns the version given as an argument, or else the saved version of the active design, with the
/// components that it `shows`. Waits up to ten seconds for each upload of the design and its components, and
/// then adds an error to the status.
Ks::HString versionToDraw(const CommandContext& context, Ks::Store::Composition& shows, Ks::Status& status) {
    if (const Ks::IString named = argument(context, "versionUrn"); !named.empty())
        return Ks::ToHString(named);
    Ks::Document* const design = context.asset() ? context.asset()->document() : nullptr;
    if (!design || !design->isCloud()) {
        // Save As would put a design that is a file on this computer into another such file.
        status.addError(localizedString("DrawingNeedsSave",
                                        "A drawing shows what was saved in a project. Choose Save Here in "
                                        "the data panel first."));
        return {};
    }
    if (design->isDirty() || Ks::UnsavedWork(design).canBeSaved()) {
        status.addError(askForSave(*design));
        return {};
    }
    std::vector<Ks::StrongRef<Ks::Document>> shown;
    for (Ks::Document* const component : Ks::Utility::getTopologicallySortedChildren(design)) {
        if (component->isCloud())
            shown.emplace_back(component);
    }
    shown.emplace_back(design);
    Ks::HString version;
    const Ks::LongWork::Series uploads(localizedString("WaitingForUpload", "Waiting for the upload"));
    for (const auto& each : shown) {
        version = Ks::LinkedDesigns::savedVersion(*each, &status);
        if (version.empty())
            return {};
    }
    if (!Ks::EarlierVersions::isEarlierVersion(*design))
        status += Ks::LinkedDesigns::checkIsStored(Ks::ToHString(design->lineageId()));
    shows = Ks::EarlierVersions::compositionIn(*design);
    return version;
}

void newDrawing(const CommandContext& context, Ks::Status& status, bool automated) {
    Ks::Store::Composition shown;
    const Ks::HString version = versionToDraw(context, shown, status);
    Drawing drawing;
    if (status.isOk())
        status += Ks::LinkedDesigns::draw(version, drawing, shown);
    if (status.isError())
        return;
    Ks::AssetType* const type = Ks::AssetSDK::assetType(Ks::drawingAssetType);
    const auto document =
        Ks::DesignFile::makeNew(Ks::DocumentMgr::get()->documentType(type->defaultDocType()), type);
    document->setDocumentNameSilently(
        localizedString("DrawingOfDesign", "%1% Drawing",
                        drawing.link->attributeValue(Ks::LinkUtility::DocDisplayNameAttribute)));
    document->linkMgr()->addLink(drawing.link);
    if (!automated)
        Ks::LinkedGeometry::showViews(*document, drawing.link->name(), drawing.views);
    Ks::DocumentMgr::get()->addNew(document);
    if (DocumentSession* const session = SessionMgr::documentSession(document.get()))
        session->activateDocument();
    if (automated)
        new Automation(document.get(), std::move(drawing));
}

CommandDeclaration drawingCommand(const char* id, const char* name, const char* textCommand, bool automated) {
    return {.id = id,
            .name = localizedString(id, name),
            .icon = Resources::CreateFromDesign(),
            .textCommand = {textCommand, "Make a drawing of the active design."},
            .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
            .requiresConnection = true,
            .applies =
                [](const CommandContext& context) {
                    return !argument(context, "versionUrn").empty() ||
                           (context.asset() && context.asset()->assetTypeIdentifier() == Ks::veltraAssetType);
                },
            .run = [automated](const CommandContext& context,
                               Ks::Status& status) { newDrawing(context, status, automated); }};
}

const SimpleCommands commands{
    {"NewDrawingFromDesignCmdDef",
     [] {
         return drawingCommand("NewDrawingFromDesignCommand", "Drawing", "NewDrawingFromDesignCmd", false);
     }},
    {"AutomatedDrawingCmdDef", [] {
         return drawingCommand("AutomatedDrawingCommand", "Automated Drawing", "AutomatedDrawingCmd", true);
     }}};

}  // namespace
}  // namespace Ku::Commands

/*
 * Saves the sheet of a drawing as a new template, or saves an open template again. The text
 * command picks the document and decides which of the two is wanted, then `saveDocumentTemplate`
 * either creates a new document in a place the user chooses or hands the open one to
 * `saveDocument`. The `document` reference is both input and output: it moves to the new template
 * only after its cloud item exists, so after a failure the caller still holds the original.
 */
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "UI/Client/Dialogs/LabelDescriptionDialog.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Sessions/DocumentSession.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/CommandRun.h"
#include "UI/Commands/Support/Localized.h"

/// Drawing templates. They contain the sheet of a drawing without its views.
namespace Ku::Commands::Utils {

namespace {

using OpCode = DocumentUtils::OpCode;

// Used both to create templates and to recognize them. If the two differed, the text command would
// take a saved template for an ordinary drawing and make a new one each time.
constexpr char templateType[] = "VeltraDrawingTemplateDocType";

// Asks for the place before it creates anything, so a cancelled dialog leaves no document to clean
// up.
OpCode querySaveNewDocumentTemplate(DocumentTemplateCreator& creator, Ks::Document*& document,
                                    Ks::Status& status, const Ks::IString& fileName,
                                    const Ks::IString& description) {
    // Keeps a reference to the original for the whole call, even after `document` points to the
    // template.
    const Ks::StrongRef<Ks::Document> original = document;
    CloudPlace place;
    place.name = fileName.empty() ? document->displayName() : fileName;
    place.relatedLocation = document->parentFolderUrn();
    // A replay that supplies a name needs no dialog. A name alone isn't enough: outside a replay,
    // `show` is still true.
    place.show = fileName.empty() || !Ks::TranscriptMgr::get()->replaying();
    const int answer = SaveFileDialog::getFileNameAndProject(place);
    if (answer == SaveFileDialog::notPossible)
        notifyNoPlace(L"docutility_projectlistoffline", L"docutility_projectlistoffline");
    // Also handles `notPossible`, which ends as `keepOpen` once the notice above has been given.
    if (answer != SaveFileDialog::confirmed)
        return answer == SaveFileDialog::dontSave ? OpCode::dontSave : OpCode::keepOpen;
    const Ks::StrongRef<Ks::Document> made = creator.createTemplate(document);
    if (!made) {
        MessageManager::get()->addMessage(Message::make(
            localizedString("FailToCreateDrawingTemplate",
                            "Sorry, it fails to create drawing template, please try again later!"),
            L"docutility_templatecreationfailed", 2));
        return OpCode::keepOpen;
    }
    if (!createCloudItemInFolder(
            {.document = made.get(), .name = place.name, .folder = place.folder, .description = description},
            status)) {
        // The new document is already open at this point, so it must be closed here. `document`
        // hasn't been changed yet.
        made->close();
        return OpCode::keepOpen;
    }
    document = made.get();
    DocumentUtils::updateLinks(document);
    return OpCode::done;
}

// Copies the sketches of the sheet and nothing else, which is how the views of the drawing stay
// out of the template.
class SheetOfDrawing : public DocumentTemplateCreator {
    Ks::Document* createTemplate(Ks::Document* current) override {
        const Ks::Comp::Component* const from =
            Ks::Comp::rootComponentOf(current->findAsset(Ks::drawingAssetType));
        if (!from)
            return nullptr;
        const auto made = Ks::DesignFile::makeNew(Ks::DocumentMgr::get()->documentType(templateType),
                                                  Ks::AssetSDK::assetType(Ks::drawingAssetType));
        Ks::Asset* const asset = made->activeAsset();
        Ks::Comp::Component* const sheet = Ks::Comp::rootComponentOf(asset);
        // Removes what a new document brings along, so that the sheet holds just the copied
        // sketches.
        for (Ks::Entity* plain : sheet->children())
            asset->remove(plain);
        for (const auto* sketch : from->children<Ks::Geometry::Sketch>()) {
            // A sketch with a `link` is skipped. Of the others, the name and the curves are taken
            // over, no further attributes.
            if (sketch->get<Ks::HString>("link").empty())
                asset->create<Ks::Geometry::Sketch>(sheet, sketch->name())->curves(sketch->curves());
        }
        return Ks::DocumentMgr::get()->addNew(made);
    }
};

const Ks::TextCommandFunction saveTemplate(
    "Document", "SaveDrawingTemplate",
    "Saves the current drawing's sheet as a template, or the current template.",
    "Document.SaveDrawingTemplate [name] [description]",
    [](const Ks::TextCommandParameters& parameters) -> Ks::TextCommandResult {
        Ks::IString error;
        Ks::Document* document = Ks::Utility::getDefaultDocument(error);
        if (!document)
            return {1, error};
        // Without a name, an open template is saved in place. With a name, or from an ordinary
        // drawing, a new template is made.
        const bool isNew = !parameters[0].empty() || document->documentType()->identifier() != templateType;
        SheetOfDrawing creator;
        Ks::Status status;
        // `document` may be another one after this call, and the lines below rely on that.
        // `dontSave` counts as not saved, too.
        if (DocumentUtils::saveDocumentTemplate(creator, document, status, parameters[0], isNew,
                                                parameters[1]) != OpCode::done)
            return {1, L"The template was not saved. " + status.toString()};
        // Shows the template to the user, since it is the current document now.
        if (DocumentSession* const session = SessionMgr::documentSession(document))
            session->activateDocument();
        return documentResult(document);
    });

}  // namespace

OpCode DocumentUtils::saveDocumentTemplate(DocumentTemplateCreator& creator, Ks::Document*& document,
                                           Ks::Status& status, const Ks::IString& fileName, bool saveAs,
                                           Ks::IString description) {
    if (!document)
        return OpCode::keepOpen;
    // A template without a path has no place to be saved in, so it takes the way of a new one even
    // if `saveAs` is false.
    if (saveAs || document->path().empty())
        return querySaveNewDocumentTemplate(creator, document, status, fileName, description);
    // Must come before the dialog: the text fills the description, and so nobody is asked while
    // offline.
    if (description.empty() && isOffline())
        description = localizedString("UserSavedDescriptionOffline", "Updated From Offline Mode");
    if (description.empty() &&
        !LabelDescriptionDialog::getDescriptionForLabel(description, defaultDescriptionText(), {}))
        return OpCode::keepOpen;
    // The user may confirm an empty text. The marker then selects the default text, whereas an
    // empty description would make `saveDocument` ask again.
    if (description.empty())
        description = defaultDescription;
    return saveDocument(document, status, {.description = description});
}

}  // namespace Ku::Commands::Utils

#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/Collaboration.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/MissingXRefDIUtil.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Sessions/RecentDocumentMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QScopedValueRollback>

#include <boost/format.hpp>
#include <boost/uuid/uuid_io.hpp>

using Ks::MissingXRefUtil::missingLinks;
using Ku::CommandContext;
using Ku::Message;
using Ku::MessageBox;
using Ku::MessageManager;
using Ku::SessionMgr;
using Ku::Commands::localizedString;

namespace OpenDocumentUtil {

namespace {

bool isSet(const CommandContext* context, const char* argument) {
    int value = 0;
    return context && context->argument(Ks::UniqueString::find(argument), CommandContext::intType, value) &&
           value == 1;
}

bool has(const CommandContext* context, const char* argument) {
    return context && context->hasArgument(Ks::UniqueString::find(argument));
}

std::unique_ptr<Ks::CloudService::CloudFile> cloudFile(const Ks::IString& path) {
    const auto* const store = Ks::CloudService::CloudFileStore::get();
    return store->isSignedIn() ? store->fileByPath(Ks::toPath(path)) : nullptr;
}

std::unique_ptr<Ks::CloudService::CloudFile> cloudFile(const Ks::Document& document) {
    return cloudFile(document.path());
}

/// The name of a missing design for users. One that was never on this computer has no path yet.
Ks::IString nameOf(const Ks::LinkInfo& link) {
    return link.toPath().empty() ? link.attributeValue(Ks::LinkUtility::DocDisplayNameAttribute)
                                 : Ks::ToIString(Ks::toPath(link.toPath()).filename());
}

void refuse(const Ks::Document& document, const Ks::LinkInfo& link, Ks::Status& status) {
    const auto text =
        localizedString("ErrorLoadingLinkInfo",
                        "A required linked document was not found. Source document: %1%, Linked "
                        "document: %2%");
    status.addError((boost::wformat(text) % document.displayName() % nameOf(link)).str());
}

/// Returns false if the document was closed, and then marks the status as cancelled. A sign-out closes all
/// designs, also while the user is being asked about them.
bool isStillOpen(const Ks::Document& document, Ks::Status& status) {
    if (!document.isOpen())
        status += Ks::LongWork::cancelled();
    return document.isOpen();
}

/// Leads the link to its design if that lies beside the file that the user has chosen for another link, since
/// components are often moved together.
bool findBeside(const Ks::IString& chosen, Ks::LinkInfo& link) {
    if (chosen.empty() || link.toPath().empty())
        return false;
    const auto file = Ks::ToIString(Ks::toPath(chosen).parent_path() / Ks::toPath(link.toPath()).filename());
    const Ks::HString lineage = Ks::DesignFile::readLineage(file);
    if (lineage.empty() || lineage != Ks::ToHString(link.lineageId()))
        return false;
    link.toPath(file);
    return true;
}

/// Returns why the file can't take the place of a component that the assembly misses. Opens it as such.
Ks::Status checkReplacement(const Ks::Document& assembly, const Ks::IString& file) {
    Ks::Status status;
    auto* const documents = Ks::DocumentMgr::get();
    const bool wasOpen = documents->document(file);
    Ks::Document* const design = documents->open(file, true, assembly.isNoGraphics(), status);
    if (!design)
        return status;
    if (!wasOpen)
        design->openedForReference(true);
    const bool isDrawing = design->findAsset(Ks::drawingAssetType);
    if (!isDrawing && design != &assembly &&
        !std::ranges::count(Ks::Utility::getTopologicallySortedChildren(design),
                            const_cast<Ks::Document*>(&assembly)))
        return {};
    if (!wasOpen)
        design->close();
    const auto name = Ks::ToIString(Ks::toPath(file).filename());
    return Ks::StatusCode::makeError(
        isDrawing
            ? localizedString("ReplacementDrawing", "%1% is a drawing, and can't be a component.", name)
            : localizedString("ReplacementCircle",
                              "%1% can't be a component here, since a design can't contain itself.", name));
}

/// Asks for another design in place of a missing one until the user cancels or has chosen one that fits.
bool chooseReplacement(const Ks::Document& assembly, const Ks::LinkInfo& link, Ks::IString& replacement) {
    while (assembly.isOpen()) {
        MessageBox::information(
            localizedString("LinkedFileNoLongerAvailable",
                            "Referenced Model is no longer accessible, please select a new Model") +
            L"<br><b>" + Ks::Strings::sanitizeName(nameOf(link)) + L"</b>");
        const auto filter = localizedString("VeltraArchiveDesc", "Varnholt Veltra Archive Files (*.v3d)");
        if (!assembly.isOpen() || !Ku::FileDialog::getFilenameForOpen(filter, replacement))
            return false;
        const Ks::Status status = checkReplacement(assembly, replacement);
        if (status.isOk())
            return true;
        if (!Ks::LongWork::wasCancelled(status))
            MessageBox::error(Ks::Strings::sanitizeName(status.toString()));
    }
    return false;
}

/// Lets the user choose replacements for missing designs of a local file. Returns false when a required one
/// is still missing.
bool replaceMissing(Ks::Document* document, Ks::Status& status) {
    Ks::IString replacement;
    for (const auto& link : missingLinks(*document)) {
        if (findBeside(replacement, *link))
            continue;
        const bool isChosen = chooseReplacement(*document, *link, replacement);
        if (!isStillOpen(*document, status))
            return false;
        if (isChosen) {
            document->linkMgr()->updateLink(link->name(), replacement, link->linkType());
        } else if (link->linkType() == Ks::LinkInfo::reference) {
            refuse(*document, *link, status);
            return false;
        }
    }
    document->linkMgr()->resolve(status);
    return status.isOk();
}

/// Removes all links of a new design, since it must not depend on files that belong to its original. Returns
/// false if the design needs them, unless the caller forces their removal.
bool dropLinks(Ks::Document* document, const CommandContext* context, Ks::Status& status) {
    const Ks::LinkInfos links = document->linkMgr()->allLinkInfos();
    const bool needed = std::any_of(links.begin(), links.end(), [](const auto& entry) {
        return entry.second->linkType() == Ks::LinkInfo::reference ||
               entry.second->linkType() == Ks::LinkInfo::optional;
    });
    if (needed && !isSet(context, "ForceRemoveExternalLink")) {
        status.addError(localizedString("AssemblyLoadingNotSupported",
                                        "New design cannot be created from a local file containing external "
                                        "references"));
        return false;
    }
    std::set<Ks::IString> names;
    for (const auto& [name, link] : links)
        names.insert(name);
    document->linkMgr()->removeWithComponents(names);
    return true;
}

bool checkReferences(const OpenDocumentParams& params, Ks::Status& status) {
    Ks::Document* const document = params.document;
    const auto source = cloudFile(params.filePath);
    if (const Ks::DesignState state = source ? Ks::CloudBrowser::whyClosed(*source) : Ks::DesignState();
        state.isMissing()) {
        status.addError(state.reason());
        return false;
    }
    if (isNewFromLocal(params.commandContext))
        return dropLinks(document, params.commandContext, status);
    const auto file = cloudFile(*document);
    // Missing links are replaced only in files of this computer, and not in designs from archives, which are
    // read-only.
    if (!file)
        return params.isCloud || params.readOnly || replaceMissing(document, status);
    // Online, a drawing is only opened if its design is available or deleted for good. Offline it is always
    // opened, since the design may only be missing on this computer. Other designs are shown without the
    // missing components.
    if (file->assetType != Ks::drawingAssetType || !Ks::OfflineFileCache::get()->isOnline())
        return true;
    for (const auto& link : missingLinks(*document)) {
        if (Ks::DesignStates::get()->of(*link).isDeleted())
            continue;
        refuse(*document, *link, status);
        return false;
    }
    return true;
}

void activateContextAsset(const CommandContext* context, Ks::Document* document) {
    if (!context)
        return;
    const Ks::IString name = context->argumentAsString(CommandContext::activateAssetNameArgumentName());
    const Ks::HString type =
        Ks::ToHString(context->argumentAsString(CommandContext::activateAssetTypeArgumentName()));
    const Ks::HString subType =
        Ks::ToHString(context->argumentAsString(CommandContext::activateAssetSubTypeArgumentName()));
    Ks::Asset* asset = nullptr;
    if (!name.empty())
        asset = document->asset(name);
    else if (const auto found = document->findAssets(type, subType); !type.empty() && !found.empty())
        asset = found.front();
    if (asset)
        document->activeAsset(asset);
    else if (!name.empty() || !type.empty())
        KS_BUG("The document has no asset " + Ks::ToHString(name) + type);
}

/// Returns the name to show. For an earlier version it contains the version, unless only the name is wanted.
/// For the newest version it doesn't, since that would be wrong after the next save.
Ks::IString nameOf(const Ks::CloudService::CloudFile& file, const Ks::IString& wanted) {
    return Ks::EarlierVersions::isEarlier(file) && wanted != file.name ? file.displayName() : file.name;
}

void applyNames(const OpenDocumentParams& params) {
    Ks::Document* const document = params.document;
    const auto file = cloudFile(*document);
    if (!params.displayName.empty())
        document->setDocumentNameSilently(file ? nameOf(*file, params.displayName) : params.displayName);
    document->isCloud(params.isCloud);
    if (params.isCloud && file && document->url().empty())
        document->url(Ks::ToIString(file->versionUrn));

    auto* const adapter = document->activeAsset()
                              ? Ks::query<Ks::Comp::ComponentAssetAdapter>(document->activeAsset()->adapter())
                              : nullptr;
    Ks::Comp::Component* const root = adapter ? adapter->rootComponent() : nullptr;
    if (root && root->userName() == L"(Unsaved)")
        root->userName(params.displayName);
}

/// With thousands of components, each step of opening takes a while, so the window is painted between them.
class PaintedSteps {
public:
    explicit PaintedSteps(const Ks::Document& document) : document_(document) { sincePainted_.start(); }
    void next() {
        if (sincePainted_.elapsed() <= 15)
            return;
        Ks::LongWork::InSteps(document_.displayName()).goOn();
        sincePainted_.start();
    }

private:
    const Ks::Document& document_;
    QElapsedTimer sincePainted_;
};

bool show(const OpenDocumentParams& params, Ks::Status& status) {
    if (!params.activate)
        return true;
    // An earlier version that an assembly shows was loaded with it. The user also knows the versions that
    // came until he opens it himself.
    if (params.document->openedForReference() &&
        Ks::EarlierVersions::isBesideWorkingCopy(Ks::toPath(params.document->path())))
        params.document->replaceableVersion(
            Ks::EarlierVersions::newestVersion(Ks::ToHString(params.document->lineageId())));
    Ks::LinkUsers::promote(*params.document);
    if (has(params.commandContext, "openButNotActivateDocument")) {
        // Text commands that name no design still mean the one that the user sees.
        Ks::DocumentMgr::get()->currentDocument(Ks::Utility::activeDocument());
        return true;
    }
    Ku::DocumentSession* const session = SessionMgr::documentSession(params.document);
    if (session && session->activateDocument())
        return true;
    status.addError(localizedString("OpenedButNotShown", "%1% is open, but it can't be shown now.",
                                    params.document->displayName()));
    return false;
}

/// Warns the user about instances of components that the design doesn't contain. A faulty program may have
/// saved them. The rest of the design can still be used.
void validateReferences(const Ks::Document& document) {
    if (!Ks::GeneralOptionGroup::get()->refValidationOn())
        return;
    const auto bad = std::ranges::count_if(document.activeAsset()->entities(), [](const auto& entry) {
        const auto* const instance = Ks::query<Ks::Comp::ComponentInstance>(entry.second.get());
        return instance && !instance->isXDocumentRef() && !instance->targetComponent();
    });
    if (bad > 0)
        MessageManager::get()->addMessage(
            Message::make(localizedString("BadReferences",
                                          "<b>%1%</b> has instances of components that it doesn't contain: "
                                          "%2%. Delete them, or open an earlier version.",
                                          Ks::Strings::sanitizeName(document.displayName()), bad),
                          L"opendoc_badreferences", MessageBox::warningIcon));
}

/// The notices of a document about its components' files.
constexpr const wchar_t *aboutCopies = L"copiesOfComponents", *aboutStandIns = L"foundComponents",
                        *aboutOtherDesigns = L"otherDesigns";

std::optional<Ks::NotificationInfo> shownNotice(const Ks::IString& id) {
    const auto all = Ks::NotificationStore::get()->getNotifications();
    const auto found = std::ranges::find(all, id, &Ks::NotificationInfo::id);
    return found == all.end() ? std::nullopt : std::optional(*found);
}

Ks::IString idOf(const wchar_t* notice, const Ks::Document& document) {
    return notice + std::to_wstring(document.sessionWideID());
}

/// Shows one of these notices, or removes it if `files` is empty. `text` has places for the document's name
/// and for the files. A script, which shows no notices, prints it. With `isRenewed`, only changes a notice
/// that the user still sees.
void tellOfFiles(const Ks::Document& document, const wchar_t* notice, bool isRenewed,
                 const Ks::IString& heading, const Ks::IString& text, const std::set<Ks::IString>& files) {
    const Ks::IString id = idOf(notice, document);
    if (files.empty()) {
        Ks::NotificationStore::get()->deleteNotification(id);
        return;
    }
    const Ks::IString message = Ku::Commands::withArguments(
        text, {Ks::Strings::sanitizeName(document.displayName()),
               Ku::MissingXRefDIUtil::listOf({files.begin(), files.end()}, L"<br>")});
    if (const auto former = shownNotice(id); isRenewed && (!former || former->message == message))
        return;
    if (Ks::CommandLineMgr::get()->actionInCommandLine("execute"))
        Ks::CloudService::CloudFileStore::fireErrorMessage(message);
    else
        Ks::NotificationStore::get()->createNotification({.type = Ks::NotificationInfo::warning,
                                                          .presentation = Ks::NotificationInfo::stickyToast,
                                                          .id = id,
                                                          .heading = heading,
                                                          .message = message});
}

/// The document and all its components, at all levels.
std::vector<Ks::Document*> withComponents(const Ks::Document& document) {
    auto documents = Ks::Utility::getTopologicallySortedChildren(const_cast<Ks::Document*>(&document), false);
    documents.push_back(const_cast<Ks::Document*>(&document));
    return documents;
}

/// Tells which of the shown designs contain a save that won't be uploaded. A refused save is tried again, and
/// the end of the script tells about it.
void tellOfUnsentSaves(const Ks::Document& document) {
    std::set<Ks::HString> saved;
    for (const Ks::Document* const shown : withComponents(document)) {
        if (shown->isCloud() && !Ks::EarlierVersions::isBesideWorkingCopy(Ks::toPath(shown->path())))
            saved.insert(Ks::CloudService::savedWith(Ks::ToHString(shown->lineageId())));
    }
    for (const Ks::HString& design : saved) {
        if (const auto last = Ks::CloudService::lastSaveOf(design);
            last.place == Ks::CloudService::LastSave::notSent)
            Ks::CloudService::CloudFileStore::fireErrorMessage(
                Ks::Strings::sanitizeName(Ks::DesignStates::get()->ask(design).name) + L": " + last.reason());
    }
}

/// Tells the user which components of a file aren't in the files with which it was saved. What he changes in
/// place goes into the files that it shows now. Nothing in a copy of a design from a project says whether it
/// was changed since it left the project.
void tellOfCopies(const Ks::Document& document, bool isRenewed = false) {
    std::set<Ks::IString> copies, standIns;
    for (const Ks::Document* const holder : withComponents(document)) {
        for (const auto& [name, link] : holder->linkMgr()->allLinkInfos()) {
            const Ks::Document* const shown = link->keepsGeometry() ? nullptr : link->toDocument();
            // The user may have chosen the file himself.
            if (shown && link->toPath() != shown->path() && Ks::Utility::isPlainFile(*shown) &&
                !Ks::ArchiveImport::isUnpacked(Ks::toPath(shown->path())))
                (link->lineageUrn().empty() ? standIns : copies)
                    .insert(Ks::Strings::sanitizeName(shown->path()));
        }
    }
    tellOfFiles(document, aboutCopies, isRenewed,
                localizedString("CopiesOfComponentsTitle", "Copies of Components"),
                localizedString("CopiesOfComponents",
                                "<b>%1%</b> shows copies of designs from projects. They may have been "
                                "changed, and your own changes to them stay in these files:<br>%2%"),
                copies);
    tellOfFiles(document, aboutStandIns, isRenewed,
                localizedString("FoundComponentsTitle", "Files Not Found"),
                localizedString("FoundComponents",
                                "<b>%1%</b> was saved with components in other folders, which are missing. "
                                "It shows these files instead, which may be older:<br>%2%"),
                standIns);
}

/// Tells the user which files hold other designs than those with which an assembly was saved. Somebody may
/// have replaced them, or the assembly was copied into a folder with files of the same names.
void tellOfOtherDesigns(const Ks::Document& document, bool isRenewed = false) {
    // Only the files still know the former designs, since open links follow the present ones.
    std::map<Ks::IString, std::vector<std::shared_ptr<Ks::LinkInfo>>> saved;
    for (const Ks::Document* const holder : withComponents(document)) {
        if (holder->linkMgr()->hasLinks())
            saved[holder->path()];
    }
    Ks::LongWork::run({}, [&](Ks::Progress&) {
        for (auto& [file, links] : saved)
            links = Ks::DesignFile::readLinks(file);
    });
    std::set<Ks::IString> others;
    for (const Ks::Document* const holder : withComponents(document)) {
        if (!holder->linkMgr()->hasLinks())
            continue;
        for (const auto& former : saved[holder->path()]) {
            const auto link = holder->linkMgr()->linkInfo(former->name());
            const Ks::Document* const shown = link && !link->keepsGeometry() ? link->toDocument() : nullptr;
            if (shown && shown->lineageId() != former->lineageId() && shown->path() == former->toPath() &&
                !former->nonVeltraCADFile() && Ks::Utility::isPlainFile(*shown))
                others.insert(Ks::Strings::sanitizeName(shown->path()));
        }
    }
    tellOfFiles(document, aboutOtherDesigns, isRenewed,
                localizedString("OtherDesignsTitle", "Other Components"),
                localizedString("OtherDesigns",
                                "<b>%1%</b> was saved with other designs than those that are in these "
                                "files now:<br>%2%"),
                others);
}

/// Renews these notices after a save, which can have made them false. They end with their document.
class FileNotices : Ks::DocumentEventSite {
public:
    FileNotices() { Ks::DocumentEventSource::get()->subscribe(this); }

private:
    void documentSaved(Ks::DocumentEvent&) override {
        // An assembly is saved together with its components, and its links can change after that.
        if (!std::exchange(isWaiting_, true))
            Ks::Application::get()->tasks()->add([this] { renew(); }, "Notices about components' files");
    }
    void documentClosing(Ks::DocumentEvent& event) override {
        for (const wchar_t* const notice : {aboutCopies, aboutStandIns, aboutOtherDesigns})
            Ks::NotificationStore::get()->deleteNotification(idOf(notice, *event.document()));
    }
    void renew() {
        isWaiting_ = false;
        std::vector<Ks::StrongRef<Ks::Document>> inTabs;
        for (const auto& session : SessionMgr::documentSessions()) {
            if (session->document())
                inTabs.emplace_back(session->document());
        }
        for (const auto& document : inTabs) {
            if (shownNotice(idOf(aboutCopies, *document)) || shownNotice(idOf(aboutStandIns, *document)))
                tellOfCopies(*document, true);
            if (shownNotice(idOf(aboutOtherDesigns, *document)))
                tellOfOtherDesigns(*document, true);
        }
    }

    bool isWaiting_ = false;
};
FileNotices fileNotices;

/// Adds the design to the recent ones. This isn't done for earlier versions, temporary files and designs
/// without a file.
void noteAsRecent(const OpenDocumentParams& params) {
    const Ks::Document& document = *params.document;
    // Temporary files are those unpacked from an archive, which are opened read-only, and cached files that
    // weren't opened as designs of a project.
    const bool isTemporary = !params.isCloud && (params.readOnly || cloudFile(document));
    if (params.activate && document.isOnDisk() && !isTemporary && !isNewFromLocal(params.commandContext) &&
        !Ks::EarlierVersions::isEarlierVersion(document))
        Ku::RecentDocumentMgr::get()->add(Ks::ToIString(to_string(document.identifier())), document.path(),
                                          document.displayName(), params.isCloud);
}

/// If the file was saved by a newer version of the program, tells the user and returns true.
bool displayApplicationOutofDateMessage(const Ks::Status& status, const Ks::IString& name) {
    if (!status.matchingError("TOO_NEW"))
        return false;
    MessageBox box;
    box.icon(MessageBox::warningIcon);
    box.title(localizedString("ApplicationOutOfDateTitle", "Update Required"));
    box.text(localizedString("ApplicationOutOfDate",
                             "<b>%1%</b> was saved by a newer version of Veltra. Update Veltra to open it.",
                             Ks::Strings::sanitizeName(name)));
    const int update =
        box.addButton(localizedString("ApplicationOutOfDateUpdate", "Check for Updates"), true);
    box.addButton(MessageBox::cancel);
    if (box.show() == update) {
        CommandContext context = CommandContext::activeContext(CommandContext::menu);
        context.postponeToDeferQueue(true);
        Ku::CommandDefinitionMgr::get()->executeCommand(L"CheckUpdatesCommand", context);
    }
    return true;
}

Message makeOpenFailureMessage(const Ks::Status& status) {
    Ks::IString title, advice;
    if (status.matchingError("DAMAGED")) {
        title = localizedString("OpenCorruptedTitle", "The design can't be read");
        advice = localizedString("OpenCorrupted", "Open an earlier version or a copy of it.");
    } else if (status.matchingError("FILE_LOCKED")) {
        title = localizedString("OpenLockedTitle", "The file is locked");
        advice = localizedString(
            "OpenLocked",
            "Close it in the program that uses it, or ask for the right to read it. Then try again.");
    }
    const Ks::IString text = Ks::Strings::sanitizeName(status.toString());
    return Message::make(advice.empty() ? text : text + L"<br>" + advice, L"opendoc_outofdateapp",
                         status.isError() ? MessageBox::errorIcon : MessageBox::warningIcon, title);
}

/// Adds properties of the design to the analytics report about the opening.
void noteProperties(const OpenDocumentParams& params) {
    auto& tracker = Ks::Analytics::getWorkflowTracker(Ks::Analytics::WorkflowKind::open);
    if (!missingLinks(*params.document).empty())
        tracker.setProperty(params.lineageUrn, "Warning", L"UnresolvedComponentWarning");
    // A design that came from an archive contains the ids of its former versions. The report mentions that.
    if (!params.document->getCustomFlag("OldVersionUris").empty())
        tracker.setProperty(params.lineageUrn, "OldVersionUris", L"Found");
}

void announce(const OpenDocumentParams& params) {
    if (params.alreadyOpen)
        Ks::ICollaborationService::addCollaborator(params.document, "openDocument");
    Ks::DocumentEvent event(params.document, Ks::Event::after, params.requestInfo);
    event.relationshipGraph(params.relationshipGraph);
    if (params.alreadyOpen)
        Ks::DocumentEventSource::get()->fireDocumentAlreadyOpen(event);
    else
        Ks::DocumentEventSource::get()->fireDocumentFullyOpened(event);
}

Ks::Document* fail(const OpenDocumentParams& params, Ks::Status& status) {
    if (params.commandContext)
        params.commandContext->addArgument("isDocumentEmpty", 1);
    if (Ks::Test::TestMgr::testing() || params.isForScript()) {
        if (params.commandDefinition)
            params.commandDefinition->cacheCommandStatus(status);
        return nullptr;
    }
    if (Ks::LongWork::wasCancelled(status))
        return nullptr;
    const Ks::IString name =
        params.displayName.empty() ? Ks::ToIString(Ks::toPath(params.filePath).stem()) : params.displayName;
    if (!displayApplicationOutofDateMessage(status, name))
        MessageManager::get()->addMessage(makeOpenFailureMessage(status));
    status.reported(true);
    return nullptr;
}

/// Whether to show the file instead of the open document, after another program has changed the file. Asks
/// the user if he would lose changes. A file that can't be read doesn't replace the design, which may be the
/// only sound copy.
bool isReadAgain(Ks::Document* open) {
    Ks::Status damage;
    if (open->isCloud() || !open->isOvertaken() || !Ks::DesignFile::read(open->path(), damage))
        return false;
    if (Ks::UnsavedWork(open).changed.empty())
        return true;
    MessageBox box;
    box.icon(MessageBox::warningIcon);
    box.title(localizedString("SaveOverNewerFileTitle", "The File Has Newer Changes"));
    box.text(
        localizedString("OpenNewerFile",
                        "The file of <b>%1%</b> was changed after the state that you have open. If you open "
                        "the file again, your unsaved changes are lost. To keep both, use Save As before.",
                        Ks::Strings::sanitizeName(open->displayName())));
    const int again = box.addButton(localizedString("OpenFileAgain", "Open Again"));
    box.addButton(localizedString("KeepOpenDesign", "Keep Mine"), true);
    return box.show() == again && open->isOpen();
}

int opening = 0;

/// Returns the design to show in place of opening the file again. A new design with the file's content is
/// made in any case: in the open one, the user would change and save the file itself.
Ks::Document* alreadyOpen(const OpenDocumentParams& params) {
    return params.asTemplate ? nullptr : Ks::DocumentMgr::get()->document(params.filePath);
}

Ks::Document* openOrShow(OpenDocumentParams& params, Ks::Status& status) {
    auto* const documents = Ks::DocumentMgr::get();
    // A design that others show can be open although its recovery copy was never offered.
    if (const Ks::Document* const open = alreadyOpen(params); !open || open->openedForReference()) {
        if (params.activate && !SessionMgr::primarySessionMgrActive())
            SessionMgr::activate(0);
        if (Ks::Document* const recovered =
                params.skipRecoveryCheck ? nullptr : openRecoveryDocumentIfPresent(params, status))
            return recovered;
        if (Ks::LongWork::wasCancelled(status))
            return fail(params, status);
    }
    params.document = alreadyOpen(params);
    params.alreadyOpen = params.document != nullptr;
    if (params.alreadyOpen)
        return completeOpen(params, status);
    const Ks::ClockPerfLog clock("Opening " + Ks::toPath(params.filePath).filename().string());
    Ks::TranscriptMgr::get()->autoRecordScriptPreOpenFile(params.filePath);
    {
        const SessionMgr::BlockSwitch block;
        const QScopedValueRollback counted(opening, opening + 1);
        if (params.isCloud && !params.makesNewDesign())
            params.document = openLocalVersionIfQueued(params, status);
        // The version that waits for its upload may have a tab, although the requested one has none.
        params.alreadyOpen = SessionMgr::documentSession(params.document);
        if (!params.document && !Ks::LongWork::wasCancelled(status))
            params.document = params.asTemplate
                                  ? documents->create(params.filePath, status)
                                  : documents->open(params.filePath, !params.activate, !params.activate,
                                                    status, params.relationshipGraph);
    }
    return completeOpen(params, status);
}

/// Stores in the document whether it is the latest version. If there are later ones, its file becomes
/// read-only, unless that would keep the user from saving his changes.
void describeVersion(Ks::Document* document) {
    document->isCloudTipVersion(Ks::EarlierVersions::isLatest(*document));
    const auto cached = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(document->path()));
    if (cached && !document->isCloudTipVersion() && Ks::EarlierVersions::isEarlier(*cached) &&
        Ks::UnsavedWork(document).changed.empty())
        Ks::OS::platformMakeReadOnly(Ks::toPath(document->path()));
}

}  // namespace

bool isOpening() {
    return opening > 0;
}

bool OpenDocumentParams::isForScript() const {
    return commandContext && commandContext->runAPIMode();
}

bool OpenDocumentParams::makesNewDesign() const {
    return asTemplate || isNewFromLocal(commandContext);
}

OpeningSession::OpeningSession() : wasSignedIn_(Ks::BaseAuth::isGlobalInstanceAuthenticated()) {}

bool OpeningSession::goesOn(Ks::Status& status) const {
    const bool isOver = wasSignedIn_ && !Ks::BaseAuth::isGlobalInstanceAuthenticated();
    if (isOver)
        status += Ks::LongWork::cancelled();
    return !isOver;
}

bool isNewFromLocal(const CommandContext* context) {
    return isSet(context, "NewFromLocal");
}

void makeThumbnail(const Ks::IString& path) {
    const auto file = Ks::toPath(path);
    if (!Ks::CloudService::CloudFileStore::get()->isCloudFile(file) ||
        !Ks::CloudService::pictureBeside(file).empty())
        return;
    const Ks::IString picture = Ks::ToIString(std::filesystem::path(file).replace_extension("png"));
    Ks::TextCommandMgr::get()->executeCommandWithoutOutput(
        L"Document.SaveThumbnail " + Ks::Strings::quote(picture) + L" " + Ks::Strings::quote(path));
}

void describeVersions(Ks::Document* document) {
    describeVersion(document);
    // The user knows these versions when he saves an earlier one as the latest, but not those that come while
    // the design is open. Components have got this when they were opened.
    if (!document->replaceableVersion())
        document->replaceableVersion(
            Ks::EarlierVersions::newestVersion(Ks::ToHString(document->lineageId())));
    for (Ks::Document* const component : Ks::Utility::getTopologicallySortedChildren(document)) {
        // Files of this computer have no versions.
        if (component->isCloud())
            describeVersion(component);
    }
}

void renewComponentsLater(Ks::Document* document) {
    std::set<Ks::IString> upToDate;
    for (const Ks::Document* component : Ks::Utility::getTopologicallySortedChildren(document)) {
        if (component->isCloudTipVersion())
            upToDate.insert(component->lineageId());
    }
    Ks::Application::get()->tasks()->add(
        [design = Ks::PassiveRef<Ks::Document>(document), upToDate = std::move(upToDate)] {
            if (!design || !design->isOpen())
                return;
            Ks::Status status;
            Ks::EarlierVersions::renewComponents(*design.get(), status, upToDate);
            // Online, the user gets a notice that offers to update the components. Scripts don't see notices.
            const bool isScript = Ku::ScriptedAnswers::get()->automated();
            const bool isNoticed = !Ks::OfflineFileCache::get()->isOffline() && !isScript;
            if (!isNoticed && !Ks::LongWork::wasCancelled(status) && design && design->isOpen())
                Ks::EarlierVersions::tellNotShown(
                    Ks::EarlierVersions::newerVersionsNotShown(*design.get(), upToDate));
            // A user sees this in the list of jobs.
            if (isScript && design && design->isOpen())
                tellOfUnsentSaves(*design.get());
        },
        "Newest components");
}

Ks::Document* openDocument(const Ks::IString& path, const Ks::IString& displayName, Ks::Status& status,
                           bool isCloud, CommandContext* context, Ku::CommandDefinition* definition) {
    OpenDocumentParams params{.filePath = path,
                              .displayName = displayName,
                              .isCloud = isCloud,
                              .commandContext = context,
                              .commandDefinition = definition};
    return openDocument(params, status);
}

Ks::Document* openDocument(OpenDocumentParams& params, Ks::Status& status) {
    if (params.commandDefinition)
        params.commandDefinition->clearCachedInfo();
    const Ks::StrongRef<Ks::Document> open = alreadyOpen(params);
    if (!open || !isReadAgain(open.get()))
        return openOrShow(params, status);
    // If other designs show it as a component, closing its tab leaves it open for them.
    while (open->isOpen() && open->close()) {
    }
    Ks::Document* const opened = openOrShow(params, status);
    Ku::Commands::Utils::reopenForHolders(open.get(), open->lineageId());
    return opened;
}

Ks::Document* completeOpen(OpenDocumentParams& params, Ks::Status& status) {
    if (!params.document)
        return fail(params, status);
    const Ks::StrongRef<Ks::Document> document = params.document;
    PaintedSteps steps(*document);
    activateContextAsset(params.commandContext, params.document);
    if (!params.alreadyOpen) {
        // A recovered design is not checked, since closing it because of missing references would discard the
        // user's work.
        if (!params.openedFromRecovery && !checkReferences(params, status)) {
            std::exchange(params.document, nullptr)->close();
            return fail(params, status);
        }
        applyNames(params);
    }
    if (params.activate) {
        if (auto* const scene = Ks::Scene::SceneAssetAdapter::of(document->activeAsset()))
            scene->prepare([&] { steps.next(); });
        steps.next();
    }
    if (!show(params, status))
        return nullptr;
    steps.next();
    if (!params.declinedRecoveryFile.empty())
        Ks::AutoSaveController::get()->deleteARecoveryFile(params.declinedRecoveryFile);
    announce(params);
    if (Ks::OfflineFileCache::get()->isOffline())
        makeThumbnail(params.filePath);
    if (params.commandDefinition && params.isForScript())
        params.commandDefinition->cacheCommandResult(params.document);
    noteAsRecent(params);
    noteProperties(params);
    steps.next();
    Ku::MissingXRefDIUtil::showWarningForMissingXRefs(params.document);
    steps.next();
    // `CyclonOpenAttachment` does this for designs in projects.
    if (!params.isCloud && Ks::Utility::isPlainFile(*document)) {
        describeVersions(params.document);
        renewComponentsLater(params.document);
        steps.next();
        tellOfCopies(*document);
        tellOfOtherDesigns(*document);
        steps.next();
    }
    if (params.alreadyOpen)
        return params.document;
    validateReferences(*params.document);
    if (params.commandContext && !params.isForScript() && !has(params.commandContext, "IsPullDerive"))
        Ku::MissingXRefDIUtil::showMissingXRefDialogs(params.document);
    return isStillOpen(*document, status) ? params.document : nullptr;
}

}  // namespace OpenDocumentUtil

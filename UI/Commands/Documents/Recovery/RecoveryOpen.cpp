#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandContext.h"
#include "UI/Commands/Documents/Close/DocumentUtilities.h"
#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"
#include "UI/Commands/Support/Localized.h"

#include <boost/format.hpp>

using Ku::Commands::localizedString;

namespace OpenDocumentUtil {

namespace {

bool inScript() {
    const auto* const transcripts = Ks::TranscriptMgr::get();
    return transcripts->recording() || transcripts->replaying();
}

/// A recovery copy takes the place of its file: the next save goes there.
void takeOver(Ks::Document* document, const Ks::AutoSavedFileInfo& copy, const Ks::IString& original) {
    document->path(original);
    document->onDisk(!original.empty());
    document->setDocumentNameSilently(copy.fileName);
    document->markDirty(true);
    Ks::AutoSaveController::get()->autoSavedFileOpened(document, copy.autoSavedFile);
}

/// While it lives, references of a recovered design lead to the recovery copies that were made with it.
class RecoveredReferences : public Ks::LinkResolverBase {
public:
    explicit RecoveredReferences(const Ks::IString& contextFolder)
        : copies_(Ks::AutoSaveController::get()->getAutoSavedFiles(contextFolder)) {
        Ks::LinkResolverMgr::get()->setHighestPriorityLinkResolver(this);
    }

    bool onGetFullPath(const std::shared_ptr<Ks::LinkInfo>& link, Ks::IString& path) override {
        for (const auto& [file, copy] : copies_) {
            if (copy.lineageID.empty() || copy.lineageID != Ks::ToHString(link->lineageId()))
                continue;
            Ks::Status status;
            Ks::Document* const document = Ks::DocumentMgr::get()->open(file, true, false, status);
            if (Ks::LongWork::wasCancelled(status))
                return false;
            if (!document) {
                Ks::appLog(Ks::LogType::error,
                           L"The changes of " + copy.fileName + L" are lost: " + status.toString());
                return false;
            }
            document->openedForReference(true);
            document->path(copy.oriSourceFile);
            opened_.emplace_back(document, copy);
            link->resolveToDocument(document);
            path = document->path();
            return true;
        }
        return false;
    }

    /// Only once the design is open: should it fail, its references close again and their copies stay.
    void takeAllOver() const {
        for (const auto& [document, copy] : opened_)
            takeOver(document.get(), copy, copy.oriSourceFile);
    }

private:
    const std::map<Ks::IString, Ks::AutoSavedFileInfo> copies_;
    std::vector<std::pair<Ks::StrongRef<Ks::Document>, Ks::AutoSavedFileInfo>> opened_;
};

/// Of this file, else of another version of the same design.
std::optional<Ks::AutoSavedFileInfo> findRecoveryFile(const Ks::IString& path) {
    const auto copies = Ks::AutoSaveController::get()->getAllRecoverFiles(!inScript(), inScript());
    const auto* const store = Ks::CloudService::CloudFileStore::get();
    const auto file = store ? store->fileByPath(Ks::toPath(path)) : nullptr;
    const auto find = [&](const auto& matches) {
        const auto found = std::find_if(copies.begin(), copies.end(), matches);
        return found != copies.end() ? std::optional(*found) : std::nullopt;
    };
    const auto exact = find([&](const auto& copy) { return copy.oriSourceFile == path; });
    if (exact || !file || file->lineageUrn.empty())
        return exact;
    return find([&](const auto& copy) { return copy.lineageID == file->lineageUrn; });
}

/// The position of "no" and a closed box are different things: only the first gives the copy up.
enum class Answer { open, decline, later };
Answer ask(const Ks::AutoSavedFileInfo& copy) {
    const auto text = localizedString("OpenFileFromCrashRecoveryMsg",
                                      "A recovery document exists for %1%, because Veltra closed "
                                      "unexpectedly the last time it was open.\n%2%\nIf you "
                                      "do not open the recovery document, it will be deleted.\nDo you want "
                                      "to open the recovery file instead?");
    const Ks::IString name = Ks::Strings::sanitizeName(copy.fileNameWithExt);
    const Ks::IString saved = inScript()
                                  ? L"/<Dummy auto-save timestamp/>"
                                  : name + L": Auto-saved at " + formatSavedTime(copy.fileSavedTime) + L".";
    Ku::MessageBox box;
    box.title(localizedString("OpenFileFromCrashRecovery", "Open recovery document instead?"));
    box.text((boost::wformat(text) % name % saved).str());
    box.icon(Ku::MessageBox::informationIcon);
    const int yes = box.addButton(Ku::MessageBox::yes, true);
    const int no = box.addButton(Ku::MessageBox::no);
    const int answer = box.show();
    return answer == yes ? Answer::open : answer == no ? Answer::decline : Answer::later;
}

Ks::Document* openCopy(const Ks::AutoSavedFileInfo& copy, const OpenDocumentParams& params,
                       Ks::Status& outcome) {
    auto* const documents = Ks::DocumentMgr::get();
    if (Ks::Document* const open = documents->document(copy.autoSavedFile))
        return open;
    Ks::AutoSaveController::get()->claimAutoSave(copy.autoSavedFile);
    RecoveredReferences references(copy.contextFolderName);
    Ks::Status status;
    Ks::Document* const document = documents->open(copy.autoSavedFile, status, params.relationshipGraph);
    if (document) {
        references.takeAllOver();
        takeOver(document, copy, params.filePath);
        return document;
    }
    if (Ks::LongWork::wasCancelled(status)) {
        outcome += status;
        return nullptr;
    }
    // It is kept: somebody may still be able to read it.
    const auto text = localizedString("CrashRecoveryFailureCouldntOpen",
                                      "Auto recovery failed. Could not open the recovered file %1%.");
    Ku::MessageBox::error((boost::wformat(text) % Ks::Strings::sanitizeName(copy.fileName)).str() + L"<br>" +
                          status.toString());
    return nullptr;
}

/// The recovered design needs the place of one that is open. False: the user keeps that one.
bool makeWay(Ks::Document* open) {
    Ku::MessageBox box;
    box.title(localizedString("RecoveryConflictTitle", "Recovery conflicts with open document"));
    box.text(
        localizedString("RecoveryConflict",
                        "This recovered save conflicts with an open document. Do you wish to close the open "
                        "document to continue recovery?"));
    box.icon(Ku::MessageBox::warningIcon);
    box.addButton(Ku::MessageBox::cancel, true);
    const int recover = box.addButton(localizedString("Recover", "Recover"));
    return box.show() == recover &&
           Ku::Commands::DocumentUtilities::closeDocument(open, true) != Ks::IDocMgmtHandler::keepOpen;
}

}  // namespace

Ks::Document* openRecoveryFile(const Ks::AutoSavedFileInfo& copy, Ks::Status& status) {
    if (Ks::Document* const open = Ks::DocumentMgr::get()->document(copy.oriSourceFile);
        open && !makeWay(open))
        return nullptr;
    std::error_code ignored;
    const bool hasFile = std::filesystem::exists(Ks::toPath(copy.oriSourceFile), ignored);
    const auto* const store = Ks::CloudService::CloudFileStore::get();
    OpenDocumentParams params(hasFile ? copy.oriSourceFile : Ks::IString(), copy.fileName,
                              hasFile && store && store->isCloudFile(Ks::toPath(copy.oriSourceFile)));
    params.document = openCopy(copy, params, status);
    params.openedFromRecovery = true;
    return params.document ? completeOpen(params, status) : nullptr;
}

Ks::Document* openRecoveryDocumentIfPresent(OpenDocumentParams& params, Ks::Status& status) {
    const bool asks = !params.asTemplate && !isNewFromLocal(params.commandContext) &&
                      Ks::AutoSaveController::get()->isAutoSaveCrashRecoveryEnabled() &&
                      !(params.commandContext && params.commandContext->runAPIMode());
    const auto copy = asks ? findRecoveryFile(params.filePath) : std::nullopt;
    if (!copy)
        return nullptr;
    switch (ask(*copy)) {
        case Answer::open:
            break;
        case Answer::decline:
            params.declinedRecoveryFile = copy->autoSavedFile;
            [[fallthrough]];
        case Answer::later:
            return nullptr;
    }
    params.document = openCopy(*copy, params, status);
    if (!params.document)
        return nullptr;
    params.openedFromRecovery = true;
    return completeOpen(params, status);
}

}  // namespace OpenDocumentUtil

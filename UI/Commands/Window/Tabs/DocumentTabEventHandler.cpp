#include "UI/Commands/Window/Tabs/DocumentTabEventHandler.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Product.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Commands/CloseDocumentCommand.h"
#include "UI/Client/Dialogs/ToolTip.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/IAssetShell.h"
#include "UI/Commands/Collaboration/Presence/CollaborationUtil.h"
#include "UI/Commands/Documents/Close/CloseAllDocumentsCommand.h"
#include "UI/Commands/Support/Localized.h"

#include <boost/format.hpp>

namespace Ku::Commands {

namespace {

bool isClosing() {
    return Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationClosing);
}

bool isOpen(const boost::uuids::uuid& identifier, const Ks::Document* document) {
    const auto* const documents = Ks::DocumentMgr::get();
    for (int i = 0; i < documents->documents(identifier); ++i) {
        if (documents->document(identifier, i) == document)
            return true;
    }
    return false;
}

}  // namespace

DocumentTabEventHandler::DocumentTabEventHandler(Ks::Document* document, int workspaceWndIndex)
    : document_(document),
      supportsMultiWindow_(document && document->supportsMultiWindow()),
      window_(workspaceWndIndex < 0 ? SessionMgr::activeSessionMgrIndex() : workspaceWndIndex) {
    updateDocIdentifier();
}

bool DocumentTabEventHandler::isEqual(const TabEventHandlerBase* other) const {
    const auto* tab = dynamic_cast<const DocumentTabEventHandler*>(other);
    return tab && tab->document_ == document_;
}

bool DocumentTabEventHandler::hasDocument(const DocumentSession* session) const {
    return session && session->document() == document_.get();
}

void DocumentTabEventHandler::updateDocIdentifier() {
    if (document_)
        identifier_ = document_->identifier();
}

bool DocumentTabEventHandler::documentIsReadOnly() const {
    return document_ && SessionMgr::documentSession(document_.get()) &&
           (document_->isReadOnlyOnDisk() || (!document_->isCloudTipVersion() && document_->isOvertaken()) ||
            document_->isReadOnly(Ks::ROType::locked) || document_->isReadOnly(Ks::ROType::markedReadOnly));
}

void DocumentTabEventHandler::onActivate() {
    if (CloseAllDocumentsCmd::isTheActiveCommand() || isClosing())
        return;
    DocumentSession* const session = SessionMgr::documentSession(document_.get());
    if (session && session != SessionMgr::get(window_)->activeDocumentSession())
        CommandTranscript::activate(*session);
}

bool DocumentTabEventHandler::onCloseRequested() {
    if (isClosing())
        return false;
    // The references keep the document and its session in memory until the command has ended.
    const Ks::StrongRef<Ks::Document> document = document_;
    const int window = window_;
    const Ks::StrongRef<DocumentSession> session(SessionMgr::documentSession(document.get()));
    CommandContext context(CommandContext::programCode, SessionMgr::get(window)->activeAssetSession());
    context.addArgument(CommandContext::documentSessionArgumentName(), session.get());
    CommandMgr* const manager =
        session && session->isActive() ? CommandMgr::getActiveCommandManager(window) : CommandMgr::get();
    manager->executeCommand(CloseDocumentCmdDef::info()->key(), context);
    return false;
}

void DocumentTabEventHandler::onToolTipRequested(const QRect& tab, bool show) {
    if (!show)
        return ToolTip::get()->hide();
    if (isOpen(identifier_, document_.get())) {
        const QPoint end = tab.topLeft() + QPoint(tab.width(), tab.height());
        ToolTip::get()->show(documentToolTip(), {{tab.x(), tab.y()}, {end.x(), end.y()}},
                             {{ToolTip::delay, 500}});
    }
}

Ks::HString DocumentTabEventHandler::getDocumentInfo() const {
    auto* const browser = Ks::CloudBrowser::Browser::_get();
    const Ks::HString project = Ks::ToHString(document_->projectId());
    const auto group = project.empty() || !browser ? nullptr : browser->getGroupByIdAsync(project, {});
    return group ? group->name() : Ks::HString();
}

/// The time of the open version for the tooltip, or of a save that still waits for its upload. Empty for a
/// design without versions.
Ks::IString DocumentTabEventHandler::versionTime() const {
    const Ks::HString lineage = Ks::ToHString(document_->lineageUrl());
    auto* const browser = Ks::CloudBrowser::Browser::_get();
    const auto file = browser ? browser->getCachedFileById(lineage) : nullptr;
    const auto textOf = [](Ks::Store::Time time) {
        return QDateTime::fromMSecsSinceEpoch(time).toUTC().toString(Qt::ISODate).toStdString();
    };
    Ks::HString time;
    if (file && document_->isCloudTipVersion() && !Ks::CloudService::lastSaveOf(lineage).isInProject())
        time = textOf(file->lastModified());
    else if (Ks::Utility::openAtTimeEnabled())
        time = Ks::DocumentMgr::get()->documentTimestamp(document_.get());
    const auto open = Ks::EarlierVersions::openVersion(*document_);
    if (const auto version = time.empty() && file && open ? file->versions().find(open->versionUrn) : nullptr)
        time = textOf(version->creationTime());
    return Ks::ToIString(Ks::Iso8601DateTime::localTimeStringFromUTCString(time));
}

Ks::IString DocumentTabEventHandler::documentToolTip() const {
    const auto line = [](const char* key, const char* english, const Ks::IString& value) {
        return (boost::wformat(localizedString(key, english)) % Ks::Strings::sanitizeName(value)).str();
    };
    Ks::IString text = line("DocumentNameLabel", "Name: %1%",
                            IAssetShell::documentToolTipText(document_.get(), documentIsReadOnly()));
    if (const Ks::IString project = Ks::ToIString(getDocumentInfo()); !project.empty())
        text += line("DocumentProjectLabel", "\nProject: %1%", project);
    if (const Ks::IString time = Ks::Utility::isVersionRebrandingEnabled() ? versionTime() : Ks::IString();
        !time.empty())
        text += L"\n" + time;
    for (const auto& user : CollaborationUtil::getCollaborationData(document_.get(), true)) {
        if (user && CollaborationUtil::isUsedBy(Ks::ToHString(document_->lineageUrl()), user->id()))
            text += line("DocumentInUseByLabel", "\nIn use by: %1%", user->displayName());
        else if (user)
            text += line("ComponentInUseByLabel", "\nA component is in use by: %1%", user->displayName());
    }
    const Ks::IString recovery = Ks::AutoSaveController::get()->getAutoSavedFile(document_.get());
    if (!recovery.empty()) {
        const QDateTime written = QFileInfo(Ks::toQString(recovery)).lastModified();
        text += line("DocumentRecCreated", "\nRecovery File created: %1% \n", Ks::timeText(written));
    }
    return text;
}

}  // namespace Ku::Commands

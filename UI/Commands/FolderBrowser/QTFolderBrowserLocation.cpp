/*
 * Works out which cloud folder to open when the user hasn't chosen one, and checks the folder that
 * is open. Ids of the last used path become folders in `getFolderHierarchyFromUrn`, and
 * `selectLastUsedProject` opens them or falls back to a project. The result is kept in
 * `m_datapanelPath`.
 */
#include "UI/Commands/FolderBrowser/QTFolderBrowser.h"

#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku {

using namespace Ks::CloudBrowser;

void QTFolderBrowser::getLastFolderPath(std::vector<Ks::HString>& ids) {
    Browser::get()->getcurrentPath(ids, [this](const auto& project) { return fillProjectsFilter(project); });
}

std::vector<Ks::HString> QTFolderBrowser::getFolderPath(const Ks::HString& folderId) const {
    std::vector<Ks::HString> ids;
    auto folder = folderId.empty() ? nullptr : Browser::get()->getCachedFolderById(folderId);
    while (folder) {
        // A folder without this link was deleted together with its content, so the path ends above it.
        if (folder->contentLink().empty())
            ids.clear();
        else
            ids.insert(ids.begin(), folder->id());
        Ks::Status status;
        folder = folder->parent(&status);
        if (status.isError())
            break;
    }
    // Also reached if the topmost folder found was deleted; the current path is used then.
    if (ids.empty())
        Browser::get()->getcurrentPath(ids);
    return ids;
}

QTFolderBrowser::FolderPath QTFolderBrowser::getFolderHierarchyFromUrn(
    const std::vector<Ks::HString>& ids) const {
    FolderPath path;
    for (const Ks::HString& id : ids) {
        auto folder = Browser::get()->getCachedFolderById(id);
        if (!folder && !m_bOffline)
            Browser::get()->getFolderById(id, folder);
        if (folder)
            path.push_back(folder);
    }
    std::vector<Ks::HString> actual;
    for (auto folder = path.empty() ? nullptr : path.back(); folder; folder = folder->parent())
        actual.insert(actual.begin(), folder->id());
    // The ids may be outdated. If they say r, a, b but b now lies directly in r, the parents give
    // r, b, and just r is kept.
    if (path.size() > 1 && actual != ids)
        path.resize(1);
    return path;
}

QTFolderBrowser::FolderPath QTFolderBrowser::getCurrentDatapanelPath() {
    // An empty result isn't remembered, so the next call tries again.
    if (m_datapanelPath.empty()) {
        std::vector<Ks::HString> ids;
        getLastFolderPath(ids);
        m_datapanelPath = getFolderHierarchyFromUrn(ids);
    }
    return m_datapanelPath;
}

void QTFolderBrowser::selectLastUsedProject() {
    if (m_activeProjectId == localFile)
        return;
    const FolderPath path = getCurrentDatapanelPath();
    if (!path.empty()) {
        openPath(path);
    } else if (m_path.empty()) {
        // The project can be the active one although its folder isn't open. `changeSelection` only opens
        // another one than the active, so none is active for it.
        const Ks::HString preferred = m_activeProjectId;
        setActiveProjectId({});
        // Reached with no active project, so even the preferred one counts as a change and is
        // opened.
        if (!changeSelection(preferred))
            changeSelection(Browser::get()->getLastUsedProjectId());
    }
}

bool QTFolderBrowser::isValidPath() const {
    // Offline any path is accepted, even an empty one; online an empty path is invalid.
    if (m_bOffline || m_path.empty())
        return m_bOffline;
    if (!m_path.back()->contentLink().empty())
        return true;
    MessageBox::error(Commands::localizedString("dlgSaveFileOptions_FolderDeleted",
                                                "This folder was deleted. Choose another one."));
    return false;
}

}  // namespace Ku

#include "UI/Commands/Dashboard/DataPanel.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/DetailsPage.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Dashboard/DashboardUtils.h"
#include "UI/Commands/Dashboard/MainDashboardController.h"
#include "UI/Commands/Support/Localized.h"

#include <QtWidgets/QWidget>

#include <ranges>

namespace Ku::Commands::DataPanel {

using Ks::HString;
using Ks::IString;
using Ks::JSONNode;
using Ks::CloudBrowser::Browser;

namespace {

MainDashboardController& panel() {
    return *MainDashboardController::get();
}

/// The path of a file, from its project's root folder to the file itself: [{"id", "name"}, …].
JSONNode placeOf(const Ks::CloudBrowser::File& file) {
    std::vector<std::pair<HString, HString>> steps{{file.id(), file.name()}};
    std::set<HString> seen;
    for (auto folder = file.parent(); folder && seen.insert(folder->id()).second; folder = folder->parent())
        steps.emplace_back(folder->id(), folder->name());
    JSONNode list("[]");
    for (const auto& [id, name] : steps | std::views::reverse) {
        JSONNode step;
        step["id"] = id;
        step["name"] = name;
        list.push_back(step);
    }
    return list;
}

}  // namespace

void send(const HString& event, const HString& json) {
    panel().send(event, json);
}

void sendJavascriptEventEncoded(const IString& name, const IString& json) {
    send(Ks::ToHString(name), Ks::ToHString(json));
}

void openAndSend(const HString& event, const HString& json) {
    if (!UIBaseOptionGroup::get()->wantToShowDataPanel())
        CommandMgr::get()->executeCommand(L"DashboardModeOpenCommand",
                                          CommandContext::activeContext(CommandContext::page));
    panel().sendWhenReady(event, json);
}

void showInLocation(const IString& lineageUrn, const IString& name) {
    auto file = Browser::get()->getFileById(Ks::ToHString(lineageUrn), true);
    if (!file)
        file = Ks::CloudBrowser::waitingFile(Ks::ToHString(lineageUrn));
    // Configurations aren't listed in the panel, so it shows their design.
    if (const HString design = file ? Ks::Store::configuredDesignOf(file->parentFolderUrn()) : "";
        !design.empty())
        file = Browser::get()->getFileById(design, true);
    const auto project = file ? file->group() : nullptr;
    const bool isVisible =
        project && !file->record()->trashed && file->permission(Ks::CloudBrowser::Actions::READ_ACTION);
    if (isVisible && project->hubId() == Browser::get()->currentHubId())
        return openAndSend("showInLocation", placeOf(*file).stringify());
    JSONNode error;
    const auto state = Ks::DesignStates::get()->ask(Ks::ToHString(lineageUrn));
    const auto team = isVisible ? project->tenant() : nullptr;
    if (state.isMissing() && state.main() > Ks::DesignState::deleted)
        error["reason"] = state.reason();
    else if (team)
        error["reason"] =
            localizedString("ShownInOtherTeam", "It is in the team %1%. Switch to that team to see it.",
                            Ks::ToIString(team->name()));
    error["lineageUrn"] = lineageUrn;
    error["name"] = name.empty() ? state.name : name;
    error["error_reason"] = "FILE_NOT_FOUND";
    openAndSend("showGoToLocationError", error.stringify());
}

QRect geometry() {
    const QWidget* widget = panel().browser() ? panel().browser()->getQWidget() : nullptr;
    return widget && widget->isVisible() ? QRect(widget->mapToGlobal(QPoint()), widget->size()) : QRect();
}

void activateProjectFilter() {
    if (QWidget* widget = panel().browser() ? panel().browser()->getQWidget() : nullptr) {
        widget->activateWindow();
        widget->setFocus();
    }
    send("ActivateProjectFilter", "{}");
}

// ---- progress and changes

void showWaitCursor(bool show, const IString& mark) {
    panel().showWaitCursor(show, mark);
}

void showSpinnerOnFileOrFolder(bool show, const IString& itemId) {
    JSONNode json;
    json["show"] = show;
    json["id"] = itemId;
    panel().send("showSpinner", json);
}

void updateProgress(float fraction, const HString& key, const IString& errorMessage) {
    JSONNode json;
    json["progress"] = QString::number(fraction).toStdString();
    json["key"] = key;
    json["errorMessage"] = errorMessage;
    panel().send("updateProgress", json);
}

void updateItemsInsideCurrentFolder(const IString& json) {
    if (!json.empty())
        sendJavascriptEventEncoded(L"updateDataForSaveDlg", json);
}

void documentOpened(const IString& url, const IString& lineageUrl) {
    JSONNode json;
    json["url"] = url;
    json["lineage"] = lineageUrl;
    panel().send("documentOpened", json);
    Ks::CloudBrowser::Aggregator::get()->sendEvent(Ks::CloudBrowser::AggregatorFileEvent(
        "file_open", Browser::get()->getCachedFileById(Ks::ToHString(lineageUrl))));
}

// ---- the current folder

CurrentFolder currentFolder() {
    std::vector<HString> ids;
    Browser::get()->getcurrentPath(ids);
    CurrentFolder current;
    for (const HString& id : ids) {
        if (const auto folder = Browser::get()->getCachedFolderById(id)) {
            current.folder = folder;
            current.name = Ks::ToIString(folder->name());
            current.path += (current.path.empty() ? L"" : L" > ") + current.name;
        }
    }
    if (!current.folder && Ks::Test::TestMgr::testing())
        Ks::appLog(
            Ks::LogType::information,
            "MainDashboardController::currentFolder() - No valid folder found during testing, returning "
            "empty values");
    return current;
}

HString getCurrentFolderUrn() {
    const auto folder = currentFolder().folder;
    return folder ? folder->id() : HString();
}

IString getCurrentFolderSignedURL() {
    const HString hub = Browser::get()->currentHubUrl();
    if (hub.empty())
        return {};
    const IString address = Ks::ToIString(
        hub + Ks::Store::folderPagePath(Browser::get()->getLastUsedProjectId(), getCurrentFolderUrn()) + "=");
    IString signedAddress;
    return Ks::BaseAuth::globalInstance()->signUrl(address, signedAddress) ? signedAddress : address;
}

IString pageAddress(const HString& file, const HString& developmentFile) {
    return MainDashboardController::pageAddress(file, developmentFile);
}

HString localizedStrings() {
    return DashboardUtils::getDashboardLocalizeStrings();
}

bool answer(const HString& message, const HString& arguments, HString& answer) {
    return panel().handle(message, arguments, answer, nullptr);
}

}  // namespace Ku::Commands::DataPanel

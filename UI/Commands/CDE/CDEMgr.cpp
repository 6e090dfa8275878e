/*
 * Keeps a list of the living page definitions and exchanges their settings with a JSON file.
 * Definitions add and remove themselves; the manager doesn't own them. When the application is
 * ready, the file is read and its values are applied to the definitions registered by then. Saving
 * writes the same structure, with an entry for each definition.
 */
#include "UI/Commands/CDE/CDEMgr.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Uri.h"
#include "UI/Commands/CDE/CDEComponentDef.h"

namespace Ku {

CDEMgr& CDEMgr::get() {
    static CDEMgr manager;
    return manager;
}

CDEMgr::CDEMgr() {
    ApplicationEventSource::get()->subscribe(this);
}

// Ids have to be unique: a second definition with the same id replaces the first, and
// unregistering goes by the id alone.
void CDEMgr::registerCDEComp(CDEComponentDef* definition) {
    cdeDefs_[definition->cdeId()] = definition;
}

void CDEMgr::unregisterCDEComp(CDEComponentDef* definition) {
    cdeDefs_.erase(definition->cdeId());
}

CDEComponentDef* CDEMgr::getCDEComp(const Ks::IString& cdeId) const {
    const auto found = cdeDefs_.find(cdeId);
    return found != cdeDefs_.end() ? found->second : nullptr;
}

Ks::IString CDEMgr::getLocalCacheFile() const {
    const char* const name = Ks::isDevBuild() ? "dev.cde.config.json" : "cde.config.json";
    return Ks::ToIString(Ks::PathInfo::userDataDirectoryLocal() / name);
}

// A missing file is normal and gives no warning. The error code keeps exists from throwing, and a
// failed check counts as a missing file.
void CDEMgr::loadFromLocalCache() {
    const std::filesystem::path file = Ks::toPath(getLocalCacheFile());
    std::error_code none;
    if (Ks::ApplicationOptions::isProductionConfig() || !std::filesystem::exists(file, none))
        return;
    const auto content = Ks::FileUtil::readTextFile(file);
    if (!content)
        Ks::appLog(Ks::LogType::warning, "Failed to read cached cde config file: " + file.string());
    else if (!fromJsonString(Ks::ToIString(*content)))
        Ks::appLog(Ks::LogType::warning, "Failed to read cde config json file: " + file.string());
}

// Entries with an unknown id are skipped, and a definition without an entry keeps its values.
// Without "common", the debugging mode stays as it is.
bool CDEMgr::fromJsonString(const Ks::IString& text) {
    const Ks::JSONNode json(Ks::ToHString(text));
    if (text.empty() || !json.isValid())
        return false;
    if (json["common"].isValid())
        debuggingMode_ = json["common"]["debugMode"].asBool();
    for (const Ks::JSONRef& app : json["apps"].children()) {
        if (auto* definition = getCDEComp(app["cdeId"].asIString())) {
            // Has to come before fromJson. Otherwise the first updateConfig would still call
            // resetConfig and replace the values from the file with defaults.
            definition->initConfig();
            definition->fromJson(app);
        }
    }
    return true;
}

// An empty filter matches every id, which saveToLocalCache relies on. Although this function is
// const, toJson updates each definition that it writes.
Ks::IString CDEMgr::toJsonString(const Ks::IString& filter) const {
    Ks::JSONNode json;
    json["common"]["debugMode"] = debuggingMode_;
    const Ks::JSONRef apps = json["apps"];
    apps.makeEmptyArray();
    for (const auto& [cdeId, definition] : cdeDefs_) {
        if (!Ks::toQString(cdeId).contains(Ks::toQString(filter), Qt::CaseInsensitive))
            continue;
        Ks::JSONNode app;
        definition->toJson(app, false);
        apps.push_back(app);
    }
    return json.toIString(true);
}

// A failure is logged here and also returned, so callers needn't log it again.
Ks::Status CDEMgr::saveToLocalCache() const {
    const Ks::Status status =
        Ks::FileUtil::writeFile(Ks::toPath(getLocalCacheFile()), Ks::ToHString(toJsonString({})));
    if (status.isError())
        Ks::appLog(Ks::LogType::warning,
                   L"Exception when save CDE config to local file: " + status.toString());
    return status;
}

// Changes only the values in memory; the file stays, and so does the override for the properties
// panel.
void CDEMgr::resetConfig() {
    debuggingMode_ = false;
    for (const auto& [cdeId, definition] : cdeDefs_)
        definition->resetConfig();
}

// With the program in "App/bin" and the id "recent", the page is
// "App/VeltraCDEHostApps/recent/index.html". The generic form gives the forward slashes that a
// file address needs.
Ks::IString CDEMgr::getPageUrlFromThirdParty(const Ks::IString& cdeId) const {
    const auto folder = Ks::OS::platformGetExecutableDirectory().parent_path() / "VeltraCDEHostApps";
    const auto page = folder / Ks::toPath(cdeId) / "index.html";
    std::error_code none;
    if (std::filesystem::exists(page, none))
        return Ks::ToIString("file:///" + Ks::Uri::localPathEncode(page.lexically_normal().generic_string()));
    KS_BUG(std::filesystem::exists(folder, none) ? "No needed cde component in VeltraCDEHostApps!"
                                                 : "No installed VeltraCDEHostApps!");
    return {};
}

}  // namespace Ku

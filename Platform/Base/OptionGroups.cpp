#include "Platform/Base/OptionGroups.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Utility.h"

namespace Ks {

GeneralOptionGroup* GeneralOptionGroup::get() {
    static auto* instance = new GeneralOptionGroup;
    return instance;
}

IString GeneralOptionGroup::userIntentName(std::uint32_t intent, bool localized) {
    static constexpr std::pair<std::uint32_t, const char*> names[] = {{eNotSelectedYet, "Not selected yet"},
                                                                      {eOther, "Other"},
                                                                      {eDesign, "Design"},
                                                                      {eCAM, "Manufacture"},
                                                                      {eGenerative, "Generative Design"},
                                                                      {eElectronics, "Electronics"},
                                                                      {eSimulation, "Simulation"},
                                                                      {eSurfacing, "Surfacing"},
                                                                      {eDrawing, "Drawing"}};
    for (const auto& [value, name] : names) {
        if (value == intent)
            return localized ? StringTable::getLocalizedString("General", HString("UserIntent_") + name, name)
                             : ToIString(name);
    }
    return {};
}

void GeneralOptionGroup::syncIntentWithDefaultDocumentType() {
    if (userIntent() == eElectronics)
        defaultDocumentType(electronicsDesign);
    else if (userIntent() & (eDesign | eCAM | eSimulation))
        defaultDocumentType(veltraDesign);
}

const UniqueString* GeneralOptionGroup::getAssetTypeForSelectedDefaultDocument() const {
    return UniqueString::find(defaultDocumentType() == electronicsDesign ? "ElectronDesignAssetType"
                                                                         : "VeltraAssetType");
}

bool GeneralOptionGroup::isZeroDocSupported() {
    return Settings::get()->value("switches", "isZeroDocSupported").asBool(true);
}

bool GeneralOptionGroup::isZeroDocTestingEnabled() {
    return Settings::get()->value("switches", "isZeroDocTestingEnabled").asBool();
}

std::vector<IString> GeneralOptionGroup::triggeredWorkspaces() const {
    std::vector<IString> list;
    for (const QString& entry :
         QString::fromStdWString(triggeredWorkspaceList()).split(u',', Qt::SkipEmptyParts))
        list.push_back(entry.toStdWString());
    return list;
}

bool GeneralOptionGroup::triggeredWorkspacesContain(const IString& workspace) const {
    const auto list = triggeredWorkspaces();
    return std::find(list.begin(), list.end(), workspace) != list.end();
}

void GeneralOptionGroup::addTriggeredWorkspace(const IString& workspace) {
    if (!triggeredWorkspacesContain(workspace))
        triggeredWorkspaceList(triggeredWorkspaceList() + workspace + L",");
}

BootstrapOptionGroup* BootstrapOptionGroup::get() {
    static auto* instance = new BootstrapOptionGroup;
    return instance;
}

IString BootstrapOptionGroup::desktopLanguage() {
    const QLocale locale = QLocale::system();
    return locale.language() == QLocale::C ? L"en-US" : locale.name().replace(u'_', u'-').toStdWString();
}

IString BootstrapOptionGroup::userLanguageToServiceLocale(std::string_view service) const {
    return Utility::korvaneLocaleToServiceLocale(userLanguage(), service);
}

namespace ThemeUtility {

IString getThemeName(const IString& theme) {
    return isDark(theme) ? theme : L"loomis-light-gray";
}

bool isDark(const IString& theme) {
    return theme == L"loomis-dark-gray" || theme == L"loomis-dark-blue";
}

}  // namespace ThemeUtility

NetworkOptionGroup* NetworkOptionGroup::get() {
    static auto* instance = new NetworkOptionGroup;
    return instance;
}

IString NetworkOptionGroup::proxyPassword() const {
    std::lock_guard lock(mutex_);
    return proxyPassword_;
}

void NetworkOptionGroup::proxyPassword(const IString& password) {
    AppLogMgr::get()->hide(ToHString(password));
    std::lock_guard lock(mutex_);
    proxyPassword_ = password;
}

CloudOptionGroup* CloudOptionGroup::get() {
    static auto* instance = new CloudOptionGroup;
    return instance;
}

IString CloudOptionGroup::homePageURL() const {
    std::lock_guard lock(mutex_);
    return homePageURL_;
}

void CloudOptionGroup::homePageURL(const IString& address) {
    std::lock_guard lock(mutex_);
    homePageURL_ = address;
}

AutoSaveOptionsGroup* AutoSaveOptionsGroup::get() {
    static auto* instance = new AutoSaveOptionsGroup;
    return instance;
}

std::filesystem::path AutoSaveOptionsGroup::crashRecoveryLocation() const {
    const auto folder = PathInfo::crashRecoveryDirectory() / OptionMgr::get()->userFolderId();
    std::error_code ignored;
    std::filesystem::create_directories(folder, ignored);
    return folder;
}

ProductUsageDataGroup* ProductUsageDataGroup::get() {
    static auto* instance = new ProductUsageDataGroup;
    return instance;
}

DConfigOptionGroup* DConfigOptionGroup::get() {
    static auto* instance = new DConfigOptionGroup;
    return instance;
}

}  // namespace Ks

namespace Ku {

UserMachineSpecificOptionGroup* UserMachineSpecificOptionGroup::get() {
    static auto* instance = new UserMachineSpecificOptionGroup;
    return instance;
}

void UserMachineSpecificOptionGroup::loadForCurrentUser() {
    for (Ks::OptionBase* option : options())
        option->load();
}

}  // namespace Ku

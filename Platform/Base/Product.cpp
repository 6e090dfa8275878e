/*
 * Builds the product's names, version texts and web addresses, and shows times in the user's form.
 * An address starts from the option of its site; `joined` puts the path behind it, and other
 * helpers add the language and the topic or query. A site without an address stays empty through
 * all these steps. Options and the language are read at each call, while the names are built once.
 */
#include "Platform/Base/Product.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Uri.h"

#include <QtCore/QDateTime>
#include <QtCore/QLocale>
#include <QtCore/QVersionNumber>

namespace Ks {

HString SoftwareVersion::currentSoftwareVersion() {
    return VELTRA_VERSION;
}

SoftwareVersion::VersionInfo SoftwareVersion::versionInfo(std::string_view text) {
    const auto version = QVersionNumber::fromString(QString::fromUtf8(text.data(), qsizetype(text.size())));
    // Missing parts count as 0, so "2026.1" gives {2026, 1, 0}. A fourth part is ignored.
    return {version.majorVersion(), version.minorVersion(), version.microVersion()};
}

IString SoftwareVersion::productReleaseId() {
    return L"veltra-" + ToIString(currentSoftwareVersion());
}

IString timeText(const QDateTime& time) {
    return QLocale::system().toString(time, QLocale::ShortFormat).toStdWString();
}

HString Iso8601DateTime::localTimeStringFromUTCString(std::string_view utc) {
    QDateTime time =
        QDateTime::fromString(QString::fromUtf8(utc.data(), qsizetype(utc.size())), Qt::ISODateWithMs);
    if (!time.isValid())
        return HString(utc);
    // Qt takes a text without "Z" or an offset for local time. `setTimeSpec` keeps the clock time
    // and changes only the zone: 12:30 becomes 12:30 UTC, which a user at UTC+1 sees as 13:30.
    if (time.timeSpec() == Qt::LocalTime)
        time.setTimeSpec(Qt::UTC);  // a time without a zone is in UTC
    return ToHString(timeText(time.toLocalTime()));
}

namespace Services {

ApplicationEditionService* ApplicationEditionService::get() {
    static ApplicationEditionService instance;
    return &instance;
}

const HString& ApplicationEditionService::productName() const {
    static const HString name = "Veltra";
    return name;
}

const HString& ApplicationEditionService::frontFacingProductName() const {
    static const HString name = "Varnholt Veltra";
    return name;
}

const HString& ApplicationEditionService::productNameWithVersion() const {
    // Built at the first call and then kept, so callers can hold the reference. The version is
    // fixed when the program is compiled, so the text stays right.
    static const HString name = productName() + " " + SoftwareVersion::currentSoftwareVersion();
    return name;
}

bool ApplicationEditionService::defaultDocument() const {
    return Switch("defaultDocument")();
}

namespace {

using Edition = ApplicationEditionService;

IString encoded(const IString& text) {
    return ToIString(Uri::urlencode(ToHString(text)));
}

IString joined(const IString& address, const IString& rest) {
    // Without this check, a missing help site would turn a topic's address into a mere
    // "?guid=...".
    return address.empty() ? address : address + rest;
}

IString localeFor(std::string_view service) {
    return BootstrapOptionGroup::get()->userLanguageToServiceLocale(service);
}

bool isStaging() {
    return ApplicationOptions::tryGet(L"serverType") == L"STAGING";
}

/// The address of the help for a product, in the user's language.
IString helpFolder(const IString& product) {
    return Edition::address(isStaging() ? L"stagingHelpUrl" : L"helpUrl",
                            L"/view/" + product + L"/" + localeFor("WikiVeltra") + L"/");
}

IString helpTopic(const IString& topicOption) {
    return joined(helpFolder(L"veltra"), L"?guid=" + encoded(ApplicationOptions::tryGet(topicOption)));
}

/// The address of the page in the user's language. It ends with the language, unless that is English.
IString translated(const IString& address, std::string_view service) {
    const IString locale = localeFor(service);
    // With the locale "DEU", an address ending in "/resources" would end in "/resources_DEU".
    return locale == L"ENU" || locale == L"ENG" ? address : joined(address, L"_" + locale);
}

// The query decides the folder even when a topic replaces it. In the folder "veltra" a topic is
// passed as `contextId`; in "VELTHLP" it is passed as `guid` if its text contains "GUID".
IString queryAddress(const Edition::HelpContext& context) {
    const IString& topic = context.contextId;
    if (!context.query.empty())
        return joined(helpFolder(L"veltra"),
                      topic.empty() ? L"?query=" + encoded(context.query) : L"?contextId=" + encoded(topic));
    if (!topic.empty())
        return joined(helpFolder(L"VELTHLP"),
                      (topic.find(L"GUID") != IString::npos ? L"?guid=" : L"?contextId=") + encoded(topic));
    // The beta help is opened in English, whatever the user's language is.
    return context.betaHelp
               ? Edition::address(isStaging() ? L"stagingBetaHelpUrl" : L"betaHelpUrl", L"/view/VELTHLP/ENU/")
               : helpFolder(L"veltra");
}

}  // namespace

IString ApplicationEditionService::productWikiHelpURL(const HelpContext& context) const {
    const struct {
        bool matches;
        const wchar_t *site, *path;
    } resources[] = {{context.documentType == "VeltraDocType", L"productSite", L"/resources"},
                     {context.documentType == "SimulationDocType", L"productSite", L"/resources/vsim"},
                     {context.documentType == "CAMDocType", L"makerSite", L"/veltra-cam-help"},
                     {context.documentType == "VeltraDrawingDocType", L"productSite", L"/resources/vltdoc"},
                     {context.lookupKind == "Dashboard", L"productSite", L"/resources/dashboard"},
                     {context.lookupKind == "ExchangeMaterial", L"productSite", L"/resources/exmat"}};
    // The first match wins, and document types come before the kinds. So "CAMDocType" together
    // with "Query" opens the CAM page, and the query isn't used. If the matching site has no
    // address, the result is empty and no later row is tried.
    for (const auto& [matches, site, path] : resources) {
        if (matches)
            return translated(address(site, path), "WikiVeltra");
    }
    return context.lookupKind == "Query" ? queryAddress(context) : IString();
}

IString ApplicationEditionService::productAPIHelpURL() const {
    return helpTopic(L"apiHelpTopic");
}

IString ApplicationEditionService::productReleaseNotesURL() const {
    return helpTopic(L"releaseNotesTopic");
}

IString ApplicationEditionService::productWhatsNewURL() const {
    if (ApplicationOptions::tryGet(L"InstallStream") != L"pre-production")
        return translated(address(L"shortLinkSite", L"/whatsnew"), "Bitly");
    const IString article = L"/project/article/default.html?cap=" +
                            encoded(ApplicationOptions::tryGet(L"feedbackAccessCode")) + L"&arttypeid=" +
                            encoded(ApplicationOptions::tryGet(L"feedbackArticleType"));
    // The language is added at the very end, so it becomes part of the last parameter,
    // `arttypeid`.
    return translated(address(L"feedbackSite", article), "Bitly");
}

IString ApplicationEditionService::productDiscussionAddress() const {
    static const std::map<IString, IString> boards{
        {L"ja-JP", L"/t5/veltra-ri-ben-yu/bd-p/707"},
        {L"zh-CN", L"/t5/veltra-chan-pin-ji-shu-ying-yong-tao-lun-qu/bd-p/955"},
        {L"de-DE", L"/t5/veltra-deutsch/bd-p/3557"},
        {L"fr-FR", L"/t5/veltra-francais/bd-p/331"},
        {L"es-ES", L"/t5/veltra-espanol/bd-p/337"},
        {L"ko-KR", L"/t5/belteura-veltra-hangugeo/bd-p/korean_veltra"}};
    // Only the exact code matches: "de-DE" has its own board, but "de-AT" gets the general page.
    const auto board = boards.find(BootstrapOptionGroup::get()->userLanguage());
    return address(L"forumSite", board != boards.end() ? board->second : L"/t5/Varnholt-Veltra/ct-p/1234");
}

IString ApplicationEditionService::contactAddress() const {
    const IString forum = productDiscussionAddress();
    // Since there is a path for every language, the forum is empty only if "forumSite" is. The
    // result can still be empty, if "supportUrl" is too.
    return forum.empty() ? productFeedbackAddress() : forum;
}

IString ApplicationEditionService::address(const IString& siteOption, const IString& path) {
    // Nothing is put between the two parts, so a path brings its own leading slash. Without a
    // path, the option itself is the whole address, as with "supportUrl".
    return joined(ApplicationOptions::tryGet(siteOption), path);
}

}  // namespace Services
}  // namespace Ks

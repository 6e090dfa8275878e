#pragma once

#include "Platform/Base/Text.h"

#include <cstdint>

class QDateTime;

namespace Ks {

/// The version of the running program, and versions that files name.
class SoftwareVersion {
public:
    struct VersionInfo {
        int majorNumber = 0, minorNumber = 0, buildNumber = 0;
        /// Grows with the version.
        std::uint64_t number() const {
            return std::uint64_t(majorNumber) << 48 | std::uint64_t(minorNumber) << 32 |
                   std::uint32_t(buildNumber);
        }
        auto operator<=>(const VersionInfo&) const = default;
    };

    static HString currentSoftwareVersion();
    static HString versionString() { return currentSoftwareVersion(); }
    /// The version that a text names; 0 for a text that is none.
    static VersionInfo versionInfo(std::string_view text);
    static VersionInfo versionInfo() { return versionInfo(currentSoftwareVersion()); }
    static IString productReleaseId();
};

/// Date and time in the short form of the user's system. All texts for people use this function.
IString timeText(const QDateTime& time);

/// Times as in "2026-03-01T12:30:00Z".
class Iso8601DateTime {
public:
    /// As the user's language writes times; a text that is no time comes back as it is.
    static HString localTimeStringFromUTCString(std::string_view utc);
};

namespace Services {

/// The product's names and the addresses of its pages. The sites stand in the settings file. Without its site
/// an address is empty, and its command is off.
class ApplicationEditionService {
public:
    static ApplicationEditionService* get();

    /// What a search for help or a page is about.
    struct HelpContext {
        HString documentType;
        /// "Dashboard", "ExchangeMaterial" or "Query".
        HString lookupKind;
        IString query;
        /// A help topic. It takes precedence over the query.
        IString contextId;
        /// Without a query and a topic: the help of the beta version.
        bool betaHelp = false;
    };

    const HString& productName() const;
    const HString& frontFacingProductName() const;
    const HString& productNameWithVersion() const;

    /// Whether an empty design is shown when the user has opened none.
    bool defaultDocument() const;

    /// Empty when there is no page about this context.
    IString productWikiHelpURL(const HelpContext& context) const;
    IString productAPIHelpURL() const;
    IString productReleaseNotesURL() const;
    IString productWhatsNewURL() const;
    IString productDiscussionAddress() const;
    /// Where users ask for help: the forum, or the support page where there is none.
    IString contactAddress() const;
    IString productExchangeAppStoreAddress() const { return address(L"makerSite", L"/veltraappstore/"); }
    IString crewLineURL() const { return address(L"schedulingSite", L"/crew-line-members"); }
    IString productGalleryAddress() const { return address(L"productSite", L"/gallery"); }
    IString productSubmitAnIdeaURL() const { return address(L"feedbackSite", L"/key/VeltraVanguel"); }
    IString productFeedbackAddress() const { return address(L"supportUrl"); }
    IString productQuickStartURL() const { return address(L"quickStartUrl"); }
    IString productTutorialsURL() const { return address(L"shortLinkSite", L"/veltra-resources"); }
    IString productVideosURL() const { return address(L"videosUrl"); }

    /// A page of the site whose address is stored in this option.
    static IString address(const IString& siteOption, const IString& path = {});
};

}  // namespace Services
}  // namespace Ks

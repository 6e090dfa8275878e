#pragma once

#include "Platform/Base/Text.h"

#include <cstdint>

class QDateTime;

namespace Ks {

/// The version of the running program, and versions that are named in files.
class SoftwareVersion {
public:
    struct VersionInfo {
        int majorNumber = 0, minorNumber = 0, buildNumber = 0;
        /// One number for the whole version. It is larger for a later version.
        std::uint64_t number() const {
            return std::uint64_t(majorNumber) << 48 | std::uint64_t(minorNumber) << 32 |
                   std::uint32_t(buildNumber);
        }
        auto operator<=>(const VersionInfo&) const = default;
    };

    static HString currentSoftwareVersion();
    static HString versionString() { return currentSoftwareVersion(); }
    /// Reads the version at the beginning of a text. Returns version 0 if there is none.
    static VersionInfo versionInfo(std::string_view text);
    static VersionInfo versionInfo() { return versionInfo(currentSoftwareVersion()); }
    static IString productReleaseId();
};

/// Date and time in the short form of the user's system. Use this function for all times that users see.
IString timeText(const QDateTime& time);

/// Reads times such as "2026-03-01T12:30:00Z".
class Iso8601DateTime {
public:
    /// Returns the time in the user's time zone, in the form of `timeText`. Returns a text that is no time
    /// unchanged.
    static HString localTimeStringFromUTCString(std::string_view utc);
};

namespace Services {

/// The product's names and the addresses of its web pages. The settings file contains the addresses of the
/// sites. If a site has no address there, the functions for its pages return an empty text, and the help menu
/// doesn't show these pages.
class ApplicationEditionService {
public:
    static ApplicationEditionService* get();

    /// What the user needs help with. Each known type of document has its own help page, and so have
    /// "Dashboard" and "ExchangeMaterial". The members below `lookupKind` are only used for "Query".
    struct HelpContext {
        HString documentType;
        /// "Dashboard", "ExchangeMaterial" or "Query".
        HString lookupKind;
        IString query;
        /// The id of a help topic, which is opened in place of a search for `query`. The topics are in the
        /// help site's folder "VELTHLP" or, if `query` isn't empty, in its folder "veltra".
        IString contextId;
        /// Selects the help of the beta version, if there is no query and no topic.
        bool betaHelp = false;
    };

    const HString& productName() const;
    const HString& frontFacingProductName() const;
    const HString& productNameWithVersion() const;

    /// Whether the program shows an empty design when the user has opened none.
    bool defaultDocument() const;

    /// Empty if there is no page for this context.
    IString productWikiHelpURL(const HelpContext& context) const;
    IString productAPIHelpURL() const;
    IString productReleaseNotesURL() const;
    IString productWhatsNewURL() const;
    IString productDiscussionAddress() const;
    /// The page where users can ask for help: the forum or, if there is none, the support page.
    IString contactAddress() const;
    IString productExchangeAppStoreAddress() const { return address(L"makerSite", L"/veltraappstore/"); }
    IString crewLineURL() const { return address(L"schedulingSite", L"/crew-line-members"); }
    IString productGalleryAddress() const { return address(L"productSite", L"/gallery"); }
    IString productSubmitAnIdeaURL() const { return address(L"feedbackSite", L"/key/VeltraVanguel"); }
    IString productFeedbackAddress() const { return address(L"supportUrl"); }
    IString productQuickStartURL() const { return address(L"quickStartUrl"); }
    IString productTutorialsURL() const { return address(L"shortLinkSite", L"/veltra-resources"); }
    IString productVideosURL() const { return address(L"videosUrl"); }

    /// The address of a page. The option contains the address of its site.
    static IString address(const IString& siteOption, const IString& path = {});
};

}  // namespace Services
}  // namespace Ks

#pragma once

#include "Platform/Base/Text.h"

#include <cstdint>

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
    /// What can't be read counts as 0.
    static VersionInfo versionInfo(std::string_view text);
    static VersionInfo versionInfo() { return versionInfo(currentSoftwareVersion()); }
    static IString productReleaseId();
};

/// Times as in "2026-03-01T12:30:00Z".
class Iso8601DateTime {
public:
    /// As the user's language writes times; a text that is no time comes back as it is.
    static HString localTimeStringFromUTCString(std::string_view utc);
    static HString getUTCTimestampWithOffset(std::int64_t seconds = 0);
};

namespace Services {

/// The product's names and the addresses of its pages. The addresses stand in the settings file; an empty one
/// means that there is no such page, and its command is off.
class ApplicationEditionService {
public:
    static ApplicationEditionService* get();

    /// What a search for help or a page is about.
    struct HelpContext {
        IString topic, query, documentType;
    };

    const HString& productName() const;
    const HString& frontFacingProductName() const;
    const HString& productNameWithVersion() const;
    /// Whether New has a kind of document that it makes without asking.
    bool defaultDocument() const { return true; }
    /// Empty: the dialog lists what can be opened.
    IString defaultOpenFileFilterStr() const { return {}; }

    IString productWikiHelpURL(const HelpContext& context) const;
    IString productAPIHelpURL() const { return address(L"apiHelpUrl"); }
    IString productReleaseNotesURL() const { return address(L"releaseNotesUrl"); }
    IString productWhatsNewURL() const { return address(L"whatsNewUrl"); }
    IString productDiscussionAddress() const { return address(L"forumUrl"); }
    IString productExchangeAppStoreAddress() const { return address(L"appStoreUrl"); }
    IString crewLineURL() const { return address(L"crewLineUrl"); }
    IString productGalleryAddress() const { return address(L"galleryUrl"); }
    IString productSubmitAnIdeaURL() const { return address(L"ideasUrl"); }
    IString productFeedbackAddress() const { return address(L"feedbackUrl"); }
    IString productQuickStartURL() const { return address(L"quickStartUrl"); }
    IString productTutorialsURL() const { return address(L"tutorialsUrl"); }
    IString productVideosURL() const { return address(L"videosUrl"); }

private:
    static IString address(const IString& option);
};

}  // namespace Services
}  // namespace Ks

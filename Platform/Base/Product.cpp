#include "Platform/Base/Product.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Uri.h"
#include "Platform/Base/Utility.h"

#include <QtCore/QVersionNumber>

namespace Ks {

HString SoftwareVersion::currentSoftwareVersion() {
    return VELTRA_VERSION;
}

SoftwareVersion::VersionInfo SoftwareVersion::versionInfo(std::string_view text) {
    const auto version = QVersionNumber::fromString(QString::fromUtf8(text.data(), qsizetype(text.size())));
    return {version.majorVersion(), version.minorVersion(), version.microVersion()};
}

IString SoftwareVersion::productReleaseId() {
    return L"veltra-" + ToIString(currentSoftwareVersion());
}

HString Iso8601DateTime::localTimeStringFromUTCString(std::string_view utc) {
    QDateTime time =
        QDateTime::fromString(QString::fromUtf8(utc.data(), qsizetype(utc.size())), Qt::ISODateWithMs);
    if (!time.isValid())
        return HString(utc);
    if (time.timeSpec() == Qt::LocalTime)
        time.setTimeSpec(Qt::UTC);  // a time without a zone is meant so
    return QLocale::system().toString(time.toLocalTime(), QLocale::ShortFormat).toStdString();
}

HString Iso8601DateTime::getUTCTimestampWithOffset(std::int64_t seconds) {
    return QDateTime::currentDateTimeUtc().addSecs(seconds).toString(Qt::ISODate).toStdString();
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
    static const HString name = productName() + " " + SoftwareVersion::currentSoftwareVersion();
    return name;
}

IString ApplicationEditionService::productWikiHelpURL(const HelpContext& context) const {
    if (!context.query.empty() && !Utility::getLocalizedHelpWebSiteBaseURL().empty())
        return Utility::getLocalizedHelpWebSite(L"search") + L"?query=" +
               ToIString(Uri::urlencode(ToHString(context.query)));
    return Utility::getLocalizedHelpWebSite(context.topic);
}

IString ApplicationEditionService::address(const IString& option) {
    return ApplicationOptions::tryGet(option);
}

}  // namespace Services
}  // namespace Ks

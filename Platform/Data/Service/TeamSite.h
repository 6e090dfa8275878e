#pragma once

#include "Platform/Base/Text.h"

namespace httplib {
class Server;
}

/// The web site of teams and accounts. Its public addresses are "https://<name>.varn.local/…". On this
/// machine the service serves them below "/site/<name>".
namespace Ks::TeamSite {

inline constexpr char domain[] = ".varn.local";
inline constexpr char teamPickerUrl[] = "https://teams.varn.local/teampicker";
inline constexpr char personalHubRetirementUrl[] = "https://teams.varn.local/teampicker/retirement";

/// Whether it is an https address below the domain.
bool isOwn(const HString& address);
/// The path and query at which the service serves one of these addresses.
HString localPath(const HString& address);
/// The public form of an address of this site. Other addresses don't change.
HString publicAddress(const HString& address);
/// Whether the page at this local path is shown in the user's own browser.
bool isAccountPage(const HString& path);

void addPages(httplib::Server& server);

}  // namespace Ks::TeamSite

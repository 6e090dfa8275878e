#pragma once

namespace httplib {
class Server;
}

/// Public links. A link shows the newest version of a file to whoever has its address, as long as the user of
/// this computer may share that file.
///
/// Visitors come to a server of their own, which knows nothing but links and keeps its port from run to run.
/// It runs only once somebody has made a link.
namespace Ks::PublicLinks {

/// Adds the requests by which the application reads, makes, changes and ends links to the service's server,
/// and lets the links of earlier runs work again.
void start(httplib::Server& service);
void stop();

}  // namespace Ks::PublicLinks

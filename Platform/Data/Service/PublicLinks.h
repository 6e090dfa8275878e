#pragma once

namespace httplib {
class Server;
}

/// Public links. A link shows the newest version of a file to everybody who has its address and, if the link
/// needs one, its password, as long as the user of this computer may share the file. Visitors use a separate
/// server, which only answers links. Its port is stored, so that links are still valid after a restart. It
/// only runs after somebody has made a link.
namespace Ks::PublicLinks {

/// Adds the application's requests about links to the service's server, and starts the server for links of
/// earlier runs.
void start(httplib::Server& service);
void stop();

}  // namespace Ks::PublicLinks

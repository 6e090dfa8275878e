#include "Platform/Data/Service/LocalServiceData.h"

#include <pwd.h>
#include <unistd.h>

namespace Ks {

using namespace Store;

namespace {

/// The person of the desktop's account.
User personHere() {
    User user;
    user.id = newId();
    QString login = "me", name;
    if (const passwd* account = ::getpwuid(::getuid())) {
        login = QString::fromLocal8Bit(account->pw_name);
        name = QString::fromLocal8Bit(account->pw_gecos).section(',', 0, 0).trimmed();
    }
    if (name.isEmpty() || name == "root")
        name = login == "root" ? "Alex Morgan" : login;
    user.firstName = name.section(' ', 0, 0).toStdString();
    user.lastName = name.section(' ', 1).toStdString();
    user.email = login.toStdString() + "@varn.local";
    return user;
}

}  // namespace

void LocalService::Data::makeFirstContent() {
    LocalService& service = *LocalService::get();
    const User user = personHere();
    const LocalServiceActor actor(user.id);
    const auto need = [](const Status& status) {
        if (status.isError())
            throw Refusal(status);
    };
    need(service.saveUser(user));

    Hub hub;
    Project project;
    need(service.createHub(user.firstName + "'s Team", "business", hub));
    need(service.createProject(hub.id, "My First Project", project));
    need(service.createProject(hub.id, "Workshop", project));
    for (const char* name : {"Fixtures", "Tools"}) {
        Store::Folder folder;
        need(service.createFolder(project.rootFolderId, name, folder));
    }
    need(change(
        [&](Change& change) { change.db.run("INSERT INTO settings VALUES('localUser', ?)", user.id); }));
}

}  // namespace Ks

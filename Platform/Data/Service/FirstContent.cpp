#include "Platform/Base/Files.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Data/Documents/SampleDesigns.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/LocalServiceData.h"
#include "Platform/Data/Session/Accounts.h"

#include <QtCore/QScopeGuard>

#include <pwd.h>
#include <unistd.h>

namespace Ks {

using namespace Store;

namespace {

/// The id that the user had in an earlier run, for the case that no account tells it: the folder with his
/// uploads has this id as its name. If there isn't exactly one such folder, returns a new id.
HString formerUserId() {
    const auto users = folderEntries(PathInfo::uploadsDirectory());
    return users.size() == 1 ? users.front().filename().string() : newId();
}

/// The user of this machine. If earlier data were lost, his account still exists, and options, waiting
/// uploads and recovery copies belong to it.
User personHere() {
    const auto owner = Accounts::get()->owner();
    if (owner && !owner->firstName.empty())
        return *owner;
    User user;
    user.id = formerUserId();
    QString login = "me", name;
    if (const passwd* account = ::getpwuid(::getuid())) {
        login = QString::fromLocal8Bit(account->pw_name);
        name = QString::fromLocal8Bit(account->pw_gecos).section(',', 0, 0).trimmed();
    }
    if (name.isEmpty() || name == "root")
        name = login == "root" ? "Alex Morgan" : login;
    user.firstName = name.section(' ', 0, 0).toStdString();
    user.lastName = name.section(' ', 1).toStdString();
    user.email = login.toStdString() + Accounts::guessedDomain;
    if (owner)
        std::tie(user.id, user.email) = std::tie(owner->id, owner->email);
    return user;
}

void need(const Status& status) {
    if (status.isError())
        throw Refusal(status);
}

/// Stores the files of the designs that come with the program. The caller then adds the returned versions to
/// the database.
std::list<DesignVersion> sampleVersions(const std::filesystem::path& folder, SampleLineages lineages) {
    Status status;
    const auto designs = makeSampleDesigns(folder, status, lineages);
    need(status);
    std::list<DesignVersion> versions;
    for (const SampleDesign& design : designs) {
        NewVersion version;
        version.itemId = design.lineageId;
        version.subType = design.subType;
        version.properties = design.properties;
        version.name = ToHString(design.name);
        version.extension = design.file.extension().string().substr(1);
        version.file = design.file;
        version.shareFile = true;
        // The pictures were made with Document.SaveThumbnail, since drawing them now would delay the first
        // start.
        if (const auto picture =
                PathInfo::coreAddInDirectory() / "Korvane/Pages/samples" / (version.name + ".png");
            std::filesystem::exists(picture)) {
            // A copy, since the store shares the files that it gets, and this one belongs to the
            // installation.
            version.thumbnail = folder / picture.filename();
            std::filesystem::copy_file(picture, version.thumbnail);
        }
        for (const std::size_t other : design.references) {
            const bool isDrawing = version.extension == "v2d";
            version.references.push_back({{},
                                          designs[other].lineageId,
                                          1,
                                          isDrawing ? "DRAWING" : "XREF",
                                          ToHString(designs[other].name)});
        }
        need(versions.emplace_back(version).prepare());
        need(versions.back().takeFiles({}));
    }
    return versions;
}

/// Adds the project with the sample designs to a team. `makeHub` returns the id of the team. Its changes and
/// the project are stored together or not at all. `folder` is for temporary files.
void addSampleProject(const std::function<HString()>& makeHub, const std::filesystem::path& folder,
                      SampleLineages lineages) {
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
    const QScopeGuard cleaner([&] {
        std::error_code ignored;
        std::filesystem::remove_all(folder, ignored);
    });
    auto versions = sampleVersions(folder, lineages);
    need(makeChange([&](Change& change) {
        Project project;
        need(LocalService::get()->createProject(makeHub(), "Samples", project));
        Version created;
        for (DesignVersion& version : versions)
            need(version.store(project.rootFolderId, created));
        // Nobody may change the samples from now on.
        project.kind = "sample";
        change.db.save(project);
    }));
}

}  // namespace

void LocalService::Data::makeFirstContent() {
    // No events announce these changes, so no timer or paint event may read the data before they are
    // complete.
    const LongWork::Undisturbed undisturbed;
    LocalService& service = *LocalService::get();
    const User user = personHere();
    const LocalServiceActor actor(user.id);
    need(service.saveUser(user));

    Hub hub;
    Project project;
    // The hub's address is made from its first name and never changes. So the user's name, which can change,
    // is added only afterwards.
    need(service.createHub("My Team", "business", hub));
    hub.name = user.firstName + "'s Team";
    need(service.saveHub(hub));
    need(service.createProject(hub.id, "My First Project", project));
    need(service.createProject(hub.id, "Workshop", project));
    for (const char* name : {"Fixtures", "Tools"}) {
        Store::Folder folder;
        need(service.createFolder(project.rootFolderId, name, folder));
    }

    addSampleProject([&] { return hub.id; }, folder / "samples", SampleLineages::known);
    need(change(
        [&](Change& change) { change.db.run("INSERT INTO settings VALUES('localUser', ?)", user.id); }));
}

Status LocalService::createFilledHub(const HString& name, const HString& edition,
                                     const std::vector<HString>& projects, Hub& created) {
    const auto make = [&] {
        need(createHub(name, edition, created));
        Project project;
        for (const HString& each : projects)
            need(createProject(created.id, each, project));
        return created.id;
    };
    // A personal hub gets no samples. Personal hubs are being discontinued: their owners move the projects
    // into a team, which has the samples already.
    if (edition == "personal")
        return data_->change([&](Change&) { make(); });
    return data_->guarded(
        [&] { addSampleProject(make, data_->folder / ("samples " + newId()), SampleLineages::own); });
}

}  // namespace Ks

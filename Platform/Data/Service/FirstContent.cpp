#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Data/Documents/SampleDesigns.h"
#include "Platform/Data/Service/ConfiguredItems.h"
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

void need(const Status& status) {
    if (status.isError())
        throw Refusal(status);
}

/// Stores the designs that come with the program.
void addSamples(const HString& folderId, const std::filesystem::path& folder) {
    Status status;
    const auto designs = makeSampleDesigns(folder, status);
    need(status);
    for (const SampleDesign& design : designs) {
        NewVersion version;
        version.itemId = design.lineageId;
        version.subType = design.subType;
        version.properties = design.properties;
        version.name = ToHString(design.name);
        version.extension = design.file.extension().string().substr(1);
        version.file = design.file;
        version.shareFile = true;
        // Made beforehand with Document.SaveThumbnail: drawing them now would hold up the first start.
        if (const auto picture =
                PathInfo::coreAddInDirectory() / "Korvane/Pages/samples" / (version.name + ".png");
            std::filesystem::exists(picture)) {
            // A copy, since the store takes the file over, and this one belongs to the installation.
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
        Version created;
        DesignVersion whole(version);
        need(whole.prepare());
        need(whole.store(folderId, created));
    }
}

}  // namespace

void LocalService::Data::makeFirstContent() {
    // Nothing of this is announced, so whoever read it half-way would keep a wrong picture.
    const LongWork::Undisturbed undisturbed;
    LocalService& service = *LocalService::get();
    const User user = personHere();
    const LocalServiceActor actor(user.id);
    need(service.saveUser(user));

    Hub hub;
    Project project;
    // Its address stays when the user gives another name, so that has none in it.
    need(service.createHub("My Team", "business", hub));
    hub.name = user.firstName + "'s Team";
    need(service.saveHub(hub));
    need(service.createProject(hub.id, "My First Project", project));
    need(service.createProject(hub.id, "Workshop", project));
    for (const char* name : {"Fixtures", "Tools"}) {
        Store::Folder folder;
        need(service.createFolder(project.rootFolderId, name, folder));
    }

    need(service.createProject(hub.id, "Samples", project));
    const std::filesystem::path designs = folder / "samples";
    std::filesystem::remove_all(designs);
    std::filesystem::create_directories(designs);
    addSamples(project.rootFolderId, designs);
    std::filesystem::remove_all(designs);

    need(change([&](Change& change) {
        // From now on they can only be read.
        project.kind = "sample";
        change.db.save(project);
        change.db.run("INSERT INTO settings VALUES('localUser', ?)", user.id);
    }));
}

}  // namespace Ks

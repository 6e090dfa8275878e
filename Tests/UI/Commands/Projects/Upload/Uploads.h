/*
 * Lets a test make files on this computer, send them through the upload command into an empty
 * project folder and look at the outcome. The constructor makes that folder, file() or sample()
 * gives the paths, and start() hands them to the command as one JSON list together with the
 * folder's id. upload() also waits for the uploads, so job() and stored() can be read straight
 * after it.
 */
#pragma once

#include "Platform/Base/Files.h"
#include "Platform/Data/Session/JobManager.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"

namespace Tests {

/// Files on this computer, and an empty folder in a project for uploads.
class Uploads : public DesignsInProject {
protected:
    using Path = std::filesystem::path;

    // createFolder() fills inbox, whose id start() and stored() depend on. A failed check here is
    // reported but doesn't stop the test.
    Uploads() { EXPECT_TRUE(service.createFolder(home, "Inbox", inbox).isOk()); }

    Path file(const Ks::HString& name, const Ks::HString& content = "content") const {
        EXPECT_TRUE(Ks::FileUtil::writeFile(local / name, content).isOk());
        return local / name;
    }
    static Path sample(const char* name) { return sourceFolder() / "Tests/Files" / name; }

    /// Runs an upload. The dialog is shown only if the arguments request it.
    Ks::Status start(const std::vector<Path>& paths,
                     const std::map<Ks::HString, Ks::HString>& arguments = {}) {
        const Ks::JSONNode list("[]");
        for (const Path& path : paths)
            list.push_back(path.string());
        Ku::CommandContext context(Ku::CommandContext::programCode);
        context.addArgument("files", list.toIString());
        context.addArgument("folder", Ks::ToIString(inbox.id));
        for (const auto& [name, value] : arguments)
            context.addArgument(name, Ks::ToIString(value));
        return Ku::Commands::CommandRun(L"UploadCommand", context).status();
    }
    void upload(const std::vector<Path>& paths, const std::map<Ks::HString, Ks::HString>& arguments = {}) {
        EXPECT_EQ(Ks::ToHString(start(paths, arguments).toString()), "");
        waitForUploads();
    }

    /// The newest job with this name.
    static Ks::JSONNode job(const Ks::HString& name) {
        // Each match starts this node afresh, so the last match in the manager's list is the one
        // returned.
        const Ks::JSONNode json;
        for (const auto& each : Ks::JobManager::Manager::get()->jobs()) {
            if (each->displayName() == Ks::ToIString(name))
                each->toJSON(json.makeEmptyObject());
        }
        return json;
    }
    Ks::HString stored(const Ks::HString& name) const {
        // Content that can't be read gives an empty text, just as an empty file does.
        return Ks::FileUtil::readTextFile(service.content(item(name, inbox.id).tipVersionId())).value_or("");
    }

    const Path local = newFolder();
    Ks::Store::Folder inbox;
};

}  // namespace Tests

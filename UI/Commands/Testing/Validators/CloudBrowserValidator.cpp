// Records a project, folder, file or version as a folder with the file "content.xml" and the thumbnails.

#include "Platform/Base/Files.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Service/HubDocuments.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Scene/BitmapComparer.h"
#include "UI/Commands/Testing/Validators/XMLValidator.h"

#include <QtCore/QRegularExpression>

namespace fs = std::filesystem;

namespace Ku {
namespace {

namespace Cloud = Ks::CloudBrowser;
namespace Store = Ks::Store;
using Cloud::Browser;
using Cloud::Transcript::Object;
using Commands::withArguments;
using Ks::HString;
using Ks::Status;
using Ks::ToIString;
using Ks::XMLNode;

// The flags choose what TranscriptWriter records, so a baseline must have been recorded with the
// same flags as the result, or their trees differ. The tolerances matter only when thumbnails are
// compared.
struct Settings {
    bool files = false, folders = false, relationships = false, versions = false, users = false,
         thumbnails = false, milestones = false, pimMetadata = false;
    /// The number of pixels that may differ in a thumbnail, and the largest difference of a colour that is
    /// still ignored.
    int pixelCountTolerance = 1000;
    // Both tolerances keep their defaults if the third or fourth parameter is omitted, because
    // `readNumber` then leaves them alone.
    int pixelColorTolerance = 12;
    // Resolved from the path parameter by `readSettings`. Its type decides which write method
    // starts the transcript.
    Object rootObject;
};

// ---- the parameters

void warnOfUselessFlags(const Settings& settings, Status& status) {
    // The root's type must already be resolved when this is called, because each of the rules
    // below depends on it.
    const Object::Type type = settings.rootObject.type;
    const bool isPlace = type == Object::project || type == Object::folder;
    // The conditions are independent, so several texts can apply at once. For a folder with
    // Versions and Thumbnails but without Files, the second rule applies and the third doesn't,
    // since it also requires Versions to be absent.
    const std::pair<bool, const wchar_t*> warnings[] = {
        {isPlace && settings.relationships && !settings.files,
         L"Relationships validatation will have no effect. Use Files option."},
        {isPlace && settings.versions && !settings.files,
         L"Versions validatation will have no effect. Use Files option."},
        {isPlace && settings.thumbnails && !settings.files && !settings.versions,
         L"Thumbnails validatation will have no effect. Use Files or/and Versions option."},
        {type == Object::version && (settings.relationships || settings.versions),
         L"Relationships and versions validatation is useful for files only."},
        {!isPlace && (settings.files || settings.folders),
         L"Files and Folders validation has no effect for file or version validation."},
        {type != Object::project && settings.users,
         L"Users validation has effect for project validation only."},
    };
    for (const auto& [applies, text] : warnings) {
        if (applies)
            status.addWarning(text);
    }
}

/// Reads a number. If the parameter is missing, `number` isn't changed. Returns false if it isn't a number.
bool readNumber(const Parameters& parameters, int index, int& number) {
    // Starts as true, so that a missing optional parameter counts as valid. For text that isn't a
    // number, `toInt` clears the flag and returns 0, so `number` is overwritten and the caller has
    // to give up.
    bool isNumber = true;
    if (index < parameters.parameters())
        number = Ks::toQString(parameters[index]).toInt(&isNumber);
    return isNumber;
}

// Reads the root, then the flags, then the numbers, and reports problems through `status`, which
// the caller must check before it uses the settings. Parameter 0 is the instance name, 1 the path
// of the root object, 2 and 3 are the optional tolerances.
void readSettings(Settings& settings, Status& status, const Parameters& parameters, char letter) {
    if (parameters[1].empty())
        return status.addError(L"No root object specified");
    // The letter tells which kind of object the path means. 'F' with "Automations_1/My Folder"
    // gives "CBNP:1:F=Automations_1/My Folder".
    const HString path = HString("CBNP:1:") + letter + "=" + Ks::ToHString(parameters[1]);
    Object& root = settings.rootObject;
    // A root that can't be resolved doesn't end the function, so mistakes in the remaining
    // parameters are reported in the same run.
    if (const Status found = Object::toObject(path, root.id, root.type); found.isError())
        status.addError(L"Root Object fail : " + found.toString());

    // The second member of each pair is a reference, so assigning to `flag` in the loop writes
    // straight into `settings`, even though the pairs are const.
    const std::pair<const char*, bool&> flags[] = {{"Files", settings.files},
                                                   {"Folders", settings.folders},
                                                   {"Relationships", settings.relationships},
                                                   {"Versions", settings.versions},
                                                   {"Users", settings.users},
                                                   {"Thumbnails", settings.thumbnails},
                                                   {"Milestones", settings.milestones},
                                                   {"PimMetadata", settings.pimMetadata}};
    for (const auto& [name, flag] : flags)
        flag = parameters.hasFlag(name);
    // An unreadable number ends the function at once, so the range checks below don't judge the 0
    // that `readNumber` left behind.
    if (!readNumber(parameters, 2, settings.pixelCountTolerance))
        return status.addError(L"Invalid format of third parameter.");
    if (!readNumber(parameters, 3, settings.pixelColorTolerance))
        return status.addError(L"Invalid format of fourth parameter.");

    warnOfUselessFlags(settings, status);
    // The tolerances are used for comparing thumbnails only, so their ranges don't matter without
    // that flag. A count of 0 is allowed and accepts no differing pixel.
    if (settings.thumbnails && settings.pixelCountTolerance < 0)
        status.addError(L"Negative pixel count tolerance.");
    // Both ends belong to the range: 0 and 255 pass, 256 is refused.
    if (settings.thumbnails && (settings.pixelColorTolerance < 0 || settings.pixelColorTolerance > 255))
        status.addError(L"Pixel color tolerance is expected in range [0,255]");
}

// ---- the transcript

/// Writes "content.xml". It contains no dates and ids, so that the same steps produce the same file on every
/// machine.
class TranscriptWriter {
public:
    // Takes a snapshot of the upload queue, so uploads that finish during the recording don't
    // change the states used here. If a file is queued more than once, the last entry wins. The
    // settings and the status are kept as references and must outlive the writer.
    TranscriptWriter(const Settings& settings, fs::path folder, Status& status)
        : settings_(settings), folder_(std::move(folder)), status_(status) {
        for (const auto& upload : Ks::CloudService::CloudFileStore::get()->getAllQueuedFiles())
            uploads_[upload.lineageUrn] =
                upload.arguments["savedOffline"].asBool() ? Cloud::File::savedOffline : Cloud::File::saving;
    }

    // Picks the entry point for the root object. From there each method adds its element below
    // `parent` and descends. An object that isn't found adds an error to the status, and the rest
    // of the transcript is still written.
    void writeObject(const Object& object, const XMLNode& parent) {
        switch (object.type) {
            case Object::project:
                return writeProject(object.id, parent);
            case Object::folder:
                return writeFolder(Browser::get()->getCachedFolderById(object.id), parent);
            case Object::file:
                return writeFile(object.id, parent);
            case Object::version:
                // `writeVersion` also serves the versions named in relationships, which get no
                // picture, so the thumbnail is requested here and not there. The returned file
                // supplies the picture's name and folders.
                if (const auto file = writeVersion(object.id, parent); file && settings_.thumbnails)
                    writeThumbnail(*file, object.id, {});
        }
    }

private:
    static constexpr auto yesNo = Ks::Test::TestValidator::yesNo;

    /// The service stores no description, pins, categories or guests for projects, so they are written as
    /// empty.
    void writeProject(const HString& id, const XMLNode& parent) {
        const auto project = Browser::get()->getGroupByIdAsync(id);
        if (!project)
            return status_.addError(L"Project not found");
        // Sample projects count as libraries whatever their type is, so "libraryType" may contain
        // a type other than "library".
        const bool isLibrary = project->isSample() || project->type() == "library";
        const XMLNode node = addElement(parent, "Project");
        node["name"] = project->name();
        node["description"] = "";
        node["introduction"] = "";
        node["projectType"] = project->type();
        node["membership"] = project->role();
        node["pinned"] = yesNo(false);
        node["gestAllowed"] = yesNo(false);
        node["canInviteUsers"] = yesNo(project->permission(Cloud::Actions::PROJECT_ADMIN_ACTION));
        node["category"] = "";
        node["isLibrary"] = yesNo(isLibrary);
        node["libraryType"] = isLibrary ? project->type() : "";
        // Being archived takes precedence: an archived project of type "open" is written as
        // "archived". Otherwise each type except "open" gives "closed".
        node["access"] = project->isArchived() ? "archived" : project->type() == "open" ? "open" : "closed";
        if (settings_.users)
            writeUsers(*project, node);
        // Without either flag the folder tree isn't entered, so a missing root folder is no error
        // then.
        if (!settings_.files && !settings_.folders)
            return;
        if (const auto root = project->rootFolder())
            writeFolder(root, node);
        else
            status_.addError(L"No root folder for " + ToIString(project->name()) + L" project.");
    }

    // Collects the members in a sorted map and writes them from there, so the order doesn't depend
    // on the service. The current user is reduced to a fixed name plus rights and status, so that
    // the transcript doesn't reveal which account ran the test.
    void writeUsers(const Cloud::Group& project, const XMLNode& parent) {
        auto* const service = Ks::LocalService::get();
        const auto self = Browser::get()->getCurrentUserAsync();
        // The members of the whole hub. They are compared with the project's members below to tell
        // "member" from "contributor".
        const auto team = service->members(project.hubId());
        // Sorted by address. It is a multimap because users with equal keys must all be kept.
        std::multimap<HString, std::pair<Store::User, Store::Member>> byAddress;
        for (const Store::Member& member : project.members()) {
            // Members without a user record are left out. The current user gets a fixed key
            // instead of the address, so that their place in the list doesn't depend on the
            // account.
            if (const auto user = service->user(member.userId))
                byAddress.emplace(self && self->id() == user->id ? "" : user->email,
                                  std::pair(*user, member));
        }
        const XMLNode users = addElement(parent, "Users");
        for (const auto& [address, entry] : byAddress) {
            const auto& [user, member] = entry;
            const bool isSelf = self && self->id() == user.id;
            const XMLNode node = addElement(users, "User");
            node["name"] = isSelf ? "CurrentUser" : user.name();
            if (!isSelf) {
                node["email"] = user.email;
                node["displayName"] = user.name();
                node["fullName"] = user.name();
                for (const char* unknown : {"personalTitle", "company", "city"})
                    node[unknown] = "";
                // Somebody who belongs to the project but isn't among the hub's members is written
                // as "contributor".
                const bool isOfTeam = std::ranges::count(team, user.id, &Store::Member::userId) > 0;
                node["membershipType"] = isOfTeam ? "member" : "contributor";
            }
            // The rights are derived from the role alone, so "mode", "role" and "shareMode" change
            // together when a member gets another role.
            node["mode"] = Cloud::allows(member.role, Cloud::Actions::WRITE_ACTION) ? "write" : "read";
            node["role"] = Store::roleName(member.role);
            node["shareMode"] = Cloud::allows(member.role, Cloud::Actions::SHARE_ACTION) ? "share" : "none";
            node["status"] = member.status;
        }
    }

    // Writes the attributes that folders and files have in common and returns the new node, to
    // which the caller adds its own attributes and children.
    static XMLNode addItem(const XMLNode& parent, const char* kind, const HString& name,
                           const HString& description, bool isHidden) {
        const XMLNode node = addElement(parent, kind);
        node["name"] = name;
        node["displayName"] = name;
        node["description"] = description;
        node["hidden"] = yesNo(isHidden);
        return node;
    }

    // Writes the subfolders, then the files, then the allowed action. A null folder adds an error
    // and no element.
    void writeFolder(const std::shared_ptr<Cloud::Folder>& folder, const XMLNode& parent) {
        if (!folder)
            return status_.addError(L"Folder not found");
        const XMLNode node =
            addItem(parent, "Folder", folder->name(), {}, folder->kind() == Cloud::Folder::hidden);
        // Only this flag makes the recursion descend. With Files alone, just the files directly in
        // the starting folder are recorded.
        if (settings_.folders) {
            const XMLNode folders = addElement(node, "Folders");
            for (const auto& each : folder->folders())
                writeFolder(each, folders);
        }
        if (settings_.files || settings_.folders) {
            const XMLNode files = addElement(node, "Files");
            for (const auto& each : folder->files())
                writeFile(each->id(), files);
            // Waiting files go into the same "Files" element. `writeFile` looks them up again by
            // id and falls back to `waitingFile` if the browser doesn't know them.
            for (const auto& each : folder->waitingFiles())
                writeFile(each->id(), files);
        }
        // Folders of legacy projects get no "allowedAction", and `writeFile` follows the same
        // rule. A folder without a project does get one.
        if (const auto project = folder->group(); project && project->isLegacy())
            return;
        using namespace Cloud::Actions;
        // The order is a ranking: the first granted action is written and ends the loop. A folder
        // that grants WRITE_ACTION and READ_ACTION but not SHARE_ACTION gets the lower-case form
        // of WRITE_ACTION. If none is granted, the attribute is missing.
        for (const HString& action : {SHARE_ACTION, WRITE_ACTION, READ_ACTION, VIEW_ACTION}) {
            if (folder->permission(action)) {
                node["allowedAction"] = Ks::toQString(action).toLower().toStdString();
                break;
            }
        }
    }

    void writeFile(const HString& id, const XMLNode& parent) {
        auto file = Browser::get()->getFileById(id, Browser::get()->isOnline());
        if (!file)
            file = Cloud::waitingFile(id);
        if (!file) {
            // The empty element keeps the file's place in the tree, in addition to the error.
            addElement(parent, "File");
            return status_.addError(L"File not found");
        }
        const auto tip = file->latestVersion();
        const XMLNode node =
            addItem(parent, "File", file->name(), tip ? tip->description() : "", file->record()->trashed);
        // A file without any version is marked as transient. Its description was left empty above
        // for the same reason.
        node["transient"] = yesNo(!tip);
        node["version"] = file->tipVersion();
        node["mimeType"] = file->mimeType();
        // A lock takes precedence over a reservation, so a file with both is written as "locked".
        node["state"] = Ks::LocalService::get()->isLocked(id)      ? "locked"
                        : Ks::LocalService::get()->reservation(id) ? "reserved"
                                                                   : "available";
        // The state from the upload queue replaces the file's own status. The states count from 1
        // and the list of names from 0, hence the subtraction: state 1 selects "Complete" and
        // state 3 "Saving".
        const auto upload = uploads_.find(id);
        node["status"] = nameOf(
            (upload != uploads_.end() ? upload->second : file->status()) - 1,
            {"Complete", "Temp", "Saving", "Deleting", "Opening", "Caching", "SavedOffline"}, "Unknown");
        if (settings_.versions)
            writeVersions(*file, addElement(node, "Versions"));
        if (settings_.relationships)
            writeRelationships(*file, addElement(node, "Relationships"));
        // Receives the file's own node, since "Milestones" is added only if there are some.
        // "Versions" and "Relationships" exist as soon as their flag is set, even if they stay
        // empty.
        if (settings_.milestones)
            writeMilestones(*file, node);
        if (settings_.pimMetadata)
            writePimMetadata(*file, addElement(node, "PimMetadata"));
        // With Versions, `writeVersions` saves a picture for each version, so the single picture
        // of the file is saved only without that flag.
        if (settings_.thumbnails && !settings_.versions)
            writeThumbnail(*file, id, {});
        if (const auto project = file->group(); !project || !project->isLegacy())
            node["allowedAction"] = file->isReadOnly() ? "read" : "write";
    }

    void writeVersions(const Cloud::File& file, const XMLNode& node) {
        const auto newestFirst = file.versions();
        // Walks the list from its end, so that the oldest version is written first. The index is
        // decremented within the condition: with three versions the body sees 2, 1 and 0, and with
        // none it doesn't run, although the index is unsigned.
        for (std::size_t i = newestFirst.count(); i-- > 0;) {
            const auto version = newestFirst[i];
            writeFileVersion(version.get(), node);
            // The suffix keeps the pictures apart: version 2 of "My File" is saved as "My
            // File_v2.png". With a common name each version would overwrite the one before.
            if (settings_.thumbnails)
                writeThumbnail(file, version->id(), "_v" + std::to_string(version->number()));
        }
    }

    /// Returns the file that the version belongs to, or null.
    std::shared_ptr<Cloud::File> writeVersion(const HString& urn, const XMLNode& parent) {
        // The check comes first because the lineage is then extracted from the urn.
        if (!Store::isVersionId(urn)) {
            status_.addError(L"Incompatible file version uri: " + ToIString(urn));
            return {};
        }
        const auto file = Browser::get()->getCachedFileById(Store::lineageOfVersion(urn));
        // If the file is known but has no such version, an empty "Version" element is written and
        // the file is still returned. So a result other than null doesn't prove that the version
        // exists.
        if (file)
            writeFileVersion(file->versions().find(urn).get(), parent);
        else
            status_.addError(L"File not found.");
        return file;
    }

    static void writeFileVersion(const Cloud::FileVersion* version, const XMLNode& parent) {
        const XMLNode node = addElement(parent, "Version");
        if (!version)
            return;
        node["title"] = version->name();
        // A version counts as a milestone if its milestone has a name.
        node["state"] = version->milestone().empty() ? "saved" : "milestone";
        node["version"] = version->number();
        node["description"] = version->description();
    }

    // Files that this one uses are written first, as "Child", then the files that use it, as
    // "Parent".
    void writeRelationships(const Cloud::File& file, const XMLNode& node) {
        for (const Store::Reference& used : file.relationships())
            writeRelationship(used, "Child", used.toItemId, used.toVersion, node);
        // Sorted by name, since the service returns them in no fixed order.
        std::multimap<Ks::IString, Store::Reference> users;
        // The path is the key, not the id, because ids would sort differently from one recording
        // to another. Several references with the same path are all kept.
        for (const Store::Reference& user : file.usedBy())
            users.emplace(Object::toPath(user.fromVersionId, Object::version), user);
        for (const auto& [path, user] : users)
            writeRelationship(user, "Parent", Store::lineageOfVersion(user.fromVersionId),
                              Store::numberOfVersion(user.fromVersionId), node);
    }

    /// `lineage` and `number` identify the other file of the reference; 0 means its newest version.
    void writeRelationship(const Store::Reference& reference, const char* direction, const HString& lineage,
                           int number, const XMLNode& parent) {
        // A kind that isn't in the table is written as "Unexpected" instead of being dropped, so
        // that it shows up in the comparison.
        static const std::map<HString, const char*> types{
            {"DERIVED", "Derived"}, {"DRAWING", "Dependency"}, {"XREF", "XREF"}};
        // `used` is the target of the reference, `other` is the file at the far end as seen from
        // the recorded one. For "Child" they are the same file; for "Parent" `used` is the
        // recorded file itself.
        const auto used = Browser::get()->getCachedFileById(reference.toItemId);
        const auto other = Browser::get()->getCachedFileById(lineage);
        // If the other file isn't in the cache, the number stays 0.
        if (number == 0 && other)
            number = other->tipVersion();
        const XMLNode node = addElement(parent, "Relationship");
        node["type"] = types.contains(reference.kind) ? types.at(reference.kind) : "Unexpected";
        node["direction"] = direction;
        // Only a reference to a fixed version can be out of date. With `toVersion` 2 and newest
        // version 3 the answer is yes; with `toVersion` 0 the reference follows the newest version
        // and the answer is no.
        node["outOfDate"] =
            yesNo(used && reference.toVersion != 0 && reference.toVersion < used->tipVersion());
        node["referencedVersion"] = number;
        node["referencedMimeType"] = other ? other->mimeType() : "";
        node["referencedLineage"] = other ? Object::toPath(lineage, Object::file) : ToIString(lineage);
        // Nests the version of the other file below the relationship. If that file isn't in the
        // cache, this call adds the error.
        writeVersion(Store::versionId(lineage, number), node);
    }

    static void writeMilestones(const Cloud::File& file, const XMLNode& parent) {
        // Collected before anything is written, so that a file without milestones gets no
        // "Milestones" element.
        std::map<HString, std::shared_ptr<const Store::Version>> byUrn;
        for (const auto& version : file.versions()) {
            if (!version->milestone().empty())
                byUrn[version->urn()] = version->record();
        }
        if (byUrn.empty())
            return;
        const XMLNode milestones = addElement(parent, "Milestones");
        for (const auto& [urn, version] : byUrn) {
            const XMLNode node = addElement(milestones, "Milestone");
            node["name"] = version->milestone;
            node["desc"] = version->milestoneDescription;
            // Times and creators differ between recordings, so just their presence is written. If
            // one is missing, its attribute is left out rather than set to false.
            if (version->created != 0)
                node["hasCreateTime"] = true;
            if (!version->createdBy.empty())
                node["hasCreateUserId"] = true;
            node["versionNumber"] = version->number;
        }
    }

    /// Writes which product data the file has. It belongs to a product if one of its versions has a part
    /// number. Designs always have product data, since their own files contain them.
    static void writePimMetadata(const Cloud::File& file, const XMLNode& node) {
        // If this is false, all three attributes become "error", so that a failed request can't be
        // mistaken for a file without product data.
        const bool isAnswered =
            Browser::get()->isOnline() && Ks::LocalService::get()->answerCode("files") == 200;
        const auto state = [isAnswered](bool exists) {
            return !isAnswered ? "error" : exists ? "exists" : "does not exist";
        };
        const auto hasPartNumber = [](const std::shared_ptr<Cloud::FileVersion>& version) {
            // The presence of the key counts, whatever its value is.
            return version && Ks::JSONNode(version->record()->properties).exists("partNumber");
        };
        // Considers all versions, while "snapshotUrn" considers only the latest. If version 1 has
        // a part number and version 2 hasn't, this one is "exists" and the other "does not exist".
        node["rootProductUrn"] = state(std::ranges::any_of(file.versions(), hasPartNumber));
        node["pimRepoUrn"] = state(file.extension() == "v3d");
        node["snapshotUrn"] = state(hasPartNumber(file.latestVersion()));
    }

    /// In names of folders, dots are replaced too, so that a name such as ".." can't lead out of the result
    /// folder.
    fs::path thumbnailPath(const Cloud::File& file, const HString& suffix) const {
        // Each of these characters becomes an underscore, so a file named "A/B: new" is saved as
        // "A_B_ new.png" and its slash doesn't create a folder.
        static const QRegularExpression forbidden(R"([\\/:?"<>|])");
        const auto safe = [](const HString& name) { return Ks::toQString(name).replace(forbidden, "_"); };
        fs::path path = safe(file.name()).toStdString() + suffix + ".png";
        // Puts the parent folders in front from the inside out. Files with the same name in
        // different folders therefore don't overwrite each other, and the comparison finds a
        // picture under the same relative path on both sides.
        for (auto folder = file.parent(); folder; folder = folder->parent())
            path = safe(folder->name()).replace(u'.', u'_').toStdString() / path;
        return folder_ / path;
    }

    /// Returns the thumbnail. If it is missing, the function waits, but only while uploads are running that
    /// may still create it.
    static HString downloadThumbnail(const HString& id) {
        // Allows 20 requests with at most 19 pauses between them, so a stuck upload can't block
        // the test forever.
        constexpr int mostRequests = 20;
        for (int request = 1;; ++request) {
            // The queue is examined before the request. If the last upload ends while the request
            // is running, this is still true, and one more request can fetch the new picture.
            const bool mayCome =
                Browser::get()->isOnline() && Ks::CloudService::CloudFileStore::get()->numQueuedFiles() > 0;
            HString data = Browser::get()->getThumbnailAsync(id, {});
            if (!data.empty() || !mayCome || request == mostRequests)
                return data;
            Ks::Utility::sleep(5.0);
        }
    }

    void writeThumbnail(const Cloud::File& file, const HString& id, const HString& suffix) {
        const HString data = downloadThumbnail(id);
        if (data.empty())
            return status_.addError(L"Fail to download thumbnail for " + ToIString(file.name()) + L".");
        // The data consists of a header, a comma and the picture in Base64. Just the part after
        // the comma is decoded.
        const auto comma = data.find(',');
        if (comma == data.npos)
            return status_.addError(L"Thumbnail corrupted for " + ToIString(file.name()) + L".");
        const fs::path path = thumbnailPath(file, suffix);
        std::error_code error;
        // `create_directories` returns false if the folder already exists, so the error code is
        // tested and not the result.
        if (fs::create_directories(path.parent_path(), error); error)
            return status_.addError(ToIString(error.message()));
        const QByteArray picture = QByteArray::fromBase64(QByteArray::fromStdString(data.substr(comma + 1)));
        if (Ks::FileUtil::writeFile(path, picture.toStdString()).isError())
            status_.addError(L"Fail to write thumbnail " + ToIString(path) + L".");
    }

    const Settings& settings_;
    const fs::path folder_;
    Status& status_;
    /// The state of files that are still being uploaded.
    std::map<HString, int> uploads_;
};

// ---- the validator

class CloudBrowserValidator : public Ks::Test::TestValidator {
public:
    CloudBrowserValidator(const HString& type, const HString& instance, Settings settings)
        : TestValidator(type, instance, {}), settings_(std::move(settings)) {}

private:
    // Empties the result folder first, since thumbnails from a previous run would otherwise remain
    // beside the new ones. Failing to remove it is a warning, failing to create it an error. The
    // thumbnails are written during the traversal, "content.xml" at the end.
    void onGenerateResult(const Ks::Test::TestContext&, const fs::path& result, Status& status) override {
        std::error_code error;
        if (fs::remove_all(result, error); error)
            status.addWarning(L"Fail to remove folder from previous run: " + ToIString(error.message()));
        if (fs::create_directories(result, error); error)
            status.addError(ToIString(error.message()));
        Ks::XMLDocument document;
        document.setRoot(document.createNode("CloudBrowser"));
        TranscriptWriter(settings_, result, status).writeObject(settings_.rootObject, document.root());
        document.save(result / "content.xml", status);
    }

    void onCompare(const Ks::Test::TestContext&, const fs::path& result, const fs::path& baseline,
                   Status& status) override {
        // The baseline is loaded first, and the result only if that succeeded, so a missing
        // baseline gives one error and not two.
        const XMLNode theirs = contentOf(baseline, status);
        const XMLNode ours = theirs ? contentOf(result, status) : XMLNode();
        if (!ours)
            return;
        compareNodesTree(theirs, ours, status);
        if (settings_.thumbnails)
            compareThumbnails(result, baseline, status);
    }

    void fail(const wchar_t* text, const fs::path& path, Status& status) const {
        status.addError(withArguments(text, {ToIString(GetStrType()), ToIString(path)}));
    }

    XMLNode contentOf(const fs::path& folder, Status& status) const {
        Ks::XMLDocument document;
        // The loader's own messages are discarded in favour of a single error that names the
        // validator and the folder.
        if (Status ignored; !document.load(folder / "content.xml", ignored))
            fail(L"Error: %1%: No valid content file - '%2%'", folder, status);
        return document.root();
    }

    // The baseline decides which pictures are compared. Each one is looked up in the result under
    // the same relative path, for example "My Folder/My File_v2.png".
    void compareThumbnails(const fs::path& result, const fs::path& baseline, Status& status) const {
        std::error_code error;
        // If the folder can't be opened or read further, the iterator becomes equal to `end` and
        // the loop stops. The reason is reported after the loop.
        for (fs::recursive_directory_iterator entry(baseline, error), end; entry != end;
             entry.increment(error)) {
            const fs::path& path = entry->path();
            if (entry->is_regular_file() &&
                Ks::Strings::equalIgnoringCase(ToIString(path.extension()), L".png"))
                compareThumbnail(result / path.lexically_relative(baseline), path, status);
        }
        if (error)
            status.addError(ToIString(error.message()));
    }

    void compareThumbnail(const fs::path& image, const fs::path& baseline, Status& status) const {
        // "My File_v2.png" gets the diff "My File_v2.diff.png" beside it in the result folder. The
        // copy is needed because `replace_extension` changes the path itself.
        const fs::path diff = fs::path(image).replace_extension(".diff.png");
        // A missing diff is no error for `remove`, so this fails only if an old one can't be
        // deleted.
        if (std::error_code error; fs::remove(diff, error), error)
            return fail(L"Error: %1%: Fail to remove diff from previous run %2%", diff, status);
        if (!fs::exists(image))
            return fail(L"Error: %1%: Can't compare with baseline. Thumbnail is missing %2%", image, status);
        const int count =
            Ks::Scene::IBitmapComparer(settings_.pixelColorTolerance, 2, 2).diff(baseline, image, diff);
        // A negative count means that the pictures couldn't be compared. A count equal to the
        // tolerance still passes: by default 1000 differing pixels are accepted and 1001 are not.
        if (count < 0)
            status.addError(L"Image size or format mismatch : " + ToIString(image) + L".");
        else if (count > settings_.pixelCountTolerance)
            status.addError(L"Mismatch in " + std::to_wstring(count) + L" pixels.\nScreenshot: " +
                            ToIString(diff));
    }

    const Settings settings_;
};

// ---- the four validations

using Ks::Test::Validation::FlagDef;

// Builds one of the four commands, which differ in the letter for the path, the texts and the
// flags. The kind "Folder" gives the name "CloudBrowserFolder", which is also the validator's
// type.
ValidationDef define(const HString& kind, char letter, const HString& description, const HString& example,
                     std::vector<FlagDef> flags) {
    const HString name = "CloudBrowser" + kind;
    // Captures by value, because the function is stored in the definition and runs after `define`
    // has returned.
    const auto run = [name, letter](const Parameters& parameters, Status& status) {
        Settings settings;
        readSettings(settings, status, parameters, letter);
        if (status.isOk())
            CloudBrowserValidator(name, Ks::ToHString(parameters[0]), settings).validate(status);
    };
    // `acceptAll` doesn't check the parameters, since `readSettings` reports their errors.
    return {name,
            "CloudWorkflow",
            description,
            run,
            std::move(flags),
            {nameParameter(), {kind, kind + " to validate.\nUse example:\n" + example, example}},
            ValidationDef::acceptAll};
}

// These flags must stay above `validations`: objects in one source file are initialized in the
// order of their definition, and the table copies them.
const FlagDef files("Files", "Validate files in a folder or project");
const FlagDef folders("Folders", "Validate folders in a folder or project");
const FlagDef relationships("Relationships", "Validate file relationships");
const FlagDef versions("Versions", "Validate file versions");

// Each letter must fit its kind, since `readSettings` puts it into the path that is resolved.
const ValidationDef validations[] = {
    define("Project", 'G', "Validate the Project information in Data Panel.", "Automations_1",
           {files, folders, relationships, versions, {"Users", "Validate users of a project"}}),
    define("Folder", 'F', "Validate the Folder information in Data Panel.", "Automations_1/My Folder",
           {files, folders, relationships, versions}),
    define("File", 'L', "Validate the File information in Data Panel.", "Automations_1/My Folder/My File",
           {relationships,
            {"Milestones", "Validate file milestones"},
            {"PimMetadata", "Validate file pim metadata"},
            versions}),
    define("Version", 'V', "Validate the Design Version in Data Panel.", "Automations_1/My Folder/My File?2",
           {}),
};

}  // namespace
}  // namespace Ku

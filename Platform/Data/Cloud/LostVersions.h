#pragma once

#include "Platform/Data/Service/Records.h"

#include <set>

namespace Ks {
struct AutoSavedFileInfo;
class Document;
class LinkInfo;
}  // namespace Ks

/// Handles service data that were restored from a backup which is older than the cached files.
namespace Ks::CloudService {

class FileCache;
struct CloudFile;
class UploadQueue;

/// Called at sign-in, before anything is opened or uploaded. If a project has lost a cached version, this
/// version becomes a recovery copy, and the cache gets the project's version instead. Saves that wait for
/// their upload stay in the cache. If only the stored file of a version is missing, stores it again.
void keepLostVersions(FileCache& cache, const UploadQueue& uploads);

/// A save replaces the cached file, and may wait for its upload when an older backup is put back. Then only
/// this computer has the design's last version, if that stays beside the cached file until the save has
/// arrived. `content` is the file with this version.
void keepLastVersion(const std::filesystem::path& content, const std::filesystem::path& cached);
/// Has to be called when no save of the design is waiting any more.
void forgetLastVersion(const std::filesystem::path& cached);

/// Called at sign-in, after the folder of the service was replaced by that of another account. Makes recovery
/// copies of the designs that accounts which the service doesn't know have on this computer, unless these
/// belong to somebody else. Their own files stay, since their projects may be put back.
void offerFilesOfFormerAccounts(const HString& user);
/// Returns these accounts. Their unsaved work is offered to the signed-in user, too.
std::set<HString> formerAccounts();

/// Makes the copy of a lost version stand for an earlier one, which becomes a design of its own when it is
/// recovered. Has to be called if its design has newer work that was made from it.
void becomeEarlier(AutoSavedFileInfo& copy);

/// Returns the version that the work in a file is based on. This is `versionUrn`, unless the service has lost
/// that version. Then it is the newest version that is older than the file. If the clock was set back, all
/// may be newer; then it is the first one. Empty if the design has no version.
HString knownVersion(const HString& versionUrn, const std::filesystem::path& work);

/// Returns the standard design that a recovered configured one converts again when it is saved, because its
/// project has lost the conversion. Empty for any other design, and if the standard design has newer work.
HString convertsAgain(const Document& recovered);

/// Called before a recovered design that its project has lost becomes an item again. If it has changes that
/// could only be saved there, its record says so again, so that assemblies find them.
void noteMoved(const Document& recovered, JSONNode& arguments);

/// Returns the designs whose newest work is a version that the service has lost, and that this computer can
/// recover. Must be called on the user-interface thread.
std::set<HString> recoverableDesigns();
/// Whether the design is one of them. A configuration comes back only with its configured design.
bool canRecoverNewest(const HString& lineageUrn);

/// Returns the links of a recovery copy as they are when it is opened: if it shows versions that the service
/// has lost, these links lead to the designs that the versions become when they are recovered.
std::vector<std::shared_ptr<LinkInfo>> linksOf(const IString& recoveryFile);

/// Called when a design is opened, with its record if it is in the cache. The service may have lost versions
/// to which the design refers, and other work may have got their numbers. Marks geometry of such versions as
/// out of date. If the user has chosen them for components, shows what can be recovered of them, or tells
/// him.
void noteLostReferences(Document& opened, const CloudFile* cached);
/// Has to be called when a design was saved, since its file has these marks then.
void forgetLostReferences(const std::filesystem::path& saved);

}  // namespace Ks::CloudService

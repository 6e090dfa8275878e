#include "Platform/Data/Documents/RecordedObjects.h"

#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Documents/Asset.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/Selection.h"

#include <map>
#include <mutex>

#include <QtCore/QRegularExpression>

namespace Ks::RecordedObjects {

namespace {

const QString madeMark = "made";

/// By the number of a recording or replay: the last id in a design before it got its first object there.
using LastIds = std::map<int, EntityId>;

/// The versions of a design, and its copies that are open at the same time, give the same ids to different
/// objects. So each open document has its own last ids, by its `sessionWideID`. Its file keeps them, by its
/// content, since the recording may close the design and open it again.
struct {
    std::mutex mutex;
    std::map<std::uint32_t, LastIds> open;
    std::map<HString, LastIds> saved;
} lastIds;

/// The last id in the design before the present recording or replay has made objects there, or 0 if it has
/// made none. What was made inside it by another replay or a script counts, too.
EntityId lastBefore(const Asset& asset) {
    const std::lock_guard lock(lastIds.mutex);
    const LastIds& runs = lastIds.open[asset.document()->sessionWideID()];
    auto run = runs.lower_bound(TranscriptMgr::get()->runNumber());
    EntityId last = run == runs.end() ? 0 : run->second;
    for (; run != runs.end(); ++run)
        last = std::min(last, run->second);
    return last;
}

/// The name of a component as a word. In a replay, an instance may get another number behind its name, and so
/// may a file that the recording makes. The root component has the name of its design, which the line that
/// opens it has checked. Bodies have none here, since the recording itself may rename them, and is replayed
/// again. With `hasNumber`, the name keeps the number of its file.
QString nameOf(Entity& object, bool hasNumber = false) {
    static const QRegularExpression numberOfFile(R"( \(\d+\))"), numberOfInstance(R"(:\d+$)"),
        separators(R"([\s/]+)");
    const auto* const instance = query<Comp::ComponentInstance>(&object);
    if (!instance || instance->isRootComponentInstance())
        return {};
    QString name = toQString(LinkUsers::shownName(*instance)).remove(numberOfInstance);
    const auto link = instance->linkInfo();
    if (!hasNumber && link && CloudBrowser::Transcript::Object::isMade(ToHString(link->lineageId())))
        name.remove(numberOfFile);
    return name.replace(separators, "_");
}

}  // namespace

void noteNew(const Document& design, EntityId last) {
    const int run = TranscriptMgr::get()->runNumber();
    const std::lock_guard lock(lastIds.mutex);
    EntityId& first = lastIds.open[design.sessionWideID()].try_emplace(run, last).first->second;
    // Smaller if the design was opened again after its newest objects were deleted.
    first = std::min(first, last);
}

void noteWritten(const Document& design, const IString& path) {
    const std::lock_guard lock(lastIds.mutex);
    if (const auto ids = lastIds.open.find(design.sessionWideID()); ids != lastIds.open.end())
        lastIds.saved[DesignFile::contentOf(path)] = ids->second;
}

void noteRead(const Document& design, const HString& content) {
    const std::lock_guard lock(lastIds.mutex);
    if (const auto ids = lastIds.saved.find(content); ids != lastIds.saved.end())
        lastIds.open[design.sessionWideID()] = ids->second;
}

IString toText(const ObjectPath& path) {
    QStringList words;
    for (const auto& entity : path.entities()) {
        const EntityId last = entity->isDeleted() ? entity->id() : lastBefore(*entity->asset());
        const QString name = nameOf(*entity);
        words += (last > 0 && entity->id() > last ? madeMark + QString::number(entity->id() - last)
                                                  : QString::number(entity->id())) +
                 (name.isEmpty() ? "" : "=" + name);
    }
    return words.join('/').toStdWString();
}

ObjectPath find(Asset* asset, const IString& text, Status& status) {
    ObjectPath path;
    QString ids;
    const Asset* holder = asset;
    for (const QString& word : toQString(text).split('/')) {
        const QString id = word.section('=', 0, 0), name = word.section('=', 1);
        const int made = holder && id.startsWith(madeMark) ? id.mid(madeMark.size()).toInt() : 0;
        const EntityId last = made > 0 ? lastBefore(*holder) : 0;
        ids += (ids.isEmpty() ? "" : "/") + (last > 0 ? QString::number(last + made) : id);
        path = ObjectPath::fromString(asset, ids.toStdString());
        if (path.isEmpty()) {
            status.addError(L"The active design has no object \"" + text + L"\".");
            return {};
        }
        Entity& object = *path.entities().back();
        // Earlier recordings have the number of a design that they have moved or restored.
        if (const QString present = nameOf(object);
            !name.isEmpty() && present != name && nameOf(object, true) != name) {
            status.addError((id + " is " + present + " now, not " + name + ".").toStdWString());
            return {};
        }
        if (const auto* const instance = query<Comp::ComponentInstance>(&object))
            holder = instance->targetComponent() ? instance->targetComponent()->asset() : nullptr;
    }
    return path;
}

}  // namespace Ks::RecordedObjects

#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Documents/Asset.h"
#include "Platform/Data/Documents/Selection.h"

namespace Ks {

/// A change of a design that can be undone. The caller executes it once and then destroys it.
class Request {
public:
    Request(Asset* asset, IString userName) : asset_(asset), userName_(std::move(userName)) {}
    virtual ~Request() = default;
    Request(const Request&) = delete;
    Request& operator=(const Request&) = delete;

    Asset* asset() const { return asset_.get(); }
    const IString& userName() const { return userName_; }
    /// Runs in its own transaction, which is undone when the status has an error.
    void execute(Status& status, const IString& cmdKey = {});
    void destroy() { delete this; }

protected:
    virtual void onPreExecute(Status&) {}
    virtual void onExecute(Status& status) = 0;
    virtual void onPostExecute(Status&) {}

private:
    const StrongRef<Asset> asset_;
    const IString userName_;
};

/// Renames each object; an empty name is refused.
class RenameRequest : public Request {
public:
    static RenameRequest* make(Asset* asset, std::vector<ObjectPath> paths, std::vector<IString> names);
    /// The entity whose name a renaming changes: for an instance, its component. Null for the root instance
    /// and for inserted designs, which have the names of their files.
    static Entity* named(Entity* object);
    /// Renames an object, and with a component also its instances, which have its name with a number.
    static void rename(Entity* named, const IString& name);

protected:
    void onExecute(Status& status) override;

private:
    RenameRequest(Asset* asset, std::vector<ObjectPath> paths, std::vector<IString> names);
    const std::vector<ObjectPath> paths_;
    const std::vector<IString> names_;
};

/// Deletes objects with everything in them. Deleting the last instance of a component deletes the component.
class DeleteRequest : public Request {
public:
    DeleteRequest(Asset* asset, std::vector<ObjectPath> paths);

protected:
    void onExecute(Status& status) override;

private:
    const std::vector<ObjectPath> paths_;
};

/// Puts copies of objects into a component, or moves them there when they were cut. On the screen, they keep
/// their place.
class PasteRequest : public Request {
public:
    /// `space` transforms from the target component into the design.
    PasteRequest(Asset* asset, Entity* target, std::vector<ObjectPath> sources, bool cut,
                 const DrGeMatrix3d& space = {});

protected:
    void onExecute(Status& status) override;

private:
    const StrongRef<Entity> target_;
    const std::vector<ObjectPath> sources_;
    const bool cut_;
    const DrGeMatrix3d space_;
};

namespace DataModel {

/// Implemented by objects that can be deleted. The caller owns the requests.
class IDeletable {
public:
    static const UniqueString* interfaceId() {
        static const UniqueString* id = UniqueString::find("Ks::DataModel::IDeletable", true);
        return id;
    }
    void* queryInterface(const UniqueString* id) { return id == interfaceId() ? this : nullptr; }

    virtual bool canDelete(const ObjectPath&) const { return true; }
    /// Whether selected objects of this kind are deleted by one request, from `provideMultiDeleteRequest`.
    virtual bool requiresMultiDelete(const ObjectPath&) const { return false; }
    virtual Request* provideDeleteRequest(const ObjectPath& path);
    /// Makes one request for as many of the paths as possible, and tells in `covered` which these are.
    virtual Request* provideMultiDeleteRequest(const std::vector<ObjectPath>& paths,
                                               std::vector<ObjectPath>& covered);

protected:
    ~IDeletable() = default;
};

/// Implemented by objects that can be cut, copied and moved.
class IPasteSource {
public:
    static const UniqueString* interfaceId() {
        static const UniqueString* id = UniqueString::find("Ks::DataModel::IPasteSource", true);
        return id;
    }
    void* queryInterface(const UniqueString* id) { return id == interfaceId() ? this : nullptr; }

    virtual bool canCut(const ObjectPath&) const { return true; }
    virtual bool canReorder() const { return true; }

protected:
    ~IPasteSource() = default;
};

}  // namespace DataModel

namespace CommonData {

/// Implemented by objects that may be derived from another design.
class IDerivedEntity {
public:
    static const UniqueString* interfaceId() {
        static const UniqueString* id = UniqueString::find("Ks::CommonData::IDerivedEntity", true);
        return id;
    }
    void* queryInterface(const UniqueString* id) { return id == interfaceId() ? this : nullptr; }

    virtual bool isDerived() const = 0;

protected:
    ~IDerivedEntity() = default;
};

}  // namespace CommonData
}  // namespace Ks

#include "Platform/Base/TextCommandEvents.h"

namespace Ks {

TextCommandEventSource* TextCommandEventSource::get() {
    static auto* instance = new TextCommandEventSource;
    return instance;
}

TextCommandsContext* TextCommandsContext::get() {
    static auto* instance = new TextCommandsContext;
    return instance;
}

int TextCommandsContext::add(const UniqueString* kind, void* object) {
    if (const int existing = id(object))
        return existing;
    std::lock_guard lock(mutex_);
    objects_[++lastId_] = {kind, object};
    return lastId_;
}

void TextCommandsContext::remove(const void* object) {
    std::lock_guard lock(mutex_);
    std::erase_if(objects_, [object](const auto& entry) { return entry.second.object == object; });
}

bool TextCommandsContext::getQualifiedPointer(int id, const UniqueString*& kind, void*& object) const {
    std::lock_guard lock(mutex_);
    const auto found = objects_.find(id);
    if (found == objects_.end())
        return false;
    kind = found->second.kind;
    object = found->second.object;
    return true;
}

int TextCommandsContext::id(const void* object) const {
    std::lock_guard lock(mutex_);
    for (const auto& [id, entry] : objects_) {
        if (entry.object == object)
            return id;
    }
    return 0;
}

namespace {

struct Factories {
    std::mutex mutex;
    std::vector<const SerializableObjectFactory*> list;
};

Factories& factories() {
    static auto& instance = *new Factories;
    return instance;
}

}  // namespace

SerializableObjectFactory::SerializableObjectFactory(HString name) : name_(std::move(name)) {
    std::lock_guard lock(factories().mutex);
    factories().list.push_back(this);
}

SerializableObjectFactory::~SerializableObjectFactory() {
    std::lock_guard lock(factories().mutex);
    std::erase(factories().list, this);
}

const SerializableObjectFactory* SerializableObjectFactory::findFactory(std::string_view name) {
    std::lock_guard lock(factories().mutex);
    for (const SerializableObjectFactory* factory : factories().list) {
        if (factory->name() == name)
            return factory;
    }
    return nullptr;
}

}  // namespace Ks

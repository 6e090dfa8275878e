/*
 * Keeps the living factories in one list behind a mutex, so that the name in a recording leads
 * back to its factory: constructors add themselves, destructors remove themselves, and the search
 * compares names exactly.
 */
#include "Platform/Base/TextCommandEvents.h"

namespace Ks {

TextCommandEventSource* TextCommandEventSource::get() {
    static auto* instance = new TextCommandEventSource;
    return instance;
}

namespace {

struct Factories {
    std::mutex mutex;
    std::vector<const SerializableObjectFactory*> list;
};

// Created on first use and never destroyed, so that static factories can register and leave in any
// order.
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

#pragma once

#include "Platform/Base/TextCommandEvents.h"

namespace Ku {

/// Names open designs in text commands: the document's number, then the place of the design in it, as in "3.0".
class AssetSessionSerializableObjectFactory : public Ks::SerializableObjectFactory {
public:
    AssetSessionSerializableObjectFactory() : SerializableObjectFactory(getFactoryName()) {}
    static const char* getFactoryName() { return "AssetSession"; }
    Ks::IString serialize(Ks::Object* object) const override;
    Ks::Object* deserialize(const Ks::IString& text) const override;
};

/// The same for open documents: their number.
class DocumentSessionSerializableObjectFactory : public Ks::SerializableObjectFactory {
public:
    DocumentSessionSerializableObjectFactory() : SerializableObjectFactory(getFactoryName()) {}
    static const char* getFactoryName() { return "DocumentSession"; }
    Ks::IString serialize(Ks::Object* object) const override;
    Ks::Object* deserialize(const Ks::IString& text) const override;
};

}  // namespace Ku

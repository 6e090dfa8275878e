#pragma once

#include "Platform/Base/Object.h"
#include "Platform/Base/Ref.h"

namespace Ks {

class Document;

/// One design inside a document.
class Asset : public Object, public RefCounted {
    KS_INTERFACE("Ks::Asset", Asset)
public:
    explicit Asset(Document* document) : document_(document) {}

    Document* document() const { return document_; }

private:
    Document* document_;
};

}  // namespace Ks

#pragma once

#include "Platform/Data/Documents/Document.h"

namespace Ku::Commands {

/// The reasons why a design can't be saved at its place. They don't apply to a copy, so Save As clears them,
/// and sets them again if it fails.
class ReadOnlyKinds {
public:
    explicit ReadOnlyKinds(Ks::Document* document) : document_(document) {
        for (const auto kind : {Ks::ROType::noWritePermission, Ks::ROType::sample, Ks::ROType::markedReadOnly,
                                Ks::ROType::reserved, Ks::ROType::locked}) {
            if (document->isReadOnly(kind))
                kinds_.push_back(kind);
        }
    }
    void set(bool value) const {
        for (const auto kind : kinds_)
            document_->readOnly(kind, value);
    }

private:
    Ks::Document* const document_;
    std::vector<Ks::ROType> kinds_;
};

}  // namespace Ku::Commands

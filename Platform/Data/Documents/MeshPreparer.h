#pragma once

#include "Platform/Data/Documents/Document.h"

namespace Ks {

/// Prepares the meshes of a design for drawing, which would otherwise delay its first picture. The library
/// that draws designs adds a preparer to each design.
class MeshPreparer : public AssetExtension {
    KS_INTERFACE("Ks::MeshPreparer", MeshPreparer, AssetExtension)
public:
    /// Reports to the thread's progress, and ends early when that is cancelled.
    virtual void prepare() = 0;

    /// Called on any thread, for a document that is not open yet.
    static void prepareAll(const Document& document) {
        for (int i = 0; i < document.assets(); ++i)
            if (auto* preparer = query<MeshPreparer>(document.asset(i)->adapter()))
                preparer->prepare();
    }
};

}  // namespace Ks

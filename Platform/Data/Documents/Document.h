#pragma once

#include "Platform/Data/Documents/Asset.h"

namespace Ks {

/// An open file with its designs.
class Document : public Object, public RefCounted {
    KS_INTERFACE("Ks::Document", Document)
public:
};

}  // namespace Ks

#pragma once

#include "Platform/Base/Ref.h"
#include "Platform/Data/Documents/Entity.h"

namespace Ks {

/// A part of an asset's data, which has its own part in the design file: the design itself, or its settings.
class Segment : public Object, public RefCounted {
    KS_INTERFACE("Ks::Segment", Segment)
public:
    Segment(HString name, Asset* asset) : name_(std::move(name)), asset_(asset) {}

    const HString& name() const { return name_; }
    Asset* asset() const { return asset_; }
    std::vector<Entity*> entities() const;
    IString toString() const;

private:
    const HString name_;
    Asset* const asset_;
};

}  // namespace Ks

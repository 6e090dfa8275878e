#pragma once

#include "Platform/Base/Ref.h"
#include "Platform/Data/Documents/Entity.h"

namespace Ks {

/// A part of an asset's data that is stored by itself. Objects that are never stored can have one too.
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

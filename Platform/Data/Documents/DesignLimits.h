#pragma once

#include "Platform/Base/Status.h"

namespace Ks {

class Asset;

/// What a design from a file must keep to, so that walking and drawing it neither overflows nor runs forever.
namespace DesignLimits {

/// From the origin, in centimetres.
constexpr double farthest = 1e9;
/// Beyond this, sizes and angles overflow in the single precision that pictures are made in.
constexpr double largestNumber = 1e15;

/// Checks the design together with those it refers to, as far as they are open. The error names `path`; its
/// code is "DAMAGED" for an object that contains itself, else "LIMIT".
Status check(const Asset& asset, const IString& path);

}  // namespace DesignLimits
}  // namespace Ks

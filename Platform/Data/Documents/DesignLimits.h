#pragma once

#include "Platform/Base/Status.h"

namespace Ks {

class Asset;

/// Limits for designs from files, so that processing and drawing them neither overflows nor runs forever.
namespace DesignLimits {

/// The largest distance from the origin, in centimetres.
constexpr double farthest = 1e9;
/// Larger sizes and angles would overflow in the single precision of pictures.
constexpr double largestNumber = 1e15;

/// Checks a design and all loaded designs that it refers to. The error names `path`. Its code is "DAMAGED"
/// for an object that contains itself, else "LIMIT".
Status check(const Asset& asset, const IString& path);

}  // namespace DesignLimits
}  // namespace Ks

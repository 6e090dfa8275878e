#pragma once

#include "Platform/Base/Resource.h"

namespace Ku {

/// Additional style rules of a module for all themes. They take effect when `Theme` gives the application its
/// look.
class IStyleCollector {
public:
    IStyleCollector(const IStyleCollector&) = delete;
    IStyleCollector& operator=(const IStyleCollector&) = delete;

    virtual const Ks::Resource* styleSheet() const = 0;

protected:
    IStyleCollector();
    virtual ~IStyleCollector();
};

}  // namespace Ku

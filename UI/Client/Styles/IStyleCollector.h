#pragma once

#include "Platform/Base/Resource.h"

namespace Ku {

/// A module's own rules, which follow the application's in every theme. Known while it lives.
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

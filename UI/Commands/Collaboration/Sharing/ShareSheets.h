#pragma once

#include "UI/Client/Framework/CommandContext.h"

namespace Ku::Commands {

/// A desktop's ways to hand a picture to somebody. Without one, Share Screenshot stays hidden.
class IShareSheetsHandler {
public:
    enum Target { airDrop, email, flicker, iPhoto, messages, twitter };

    /// The one that exists, or null.
    static IShareSheetsHandler* get() { return instance_; }

    virtual bool onIsApplicable(const CommandContext& context) const = 0;
    virtual bool onIsVisible(const CommandContext& context) const = 0;
    virtual bool canShareImage(Target target) const = 0;
    /// The file is gone when this returns.
    virtual void shareImage(Target target, const Ks::IString& path) = 0;

protected:
    IShareSheetsHandler() { instance_ = this; }
    ~IShareSheetsHandler() { instance_ = nullptr; }

private:
    static IShareSheetsHandler* instance_;
};

}  // namespace Ku::Commands

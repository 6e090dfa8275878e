#pragma once

#include "UI/Client/Framework/CommandContext.h"

namespace Ku::Commands {

/// Passes pictures to other programs of the desktop. Without a handler, Share Screenshot is hidden.
class IShareSheetsHandler {
public:
    enum Target { airDrop, email, flicker, iPhoto, messages, twitter };

    /// Returns null if there is no handler.
    static IShareSheetsHandler* get() { return instance_; }

    virtual bool onIsApplicable(const CommandContext& context) const = 0;
    virtual bool onIsVisible(const CommandContext& context) const = 0;
    virtual bool canShareImage(Target target) const = 0;
    /// The caller deletes the file after this call.
    virtual void shareImage(Target target, const Ks::IString& path) = 0;

protected:
    IShareSheetsHandler() { instance_ = this; }
    ~IShareSheetsHandler() { instance_ = nullptr; }

private:
    static IShareSheetsHandler* instance_;
};

}  // namespace Ku::Commands

#pragma once

#include "Platform/Base/Text.h"

namespace Ks {
class ImageResource;
class ImageSetResource;
}  // namespace Ks

namespace Ku {

struct ToolTipInfo {
    ToolTipInfo() = default;
    ToolTipInfo(Ks::IString base, Ks::IString description = {}, Ks::ImageResource* image = nullptr,
                Ks::HString helpTopic = {}, int format = 0)
        : base(std::move(base)),
          description(std::move(description)),
          image(image),
          helpTopic(std::move(helpTopic)),
          format(format) {}

    Ks::IString base;
    Ks::IString description;
    Ks::ImageResource* image = nullptr;
    Ks::HString helpTopic;
    int format = 0;
};

/// The texts and pictures of a command, a control or an entry of a list. Commands are found by their key.
/// Lists compare the addresses of their entries, since the texts may be equal.
class Info {
public:
    Info() = default;
    Info(Ks::IString key, Ks::IString name, Ks::ImageSetResource* icon = nullptr, ToolTipInfo tooltip = {},
         Ks::HString shortcut = {})
        : key_(std::move(key)),
          name_(std::move(name)),
          icon_(icon),
          tooltip_(std::move(tooltip)),
          shortcut_(std::move(shortcut)) {}
    Info(Ks::IString key, Ks::IString name, const Ks::HString& shortcut)
        : Info(std::move(key), std::move(name), nullptr, {}, shortcut) {}
    virtual ~Info() = default;

    const Ks::IString& key() const { return key_; }
    const Ks::IString& name() const { return name_; }
    void name(Ks::IString name) { name_ = std::move(name); }
    Ks::ImageSetResource* icon() const { return icon_; }
    void icon(Ks::ImageSetResource* icon) { icon_ = icon; }
    const ToolTipInfo& tooltip() const { return tooltip_; }
    void tooltip(ToolTipInfo tooltip) { tooltip_ = std::move(tooltip); }
    /// As Qt writes key sequences: "Ctrl+Shift+F".
    const Ks::HString& shortcut() const { return shortcut_; }
    void shortcut(Ks::HString shortcut) { shortcut_ = std::move(shortcut); }

    static Info* emptyInfo() {
        static Info info;
        return &info;
    }

private:
    Ks::IString key_;
    Ks::IString name_;
    Ks::ImageSetResource* icon_ = nullptr;
    ToolTipInfo tooltip_;
    Ks::HString shortcut_;
};

}  // namespace Ku

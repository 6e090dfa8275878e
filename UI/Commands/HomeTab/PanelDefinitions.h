#pragma once

#include "UI/Commands/CDE/CDEComponentDef.h"

namespace Ku {

/// The definition of one of the home tab's pages. The pages share most of their configuration.
class PanelDef : public CDEComponentDef {
public:
    /// The feature switches that a page gets whenever the hub changes.
    static Ks::JSONNode scopeFeatureConfig();

protected:
    using CDEComponentDef::CDEComponentDef;
    void onInitConfig() override;
    void onUpdateConfig() override;

    void setFeature(const Ks::HString& name, bool on) { setFeatureConfig(name, on ? "true" : "false"); }
    void copyFlags(std::initializer_list<const char*> names);
    /// Adds the configuration for pages that show the properties of files.
    void configureProperties();
};

/// The home tab as a single page.
class HomeTabDef : public PanelDef {
public:
    static HomeTabDef* get();

private:
    HomeTabDef() : PanelDef(L"veltra-home-tab") {}
    void onUpdateConfig() override;
};

/// The home tab's right panel, if the home tab consists of two pages.
class ContentPanelDef : public PanelDef {
public:
    static ContentPanelDef* get();

private:
    ContentPanelDef() : PanelDef(L"veltra-content-panel") {}
    void onUpdateConfig() override;
};

/// The home tab's left panel, if the home tab consists of two pages.
class SidePanelDef : public PanelDef {
public:
    static SidePanelDef* get();

private:
    SidePanelDef() : PanelDef(L"veltra-side-panel") {}
};

}  // namespace Ku

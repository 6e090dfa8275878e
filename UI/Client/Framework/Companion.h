#pragma once

#include "UI/Client/Framework/InputControl.h"

#include <QtCore/QScopeGuard>

#include <list>

namespace Ku {

/// Extends a command definition or an input, which needn't know about it. In most cases it is their user
/// interface.
class ScCompanionBase : public Ks::Object, public Ks::RefCounted {
    KS_INTERFACE("Ku::ScCompanionBase", ScCompanionBase)
public:
    virtual void onPostCreationCompanion() {}
};

/// The companion that makes the control of a command definition.
class CommandDefinitionUI : public ScCompanionBase, public IButtonControlHandler {
    KS_INTERFACE("Ku::CommandDefinitionUI", CommandDefinitionUI, ScCompanionBase)
public:
    /// Returns the control, which the companion owns. The first call makes it.
    virtual InputControl* onInputControl() { return nullptr; }
    /// Called by the definition's `updateInputControl`, to update the control.
    virtual void onUpdateSelectedControl(const CommandContext&) {}
    /// Called when the entries of a list control are out of date. They are made again when it is shown next.
    virtual void onClearListControl() {}
};

/// Makes the companions of one class of definitions or inputs. Creators register while their library loads:
///     static const auto registered = CompanionFactory<OpenCmdDef>::get()->add(
///         [](OpenCmdDef* definition) { return Ks::makeRef<OpenCmdDefUI>(definition); });
template <class Notifier>
class CompanionFactory {
public:
    using Creator = std::function<Ks::StrongRef<ScCompanionBase>(Notifier*)>;

    static CompanionFactory* get() {
        static CompanionFactory instance;
        return &instance;
    }
    /// The creator is used until the result is destroyed, which happens before its library is unloaded.
    [[nodiscard]] auto add(Creator creator) {
        const auto place = creators_.insert(creators_.end(), std::move(creator));
        return qScopeGuard([this, place] { creators_.erase(place); });
    }
    std::vector<Ks::StrongRef<ScCompanionBase>> make(Notifier* notifier) const {
        std::vector<Ks::StrongRef<ScCompanionBase>> made;
        for (const Creator& creator : creators_) {
            if (auto companion = creator(notifier)) {
                companion->onPostCreationCompanion();
                made.push_back(companion);
            }
        }
        return made;
    }

private:
    std::list<Creator> creators_;
};

/// A definition whose companions make its control. They are made when they are first needed, since they may
/// be registered after the definition.
template <class Self>
class CompanionedCommandDefinition : public CommandDefinition {
public:
    using CommandDefinition::CommandDefinition;

    const std::vector<Ks::StrongRef<ScCompanionBase>>& companions() {
        if (companions_.empty())
            companions_ = CompanionFactory<Self>::get()->make(static_cast<Self*>(this));
        return companions_;
    }
    template <class Companion, class... Parameters, class... Arguments>
    void tell(void (Companion::*operation)(Parameters...), const Arguments&... arguments) {
        for (const auto& companion : companions()) {
            if (auto* typed = dynamic_cast<Companion*>(companion.get()))
                (typed->*operation)(arguments...);
        }
    }

protected:
    InputControl* onInputControl() override {
        for (const auto& companion : companions()) {
            auto* ui = dynamic_cast<CommandDefinitionUI*>(companion.get());
            if (InputControl* control = ui ? ui->onInputControl() : nullptr)
                return control;
        }
        return nullptr;
    }
    void onUpdateInputControl(const CommandContext& context) override {
        tell(&CommandDefinitionUI::onUpdateSelectedControl, context);
    }

private:
    std::vector<Ks::StrongRef<ScCompanionBase>> companions_;
};

}  // namespace Ku

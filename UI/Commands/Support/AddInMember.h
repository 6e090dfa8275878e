#pragma once

#include <functional>
#include <memory>
#include <string_view>

namespace Ku::Commands {

/// An object that exists as long as this module is loaded, such as a command definition. Its source file
/// registers it:
///     KU_ADDIN_MEMBER(CycleTabsForwardCmdDef);
/// The list in CommandsAddIn.cpp defines the order in which these objects are created.
class AddInMember {
public:
    /// `make` may return null if the object isn't needed in this run.
    AddInMember(std::string_view className, std::function<std::shared_ptr<void>()> make);
};

}  // namespace Ku::Commands

#define KU_ADDIN_MEMBER(Class)                                                        \
    static const ::Ku::Commands::AddInMember addInMember##Class {                     \
#Class, []() -> std::shared_ptr < void> { return std::make_shared<Class>(); } \
    }

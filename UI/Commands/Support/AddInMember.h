#pragma once

#include <functional>
#include <memory>
#include <string_view>

namespace Ku::Commands {

/// An object that lives from the loading of this module to its unloading: a command definition, a shell
/// factory. Such an object enters itself in its own source file:
///     KU_ADDIN_MEMBER(MinimizeCmdDef);
/// Its place among the others is given by the list in CommandsAddIn.cpp.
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

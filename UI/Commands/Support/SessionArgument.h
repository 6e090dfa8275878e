#pragma once

#include "Platform/Base/TextCommand.h"
#include "Platform/Base/TextCommandEvents.h"
#include "UI/Client/Framework/CommandContext.h"

namespace Ku::Commands {

/// The arguments for `KuCommands.<name> <session>`, which runs a command for one of the open designs. A
/// session is named by the `sessionWideID` of its document and the position of the design in the document:
/// "12:0". Any other word is an error, since the next lines of a script would act on the wrong design.
inline void sessionArgument(const Ks::TextCommandParameters& parameters, CommandContext& context) {
    const auto* const sessions = Ks::SerializableObjectFactory::findFactory("AssetSession");
    Ks::Object* const session =
        sessions && parameters.parameters() == 1 ? sessions->deserialize(parameters[0]) : nullptr;
    if (!session)
        throw std::invalid_argument(
            "\"" + Ks::ToHString(parameters[0]) +
            "\" is no open design. Write the number that Document.Open has printed, and "
            "the design's position in its document, as in 12:0");
    context.addArgument(CommandContext::assetSessionArgumentName(), session);
}

}  // namespace Ku::Commands

/*
 * Provides a text command that lists the built-in appearances or gives one to a body of the
 * default document. The body is looked up by name among the entities of the active asset, and the
 * change is made in a transaction.
 */
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/LinkedGeometry.h"
#include "Platform/Scene/Photo/Appearance.h"

namespace Ks::Scene {

namespace {

TextCommandResult applyAppearance(const TextCommandParameters& parameters) {
    IString text;
    // A body name without an appearance also gives the list.
    if (parameters.parameters() < 2) {
        for (const IString& name : Appearance::names())
            text += name + L"\n";
        return {0, text};
    }
    Document* const document = Utility::getDefaultDocument(text);
    if (!document)
        return {1, text};
    for (const auto& [id, entity] : document->activeAsset()->entities()) {
        if (auto* const body = query<Geometry::Body>(entity.get());
            body && !LinkedGeometry::isMissing(*body) && body->name() == parameters[0]) {
            TransactionScope step(document->transactionMgr(), L"Appearance", L"TextCommand");
            // The name isn't checked against the table: an unknown one is stored too, and then
            // drawn as satin plastic.
            body->appearance(parameters[1]);
            step.commit();
            // Only the first match changes, even if other bodies share its name.
            return {};
        }
    }
    return {1, L"The design has no body of this name."};
}

const TextCommandFunction appearanceText{
    "Graphics", "Appearance",
    "[<body> <appearance>] Gives a body an appearance, or lists them; other names count as imported", "%s %s",
    applyAppearance};

}  // namespace

}  // namespace Ks::Scene

/*
 * Sets up and tears down a running application around a test. The constructor runs the
 * initializers before it loads the add-in and creates the workspace; the destructor closes the
 * documents first, then the workspaces, and unloads the add-in last. The static helpers ask global
 * managers, so their answers depend on what is active at the moment of the call.
 */
#pragma once

#include "Platform/Base/AddIn.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/AddIn/CommandsAddIn.h"
#include "UI/Commands/Support/SharedWorkflows.h"

namespace Tests {

/// The application after its start: all commands, and a window without a design.
class OpenWindow : public testing::Test {
protected:
    OpenWindow() {
        Ks::Initializer::runAll();
        addIn->onPostLoad();
        workspace = Ku::WorkspaceMgr::get()->create();
    }
    ~OpenWindow() override {
        // Index 0 is read again in each round, so the loop needs close() to take the document out
        // of the count.
        while (documents->documents() > 0)
            documents->document(0)->close();
        Ku::WorkspaceMgr::get()->closeAll();
        // The add-in gets two unload passes, first with false and then with true, while its object
        // still exists; the member is destroyed after this body.
        addIn->onUnload(false);
        addIn->onUnload(true);
        Ku::ScriptedAnswers::get()->clear();
    }

    /// Creates a design in a new tab.
    Ks::Document* newDesign(const Ks::IString& name) {
        Ks::Status status;
        Ks::Document* const document =
            Ku::Commands::SharedWorkflows::createNewDocument(status, Ks::veltraAssetType, name);
        Ku::SessionMgr::documentSession(document)->activateDocument();
        return document;
    }
    static void change(Ks::Document* document) {
        const auto* const design =
            Ks::query<Ks::Comp::ComponentAssetAdapter>(document->activeAsset()->adapter());
        design->insert(design->newComponent(L"Bolt"), design->rootComponent(), {});
    }
    static Ku::CommandDefinition* command(const wchar_t* id) {
        return Ku::CommandDefinitionMgr::get()->findCommandDefinitionById(id);
    }
    static bool isOffered(const wchar_t* id) {
        // Needs the id of a registered command, because the lookup result is used directly.
        return command(id)->isAvailable(Ku::CommandContext::activeContext(Ku::CommandContext::menu));
    }
    static std::vector<Ks::IString> tabs() {
        std::vector<Ks::IString> texts;
        for (int i = 0; i < Ku::ApplicationBar::get()->tabs(); ++i)
            texts.push_back(Ku::ApplicationBar::get()->tabText(i));
        return texts;
    }
    static Ks::Document* shown() {
        const Ku::DocumentSession* const session = Ku::SessionMgr::get()->activeDocumentSession();
        // Null when no document session is active, so callers can use the result as a condition.
        return session ? session->document() : nullptr;
    }

    std::unique_ptr<Ks::IUIAddIn> addIn = Ku::Commands::makeCommandsAddIn();
    Ks::DocumentMgr* const documents = Ks::DocumentMgr::get();
    Ku::Workspace* workspace = nullptr;
};

}  // namespace Tests

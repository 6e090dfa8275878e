/*
 * Fills a signed-in service before each test with a project that holds a folder within a folder,
 * two files in its root and one file in the innermost folder.
 */
#pragma once

#include "Platform/Base/Files.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Service/LocalService.h"
#include "Tests/Support/SignedIn.h"
#include "Tests/Support/TestSupport.h"

namespace Tests {

/// The service with a new project.
class ProjectTest : public ::testing::Test, protected SignedIn {
protected:
    void SetUp() override {
        hub = service.hubs().at(0).id;
        // A failed assertion leaves SetUp() here, so the later calls don't run with ids that were
        // never filled in.
        ASSERT_TRUE(service.createProject(hub, "Bridge", project).isOk());
        ASSERT_TRUE(service.createFolder(project.rootFolderId, "zeta", zeta).isOk());
        // Needs the id that the call before has written into zeta.
        ASSERT_TRUE(service.createFolder(zeta.id, "inner", inner).isOk());
        add("alpha", project.rootFolderId);
        add("Beta", project.rootFolderId);
        add("deep", inner.id);
    }

    Ks::HString add(const Ks::HString& name, const Ks::HString& folderId,
                    const Ks::HString& extension = "v3d") {
        return addFile({.folderId = folderId, .name = name, .extension = extension});
    }

    Ks::HString hub;
    Ks::Store::Project project;
    Ks::Store::Folder zeta, inner;
};

}  // namespace Tests

/*
 * Checks that the configuration file of the commands add-in is valid against the add-in schema.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Test/UnitTest.h"
#include "Platform/Base/XmlSchema.h"

namespace {

class TestkuCommandsAddInConfigureUnitTests : public Ks::UnitTest {
public:
    TestkuCommandsAddInConfigureUnitTests()
        : UnitTest("KorvaneCore", "kuCommandsAddInConfigureUnitTests",
                   "UI/Commands/Configuration/UnitTests/ConfigurationUnitTests") {}

private:
    void run() override {
        // Both paths start at the core add-in directory and are spelled out here, so moving or
        // renaming either file makes this test fail until its path is adapted.
        const auto folder = Ks::PathInfo::coreAddInDirectory();
        const auto addInSchema = folder / "Korvane/Server/AddInMgr/Configuration/Schema/AddinSchema.xsd";
        const auto addInConfigure = folder / "Korvane/UI/Commands/Configuration/KuCommands10.xml";
        Assert(Ks::XMLUtility::schemaValidator(addInConfigure, addInSchema),
               "XMLUtility::schemaValidator(addInConfigure, addInSchema)");
    }
};

TestkuCommandsAddInConfigureUnitTests configurationTest;

}  // namespace

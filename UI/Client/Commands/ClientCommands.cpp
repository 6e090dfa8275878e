/*
 * Finds the pictures of the commands by name, in the client's resource folder.
 */
#include "UI/Client/Commands/ClientCommands.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Resource.h"

namespace Ku::ClientCommands {

namespace {

class Pictures : public Ks::ResourceMgr {
public:
    static Pictures* get() {
        // Made on first use, so initializers in other files can ask for pictures whatever their
        // order, and never deleted.
        static auto* instance = new Pictures;
        return instance;
    }

private:
    Pictures()
        : ResourceMgr(Ks::PathInfo::coreAddInDirectory() / "Korvane" / "UI" / "Client" / "Resources") {}
};

}  // namespace

Ks::ImageSetResource* Resources::picture(const Ks::IString& name) {
    return Pictures::get()->imageSet(name);
}

Ks::ImageSetResource* Resources::Close() {
    return picture(L"Close");
}

}  // namespace Ku::ClientCommands

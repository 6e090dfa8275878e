#include "Platform/Base/Utility.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

/// Sets the icons that tabs and lists show for each type of document.
static const Ks::Initializer documentIcons([] {
    const std::pair<const char*, Ks::ImageSetResource*> icons[] = {
        {"VeltraDocType", Resources::RelatedVeltraFile()},
        {"VeltraDrawingDocType", Resources::RelatedDrawingFile()},
        {"VeltraDrawingTemplateDocType", Resources::RelatedDrawingFile()},
    };
    for (const auto& [type, icon] : icons) {
        if (const Ks::DocumentType* const known =
                Ks::DocumentMgr::get()->documentType(std::string_view(type)))
            known->icon(icon);
    }
});

}  // namespace Ku::Commands

#include "Platform/Data/Documents/DesignExperience.h"

namespace Ks {

static const HString prefix = "DesignExperience.";

StrongRef<DesignExperience> DesignExperience::create(Document* document) {
    if (!document)
        return {};
    if (document->getCustomFlag(prefix + "structure").empty())
        document->setCustomFlag(prefix + "structure", "2");
    return new DesignExperience(document);
}

StrongRef<DesignExperience> DesignExperience::find(Document* document) {
    const bool has = document && !document->getCustomFlag(prefix + "structure").empty();
    return has ? new DesignExperience(document) : nullptr;
}

int DesignExperience::number(const HString& key) const {
    return std::atoi(document_->getCustomFlag(prefix + key).c_str());
}

void DesignExperience::number(const HString& key, int value) {
    document_->setCustomFlag(prefix + key, std::to_string(value));
}

}  // namespace Ks

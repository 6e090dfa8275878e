#pragma once

namespace Ks {
class Document;
}

/// Tells the user about the designs that an open one needs and doesn't have.
namespace Ku::MissingXRefDIUtil {

/// A dialog, where the user lacks rights and can ask for them.
void showMissingXRefDialogs(const Ks::Document* document);
/// A notice with the reason for each design. It goes when nothing is missing any more.
void showWarningForMissingXRefs(const Ks::Document* document);

}  // namespace Ku::MissingXRefDIUtil

#pragma once

namespace Ks {

class Document;

/// The unsaved changes that were there before the present replay. The replay neither saves nor drops them
/// without asking the user. Changes that an earlier replay has left don't count.
namespace ChangesOfUser {

/// Whether the document has such changes now.
bool areIn(const Document& document);
/// Whether a save has to leave the document as it is, since it has no other changes.
bool areLeftOut(const Document& document);
/// Whether the document can't be saved now, since it has such changes.
bool preventSave(const Document& document);

/// While this object exists, saves contain these changes, since the user decides about them himself.
class Decision {
public:
    Decision();
    ~Decision();
    Decision(const Decision&) = delete;
    Decision& operator=(const Decision&) = delete;

private:
    const bool outer_;
};

}  // namespace ChangesOfUser
}  // namespace Ks

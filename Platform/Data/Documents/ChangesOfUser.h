#pragma once

#include <cstdint>
#include <set>
#include <vector>

namespace Ks {

class Document;
class Transaction;

/// The unsaved changes that were there before the present replay. The replay doesn't drop them without asking
/// the user, and saves them only in designs that it has changed, too. Changes that an earlier replay has left
/// don't count.
namespace ChangesOfUser {

/// Whether the document has such changes now.
bool areIn(const Document& document);
/// Whether the save of an assembly has to leave this component as it is, since it has no other changes, or
/// since the user has given up its changes, see `LeftOut`.
bool areLeftOut(const Document& document);
/// Whether the step was made before the present replay, in any design. The replay neither undoes nor redoes
/// it.
bool isEarlier(const Transaction& step);

/// Has to be called when the document was saved, and nothing has prevented its upload.
void noteSaved(const Document& document);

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

/// The changes that the user has given up while he is still asked about other designs that close together
/// with theirs. He may cancel, so the designs keep these changes, but as long as this object exists, the save
/// of an assembly leaves them out.
class LeftOut {
public:
    LeftOut();
    ~LeftOut();
    LeftOut(const LeftOut&) = delete;
    LeftOut& operator=(const LeftOut&) = delete;

    void add(const std::vector<Document*>& lost);

private:
    const std::set<std::uint32_t> outer_;
};

}  // namespace ChangesOfUser
}  // namespace Ks

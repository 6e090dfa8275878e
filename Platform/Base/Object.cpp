/*
 * Collects interface ids in a set created on first use, so static objects can register before this
 * file's own initialization.
 */
#include "Platform/Base/Object.h"

#include <mutex>
#include <set>

namespace Ks {

namespace {
struct Register {
    std::mutex mutex;
    std::set<const UniqueString*> ids;
};
Register& all() {
    static auto& instance = *new Register;
    return instance;
}
}  // namespace

InterfaceRegister::InterfaceRegister(const UniqueString* id) {
    std::lock_guard lock(all().mutex);
    all().ids.insert(id);
}

}  // namespace Ks

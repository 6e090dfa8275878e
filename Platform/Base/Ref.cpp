/*
 * Gives PassiveRef a shared block that outlives the object and whose pointer the destructor
 * clears.
 */
#include "Platform/Base/Ref.h"

namespace Ks {

namespace {
std::mutex& lifeMutex() {
    static auto& mutex = *new std::mutex;
    return mutex;
}
}  // namespace

RefCounted::~RefCounted() {
    if (life_)
        life_->object = nullptr;
}

std::shared_ptr<RefCounted::Life> RefCounted::life() const {
    std::lock_guard lock(lifeMutex());
    // Created at the first request, under the lock, so that all references share one block.
    if (!life_) {
        life_ = std::make_shared<Life>();
        life_->object = this;
    }
    return life_;
}

}  // namespace Ks

#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <utility>

namespace Ks {

/// The base of reference-counted objects. A new object has no owner until the first StrongRef refers to it.
class RefCounted {
public:
    RefCounted() = default;
    RefCounted(const RefCounted&) {}
    RefCounted& operator=(const RefCounted&) { return *this; }
    virtual ~RefCounted();

    void addRef() const { count_.fetch_add(1, std::memory_order_relaxed); }
    void release() const {
        if (count_.fetch_sub(1, std::memory_order_acq_rel) == 1)
            delete this;
    }

private:
    template <class T>
    friend class PassiveRef;
    struct Life {
        std::atomic<const RefCounted*> object;
    };
    std::shared_ptr<Life> life() const;

    mutable std::atomic<int> count_{0};
    mutable std::shared_ptr<Life> life_;
};

/// An owning reference to a reference-counted object.
template <class T>
class StrongRef {
public:
    StrongRef() = default;
    StrongRef(std::nullptr_t) {}
    StrongRef(T* object) : object_(object) {
        if (object_)
            object_->addRef();
    }
    StrongRef(const StrongRef& other) : StrongRef(other.object_) {}
    StrongRef(StrongRef&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    template <class U>
    StrongRef(const StrongRef<U>& other) : StrongRef(other.get()) {}
    ~StrongRef() {
        if (object_)
            object_->release();
    }
    StrongRef& operator=(StrongRef other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    T* get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }
    friend bool operator==(const StrongRef& a, const StrongRef& b) { return a.object_ == b.object_; }
    friend bool operator==(const StrongRef& a, const T* b) { return a.object_ == b; }

private:
    T* object_ = nullptr;
};

/// A reference that doesn't own its object. It becomes null when the object is destroyed. Use it only on the
/// thread that destroys the object.
template <class T>
class PassiveRef {
public:
    PassiveRef() = default;
    PassiveRef(T* object) : life_(object ? object->life() : nullptr), object_(object) {}
    PassiveRef(const StrongRef<T>& object) : PassiveRef(object.get()) {}

    T* get() const { return life_ && life_->object.load() ? object_ : nullptr; }
    T* operator->() const { return get(); }
    explicit operator bool() const { return get() != nullptr; }

private:
    std::shared_ptr<RefCounted::Life> life_;
    T* object_ = nullptr;
};

template <class T, class... Arguments>
StrongRef<T> makeRef(Arguments&&... arguments) {
    return StrongRef<T>(new T(std::forward<Arguments>(arguments)...));
}

}  // namespace Ks

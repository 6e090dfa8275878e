#pragma once

#include <atomic>

namespace Ks {

/// Access to a service of which tests may install another version.
/// The class itself registers its instance, or answers null while there is none.
template <class T>
class MockableSingleton {
public:
    static T* get() {
        if (T* mock = mock_.load())
            return mock;
        return instance_.load();
    }
    static T* _get() { return get(); }
    static void instance(T* object) { instance_ = object; }
    static void mock(T* object) { mock_ = object; }

private:
    static inline std::atomic<T*> instance_{nullptr};
    static inline std::atomic<T*> mock_{nullptr};
};

}  // namespace Ks

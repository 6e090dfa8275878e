#pragma once

#include <atomic>

namespace Ks {

/// Access to a singleton that tests can replace by a mock. The code that implements `T` registers the object
/// with `instance`. Until then, `get` returns null.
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

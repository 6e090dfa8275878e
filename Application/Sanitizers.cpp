// Settings of the sanitizers, for the program and its tests. They have to be linked into the executable,
// since the sanitizers ignore settings in a library.

#if __has_feature(address_sanitizer)

#include <tbb/global_control.h>

/// Many tests run at the same time. If each of them drew with all processors, its threads would mostly wait
/// for each other.
static const tbb::global_control twoThreads(tbb::global_control::max_allowed_parallelism, 2);

/// Allows Qt's web engine to delete objects with another size than they were created with. Keeps only 64 MB
/// of freed memory to find later uses of it: with the usual limit, tests would always need new memory, which
/// is slow. Doesn't return memory to the system, since it is needed again soon. Records only ten callers of
/// each allocation, which saves a sixth of the tests' time.
extern "C" const char* __asan_default_options() {
    return "new_delete_type_mismatch=0:quarantine_size_mb=64:allocator_release_to_os_interval_ms=-1:"
           "malloc_context_size=10";
}

extern "C" const char* __lsan_default_options() {
    return "print_suppressions=0";
}

/// The web engine, QML, fontconfig and D-Bus never free some objects. Python manages its own memory, which
/// the leak check can't read.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libQt6WebEngineCore\nleak:libQt6Qml\nleak:libfontconfig\nleak:libdbus-1\nleak:libpython3\n";
}

#endif

#if __has_feature(thread_sanitizer)

#include <QtCore/QThreadPool>

#include <sanitizer/tsan_interface.h>

/// Replaces Qt's own function, which is not built with the sanitizer, so that the sanitizer sees that the
/// task is handed over to a thread of the pool.
void QThreadPool::start(std::function<void()> task, int priority) {
    static char handover;
    QRunnable* const runnable = QRunnable::create([task = std::move(task)] {
        __tsan_acquire(&handover);
        task();
    });
    __tsan_release(&handover);
    start(runnable, priority);
}

/// Threads that are never joined aren't reported: they belong to singletons, which are never destroyed.
extern "C" const char* __tsan_default_options() {
    return "ignore_noninstrumented_modules=1:report_thread_leaks=0:print_suppressions=0";
}

/// The system's libraries are not built with the sanitizer. So it doesn't see how TBB and Embree synchronise
/// their threads.
extern "C" const char* __tsan_default_suppressions() {
    return "race:tbb::detail\nrace:libembree3\n";
}

#endif

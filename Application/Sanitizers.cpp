// What the checks of the sanitized build overlook, in the program and in its tests. It counts only as part of
// a program: the checks' own library comes before all others.

#if __has_feature(address_sanitizer)

/// Qt's web engine deletes some of its own objects by another size. Freed memory is kept apart for a while,
/// to find who still uses it; more of it would make each test take new memory all the time, which is slow.
extern "C" const char* __asan_default_options() {
    return "new_delete_type_mismatch=0:quarantine_size_mb=64";
}

extern "C" const char* __lsan_default_options() {
    return "print_suppressions=0";
}

/// The web engine keeps some objects for ever, as do fontconfig and D-Bus. Python has memory of its own, into
/// which the leak check can't see.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libQt6WebEngineCore\nleak:libQt6Qml\nleak:libfontconfig\nleak:libdbus-1\nleak:libpython3\n";
}

#endif

#if __has_feature(thread_sanitizer)

/// Threads that wait for our singletons are never joined, since these are never destroyed.
extern "C" const char* __tsan_default_options() {
    return "ignore_noninstrumented_modules=1:report_thread_leaks=0:print_suppressions=0";
}

/// The distribution's libraries come without the checks, which therefore don't see how TBB, Embree and Qt's
/// thread pool hand work from one thread to another.
extern "C" const char* __tsan_default_suppressions() {
    return "race:tbb::detail\nrace:libembree3\nrace:Comments::Service::start\n";
}

#endif

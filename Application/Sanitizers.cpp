// What the checks of the sanitized build overlook, in the program and in its tests. It counts only as part of
// a program: the checks' own library comes before all others.

#if __has_feature(address_sanitizer)

/// Qt's web engine deletes some of its own objects by another size.
extern "C" const char* __asan_default_options() {
    return "new_delete_type_mismatch=0";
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

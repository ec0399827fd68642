// Linked into every program of a sanitizer build, so that each can be started by hand without
// environment variables and reports leaks of our own code only.

// Drivers are unloaded before the leak report is written; their blocks would then show up without a
// name that could be told apart from ours. Libraries stay loaded instead.
extern "C" int dlclose(void*) { return 0; }

extern "C" const char* __lsan_default_suppressions() {
    return "leak:libdbus-1.so\n"
           "leak:libGLX_mesa.so\n"; // the driver forgets a display that has been closed
}

// The leak report follows the thread-local blocks of libraries that were loaded at run time. Where it
// misjudges one (the graphics driver's), it reads foreign memory and dies.
extern "C" const char* __asan_default_options() { return "intercept_tls_get_addr=0"; }

// The software graphics driver and the video decoder order their own threads by atomic counts, which the
// thread sanitizer cannot see in code that was built without it.
extern "C" const char* __tsan_default_suppressions() {
    return "called_from_lib:swrast_dri.so\n"
           "called_from_lib:libgallium\n" // ... by its newer name
           "called_from_lib:libLLVM\n" // the driver's compiler and the unwinder give back each other's locks
           "called_from_lib:libgcc_s.so\n"
           "race:av_buffer_unref\n";
}

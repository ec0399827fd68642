// What the library of test_extension.cpp needs to be loaded at all.
extern "C" double Double(double value) { return 2 * value; }

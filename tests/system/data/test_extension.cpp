// The library of an extension. It knows the engine only by the record that it is handed, and by the layout of
// a value.
#include <cstddef>
#include <string>

#include "value/rvalue.h"

class CInstance;
struct WZRunnerInterface {
    void* entries[94];
};

namespace {

WZRunnerInterface Engine;
std::string Answer, Seen;

template<class Result, class... Arguments> Result CallEntry(int entry, Arguments... arguments) {
    return reinterpret_cast<Result (*)(Arguments...)>(Engine.entries[entry])(arguments...);
}

const char* Keep(const std::string& text) { return (Answer = text).c_str(); }

} // namespace

void WZExtensionInitialise(const WZRunnerInterface* engine, size_t size) {
    Engine = *engine;
    Seen += "record " + std::to_string(size) + " without";
    for (int entry = 0; entry < 94; ++entry)
        if (!Engine.entries[entry]) Seen += " " + std::to_string(entry);
    Seen += "; ";
}

// Answers a struct that tells of the struct that it was given.
void Describe(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    RValue* given = CallEntry<RValue*>(93, args, 0);
    const char* names[4];
    int count = 4;
    CallEntry<int>(92, given, names, &count);
    CallEntry<void>(75, &result);
    CallEntry<void>(78, &result, "arguments", argc);
    CallEntry<void>(80, &result, "first", names[0]);
    CallEntry<void>(77, &result, "value", CallEntry<double>(18, CallEntry<RValue*>(91, given, names[0])));
    CallEntry<void>(76, &result, "lacks", CallEntry<RValue*>(91, given, "arguments") == nullptr);
}

extern "C" {

double Double(double value); // the neighbour's
double Quadruple(double value) { return Double(Double(value)); }

void PreGraphicsInitialisation(const char* argument) { Seen += std::string(argument) + "; "; }
double Start() { return Seen += "start; ", 0; }
const char* TakeSeen() {
    Keep(Seen);
    Seen.clear();
    return Answer.c_str();
}

// One symbol for all shapes of up to four arguments: on this machine numbers and pointers travel in registers
// of their own, each kind in its order.
const char* Echo(double first, double second, double third, double fourth, const char* const one,
                 const char* two, const char* three, const char* four) {
    const double numbers[] = {first, second, third, fourth};
    const char* texts[] = {one, two, three, four};
    std::string text;
    int number = 0, word = 0;
    for (char kind : Seen)
        text += kind == 't' ? (texts[word] ? texts[word] : "null") : std::to_string(int(numbers[number])),
            ++(kind == 't' ? word : number);
    return Keep(text);
}
double ExpectShape(const char* kinds) { return Seen = kinds, 0; }

double Weigh(double a, double b, double c, double d, double e, double f, double g, double h, double i,
             double j, double k, double l, double m, double n, double o, double p) {
    double sum = 0;
    for (double digit : {a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p})
        sum = sum * 2 + digit;
    return sum;
}

double Post(const char* text) {
    const int map = reinterpret_cast<int (*)(int, ...)>(Engine.entries[47])(1, "type", 0.0, text);
    CallEntry<void>(45, map, 70);
    return 1;
}

void RegisterCallbacks(void (*post)(int, int), int (*createMap)(int, ...), void*,
                       bool (*addText)(int, const char*, const char*)) {
    const int map = createMap(0);
    addText(map, "type", "registered");
    post(map, 70);
}
}

// Rounding, powers, logarithms, trigonometry, and choices among the arguments.
#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "builtins/builtin_tables.h"
#include "builtins/maths.h"
#include "builtins/merge_sort.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"
#include "value/comparison.h"

namespace {

// --- rounding and roots ------------------------------------------------------------------------------------

// Ties go to the even number. An integer on the way leaves no negative zero, and what is too large for one is
// whole already. An infinity becomes 0, as games round what they have divided by 0.
double Round(double number) {
    if (!std::isfinite(number)) return 0;
    return std::abs(number) < 0x1p63 ? static_cast<double>(std::llrint(number)) : number;
}

double Sign(double number) { return number > 0 ? 1 : number == 0 ? 0 : -1; }

double Fraction(double number) {
    double whole;
    return std::modf(number, &whole);
}

double SquareRoot(double number) {
    const char* fault = std::isnan(number) ? "Cannot apply sqrt to NaN"
                        : number < 0       ? "Cannot apply sqrt to negative number."
                                           : nullptr;
    if (!fault) return std::sqrt(number);
    Error_Raise("%s", fault);
    return 0;
}

// --- trigonometry ------------------------------------------------------------------------------------------

double ToDegrees(double radians) { return radians * 180 / std::numbers::pi; }

// So that the sine of pi is 0, although no number is exactly pi.
double Flushed(double number) { return std::abs(number) < Math_Epsilon ? 0 : number; }

double Cosine(double radians) { return Flushed(std::cos(static_cast<float>(radians))); }

// Sums of rounded numbers may lie a little outside of what the inverse functions take.
template<double (*Inverse)(double)> double InverseOf(double number, const char* name) {
    if (number >= -1 - Math_Epsilon && number <= 1 + Math_Epsilon)
        return Inverse(std::clamp(number, -1.0, 1.0));
    Error_Raise("Error in function %s().", name);
    return 0;
}
double ArcSine(double number) { return InverseOf<std::asin>(number, "arcsin"); }
double ArcCosine(double number) { return InverseOf<std::acos>(number, "arccos"); }

// --- the tolerance of comparisons --------------------------------------------------------------------------

void SetEpsilon(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const double epsilon = Arg_GetReal(args, 0);
    if (epsilon >= 0 && epsilon < 1) Math_Epsilon = epsilon == 0 ? 0.00000000001 : epsilon;
}

// --- any number of arguments -------------------------------------------------------------------------------

template<int (*Find)(const RValue*, int)>
void Extreme(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(0);
    if (argc > 0) RValue_CopyConstruct(result, args[Find(args, argc)]);
}

void Mean(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    double sum = 0;
    for (int index = 0; index < argc; ++index)
        sum += Arg_GetReal(args, index);
    result = RValue::Real(argc > 0 ? sum / argc : 0);
}

// The upper one of two middle values.
void Median(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    std::vector<double> numbers;
    for (int index = 0; index < argc; ++index)
        numbers.push_back(Arg_GetReal(args, index));
    MergeSort(numbers, [](double left, double right) { return Math_CompareReals(left, right) > 0; });
    result = RValue::Real(argc > 0 ? numbers[argc / 2] : 0);
}

constexpr BuiltinRow TABLE[] = {
    {"abs", PlainRoutine<[](double x) { return std::abs(x); }>, 1},
    {"round", PlainRoutine<Round>, 1},
    {"floor", PlainRoutine<[](double x) { return std::floor(x); }>, 1},
    {"ceil", PlainRoutine<[](double x) { return std::ceil(x); }>, 1},
    {"sign", PlainRoutine<Sign>, 1},
    {"frac", PlainRoutine<Fraction>, 1},
    {"sqrt", PlainRoutine<SquareRoot>, 1},
    {"sqr", PlainRoutine<[](double x) { return x * x; }>, 1},
    {"power", PlainRoutine<[](double x, double exponent) { return std::pow(x, exponent); }>, 2},
    {"exp", PlainRoutine<[](double x) { return std::exp(x); }>, 1},
    {"ln", PlainRoutine<[](double x) { return std::log(x); }>, 1},
    {"log2", PlainRoutine<[](double x) { return std::log(x) / std::log(2.0); }>, 1},
    {"log10", PlainRoutine<[](double x) { return std::log10(x); }>, 1},
    {"logn", PlainRoutine<[](double base, double x) { return std::log(x) / std::log(base); }>, 2},
    {"clamp",
     PlainRoutine<[](double x, double low, double high) { return std::min(high, std::max(low, x)); }>, 3},
    {"lerp", PlainRoutine<[](double from, double to, double way) { return from + way * (to - from); }>, 3},

    {"sin", PlainRoutine<[](double x) { return Flushed(std::sin(x)); }>, 1},
    {"cos", PlainRoutine<Cosine>, 1},
    {"tan", PlainRoutine<[](double x) { return Flushed(std::tan(x)); }>, 1},
    {"arcsin", PlainRoutine<[](float x) { return Flushed(ArcSine(x)); }>, 1},
    {"arccos", PlainRoutine<[](double x) { return Flushed(ArcCosine(x)); }>, 1},
    {"arctan", PlainRoutine<[](double x) { return Flushed(std::atan(x)); }>, 1},
    {"arctan2", PlainRoutine<[](double y, double x) { return Flushed(std::atan2(y, x)); }>, 2},
    {"dsin", PlainRoutine<[](double x) { return Flushed(std::sin(Math_DegToRad(x))); }>, 1},
    {"dcos", PlainRoutine<[](double x) { return Flushed(std::cos(Math_DegToRad(x))); }>, 1},
    {"dtan", PlainRoutine<[](double x) { return Flushed(std::tan(Math_DegToRad(x))); }>, 1},
    {"darcsin", PlainRoutine<[](double x) { return Flushed(ToDegrees(ArcSine(x))); }>, 1},
    {"darccos", PlainRoutine<[](double x) { return Flushed(ToDegrees(ArcCosine(x))); }>, 1},
    {"darctan", PlainRoutine<[](double x) { return Flushed(ToDegrees(std::atan(x))); }>, 1},
    {"darctan2", PlainRoutine<[](double y, double x) { return Flushed(ToDegrees(std::atan2(y, x))); }>, 2},
    {"degtorad", PlainRoutine<Math_DegToRad>, 1},
    {"radtodeg", PlainRoutine<ToDegrees>, 1},

    {"math_set_epsilon", SetEpsilon, 1},
    {"math_get_epsilon", PlainRoutine<[] { return Math_Epsilon; }>, 0},

    {"min", Extreme<Math_FindMin>, -1},
    {"max", Extreme<Math_FindMax>, -1},
    {"mean", Mean, -1},
    {"median", Median, -1},
};

bool HasRoot(const RValue* args) { return args[0].real >= 0; }

constexpr QuickForm QUICK_FORMS[] = {
    QUICK<TABLE, "abs", "n">,           QUICK<TABLE, "round", "n">,    QUICK<TABLE, "floor", "n">,
    QUICK<TABLE, "ceil", "n">,          QUICK<TABLE, "sign", "n">,     QUICK<TABLE, "frac", "n">,
    QUICK<TABLE, "sqr", "n">,           QUICK<TABLE, "exp", "n">,      QUICK<TABLE, "ln", "n">,
    QUICK<TABLE, "log2", "n">,          QUICK<TABLE, "log10", "n">,    QUICK<TABLE, "sin", "n">,
    QUICK<TABLE, "cos", "n">,           QUICK<TABLE, "tan", "n">,      QUICK<TABLE, "arctan", "n">,
    QUICK<TABLE, "dsin", "n">,          QUICK<TABLE, "dcos", "n">,     QUICK<TABLE, "dtan", "n">,
    QUICK<TABLE, "darctan", "n">,       QUICK<TABLE, "degtorad", "n">, QUICK<TABLE, "radtodeg", "n">,
    QUICK<TABLE, "sqrt", "n", HasRoot>, QUICK<TABLE, "power", "nn">,   QUICK<TABLE, "arctan2", "nn">,
    QUICK<TABLE, "darctan2", "nn">,     QUICK<TABLE, "clamp", "nnn">,  QUICK<TABLE, "lerp", "nnn">,
    QUICK<TABLE, "min", "rr">,          QUICK<TABLE, "max", "rr">,     QUICK<TABLE, "min", "rrr">,
    QUICK<TABLE, "max", "rrr">,         QUICK<TABLE, "min", "rrrr">,   QUICK<TABLE, "max", "rrrr">,
};

} // namespace

BuiltinTable Maths_Builtins() { return TABLE; }
QuickFormTable Maths_QuickForms() { return QUICK_FORMS; }

// Listings put together from expressions and statements, in the form that a compiler gives them, for programs
// that would be too long to read instruction by instruction:
//     For(i, 0, n, {Set(total, total + list[i] * 2)})
#pragma once

#include <string>
#include <vector>

namespace pieces {

using Statement = std::string;
using Statements = std::vector<Statement>;

inline std::string Joined(const Statements& statements) {
    std::string all;
    for (const Statement& statement : statements)
        all += statement;
    return all;
}

inline std::string NewLabel() {
    static int count = 0;
    return "label" + std::to_string(++count);
}

struct Expression {
    Expression(int number) : code("push.i " + std::to_string(number) + "\n"), type('i') {}
    Expression(double number) : code("push.d " + std::to_string(number) + "\n"), type('d') {}
    Expression(const char* text) : code("push.s \"" + std::string(text) + "\"\n"), type('s') {}
    Expression(std::string code, char type) : code(std::move(code)), type(type) {}

    std::string As(char wanted) const {
        return type == wanted ? code : code + "conv." + type + "." + wanted + "\n";
    }

    std::string code;
    char type;
};

// What can be read and written: a variable, a member, or an element of one.
struct Place : Expression {
    // `operands` are pushed before the instruction that names the variable.
    Place(const std::string& operands, const std::string& variable)
        : Expression(operands + "push.v " + variable + "\n", 'v'), operands(operands), variable(variable),
          store(operands + "pop.v.v " + variable + "\n") {}

    Place operator[](const Expression& index) const {
        if (!variable.ends_with("[]")) return {operands + index.As('i'), variable + "[]"};
        Place inner = *this;
        inner.code += index.As('i') + "pushaf\n";
        if (row.empty()) inner.row = operands + "push.v &" + variable.substr(0, variable.size() - 1) + "+]\n";
        inner.store = inner.row + index.As('i') + "popaf\n";
        inner.row += index.As('i') + "pushac\n";
        return inner;
    }
    Place operator()(const std::string& member) const { return {code, "value." + member}; }

    std::string operands, variable, store;
    std::string row; // leaves a reference to the array that a further index is for
};

inline Place Local(const std::string& name) { return {"", "local." + name}; }
inline Place Self(const std::string& name) { return {"", "self." + name}; }
inline Place Global(const std::string& name) { return {"", "global." + name}; }
inline Place Argument(int number) { return {"", "argument" + std::to_string(number)}; }
inline const Expression UNDEFINED = {"push.b.v builtin.undefined\n", 'v'};
inline Expression Function(const std::string& name) { return {"push.i function " + name + "\n", 'i'}; }

// --- operators ---

inline Expression Binary(const std::string& name, const Expression& left, const Expression& right,
                         const std::string& comparison = "") {
    return {left.code + right.code + name + "." + right.type + "." + left.type + " " + comparison + "\n",
            comparison.empty() ? 'v' : 'b'};
}
inline Expression operator+(const Expression& l, const Expression& r) { return Binary("add", l, r); }
inline Expression operator-(const Expression& l, const Expression& r) { return Binary("sub", l, r); }
inline Expression operator*(const Expression& l, const Expression& r) { return Binary("mul", l, r); }
inline Expression operator%(const Expression& l, const Expression& r) { return Binary("mod", l, r); }
inline Expression operator&(const Expression& l, const Expression& r) { return Binary("and", l, r); }
inline Expression operator<(const Expression& l, const Expression& r) { return Binary("set", l, r, "<"); }
inline Expression operator>(const Expression& l, const Expression& r) { return Binary("set", l, r, ">"); }
inline Expression Equal(const Expression& l, const Expression& r) { return Binary("set", l, r, "=="); }
inline Expression operator!(const Expression& truth) { return {truth.As('b') + "not.b\n", 'b'}; }

// The right side runs only when the left one is not `decisive`.
inline Expression ShortCircuit(const Expression& left, const Expression& right, bool decisive) {
    const std::string skip = NewLabel(), end = NewLabel();
    return {left.As('b') + (decisive ? "bt " : "bf ") + skip + "\n" + right.As('b') + "b " + end + "\n" +
                skip + ":\npush.i.e " + (decisive ? "1\n" : "0\n") + end + ":\n",
            'b'};
}
inline Expression operator&&(const Expression& l, const Expression& r) { return ShortCircuit(l, r, false); }
inline Expression operator||(const Expression& l, const Expression& r) { return ShortCircuit(l, r, true); }

// --- calls ---

using Expressions = std::vector<Expression>;

inline std::string Pushed(const Expressions& arguments) {
    std::string code;
    for (const Expression& argument : arguments)
        code = argument.As('v') + code;
    return code;
}
inline Expression Call(const std::string& function, const Expressions& arguments = {}) {
    return {Pushed(arguments) + "call.i " + function + " " + std::to_string(arguments.size()) + "\n", 'v'};
}
inline Expression CallMethod(const Expression& object, const std::string& method,
                             const Expressions& arguments = {}) {
    return {Pushed(arguments) + object.code + "dup.v\npush.v value." + method + "\ncall.v " +
                std::to_string(arguments.size()) + "\n",
            'v'};
}
inline Expression CallValue(const Expression& function, const Expressions& arguments = {}) {
    return {Pushed(arguments) + Call("@@This@@").code + function.As('v') + "call.v " +
                std::to_string(arguments.size()) + "\n",
            'v'};
}
inline Expression New(const std::string& constructor, Expressions arguments = {}) {
    arguments.insert(arguments.begin(), Function(constructor));
    return Call("@@NewZVLObject@@", arguments);
}
inline Expression Array(const Expressions& elements) { return Call("@@NewZVLArray@@", elements); }

// --- statements ---

inline Statement Set(const Place& place, const Expression& value) { return value.As('v') + place.store; }
inline Statement Increase(const Place& place, const Expression& by) { return Set(place, place + by); }
inline Statement Do(const Expression& call) { return call.code + "popz.v\n"; }
inline Statement Return(const Expression& value) { return value.As('v') + "ret.v\n"; }

inline Statement If(const Expression& condition, const Statements& then, const Statements& otherwise = {}) {
    const std::string no = NewLabel(), end = NewLabel();
    return condition.As('b') + "bf " + no + "\n" + Joined(then) +
           (otherwise.empty() ? "" : "b " + end + "\n") + no + ":\n" + Joined(otherwise) + end + ":\n";
}

inline Statement For(const Place& counter, const Expression& from, const Expression& below,
                     const Statements& body) {
    const std::string next = NewLabel();
    return Set(counter, from) + next + ":\n" +
           If(counter < below, {Joined(body), Increase(counter, 1), "b " + next + "\n"});
}

inline Statement Try(const Statements& body, const Place& caught, const Statements& handler) {
    const std::string onCatch = NewLabel(), end = NewLabel(), unhook = Do(Call("@@try_unhook@@"));
    return Do(Call("@@try_hook@@", {{"push.i position " + onCatch + "\n", 'i'}, -1})) + Joined(body) +
           unhook + "b " + end + "\n" + onCatch + ":\n" + caught.store + unhook + Joined(handler) +
           Do(Call("@@finish_catch@@")) + end + ":\n";
}

// No case runs on into the next.
inline Statement Switch(const Expression& value, const std::vector<std::pair<Expression, Statement>>& cases) {
    const std::string end = NewLabel();
    std::string comparisons, bodies;
    for (const auto& [key, body] : cases) {
        const std::string label = NewLabel();
        comparisons += Equal({"dup.v\n", 'v'}, key).code + "bt " + label + "\n";
        bodies += "b " + end + "\n" + label + ":\n" + body;
    }
    return value.As('v') + comparisons + bodies + end + ":\npopz.v\n";
}

inline Statement With(const std::string& object, const Statements& body) {
    const std::string each = NewLabel(), end = NewLabel();
    return "push.i " + object + "\npushenv " + end + "\n" + each + ":\n" + Joined(body) + end + ":\npopenv " +
           each + "\n";
}

// In a constructor: makes the scripts of these names methods of all that it builds.
inline Statement StaticMethods(const std::vector<std::string>& names) {
    Statements statics;
    for (const std::string& name : names)
        statics.push_back(Set({"", "static." + name}, Call("method", {UNDEFINED, Function(name)})));
    statics.push_back("setstatic\n");
    return If(!Expression("isstaticok\n", 'b'), statics);
}

inline std::string Body(int argumentCount, const Statements& statements) {
    return "arguments " + std::to_string(argumentCount) + "\n" + Joined(statements) + "exit.i\n";
}

} // namespace pieces

// Listings written the way a game's author thinks: If(Ask("audio_is_playing", {Asset("snd")}),
// Do("game_end")). An Expression leaves one value on the stack; a statement is a plain listing and leaves
// none.
#pragma once

#include <string>
#include <vector>

struct Expression {
    Expression(int number) : listing("push.i " + std::to_string(number) + "\nconv.i.v\n") {}
    Expression(double number) : listing("push.d " + std::to_string(number) + "\nconv.d.v\n") {}
    Expression(const char* text) : listing("push.s \"" + std::string(text) + "\"\nconv.s.v\n") {}
    explicit Expression(std::string listing) : listing(std::move(listing)) {}

    std::string listing;
};

inline Expression Get(const std::string& variable) { return Expression("push.v " + variable + "\n"); }
inline Expression Asset(const std::string& name) { return Expression("push.i " + name + "\nconv.i.v\n"); }

inline Expression Ask(const std::string& function, const std::vector<Expression>& arguments = {}) {
    std::string listing = "call.i " + function + " " + std::to_string(arguments.size()) + "\n";
    for (const Expression& argument : arguments)
        listing = argument.listing + listing;
    return Expression(listing);
}

inline Expression operator+(const Expression& left, const Expression& right) {
    return Expression(left.listing + right.listing + "add.v.v\n");
}
inline Expression Is(const Expression& left, const std::string& relation, const Expression& right) {
    return Expression(left.listing + right.listing + "set.v.v " + relation + "\nconv.b.v\n");
}

inline std::string Do(const std::string& function, const std::vector<Expression>& arguments = {}) {
    return Ask(function, arguments).listing + "popz.v\n";
}
inline std::string Set(const std::string& variable, const Expression& value) {
    return value.listing + "pop.v.v " + variable + "\n";
}

inline std::string If(const Expression& condition, const std::string& then,
                      const std::string& otherwise = "") {
    static int labels = 0;
    const std::string other = "other" + std::to_string(++labels), end = "end" + std::to_string(labels);
    return condition.listing + "conv.v.b\nbf " + other + "\n" + then + "b " + end + "\n" + other + ":\n" +
           otherwise + end + ":\n";
}

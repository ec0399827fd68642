// One line of a game's description: a key with its values, and the indented lines below it. Whoever takes a
// value that is not there, or not of its kind, ends the reading with a message that names the line.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "packer/game_builder.h"

namespace packer {

class DescriptionLine {
  public:
    DescriptionLine(std::string file, int line, std::string key, std::string values)
        : key(std::move(key)), file(std::move(file)), line(line), values(std::move(values)) {}

    bool AtEnd(); // no value is left
    std::string Word();
    std::string Rest(); // everything that is left, blanks included
    std::string Only(); // the same, with or without quotes
    SourceText Placed(std::string text) const { return SourceText(std::move(text), file, line); }
    Name Named() { return Placed(Word()); }
    int Int();
    float Float();
    bool Bool();                      // yes or no
    uint32_t Colour();                // #rrggbb or #rrggbbaa
    bool Take(std::string_view word); // takes the next word if it is this one
    template<class Choice> Choice OneOf(std::initializer_list<std::pair<std::string_view, Choice>> choices);

    void AddListing(int atLine, std::string_view text);
    Listing TakeListing(); // its place is the line above its first one

    [[noreturn]] void Fail(const std::string& fault) const;
    void CheckFinished(); // everything has been taken

    const std::string key;

  private:
    std::string PeekWord(size_t& end) const;

    std::string file;
    int line;
    std::string values;
    size_t position = 0;
    Listing listing;
};

template<class Choice>
Choice DescriptionLine::OneOf(std::initializer_list<std::pair<std::string_view, Choice>> choices) {
    const std::string word = Word();
    std::string known;
    for (const auto& [name, choice] : choices) {
        if (word == name) return choice;
        known += (known.empty() ? "" : ", ") + std::string(name);
    }
    Fail("'" + key + "' is one of " + known + ", not '" + word + "'");
}

} // namespace packer

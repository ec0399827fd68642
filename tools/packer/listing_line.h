// One line of a listing, taken apart into words. A text between double quotes is one word.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace packer {

class ListingLine {
  public:
    ListingLine(std::string place, const std::string& text);

    bool AtEnd() const { return next == words.size(); }
    std::string Word();                 // fails at the end of the line
    bool Take(const std::string& word); // if it is the next one
    std::string Peek() const { return AtEnd() ? "" : words[next]; }
    // They fail outside of the range, and name the instruction that takes such a number, if there is one.
    int64_t Whole(int64_t least, int64_t most, const char* larger = nullptr) {
        return Whole(Word(), least, most, larger);
    }
    int64_t Whole(const std::string& word, int64_t least, int64_t most, const char* larger = nullptr) const;
    double Real();

    void CheckFinished() const;
    [[noreturn]] void Fail(const std::string& fault) const;

  private:
    char Unescaped(char escaped) const;

    std::string place;
    std::vector<std::string> words; // texts keep their first quote, which tells them apart
    size_t next = 0;
};

bool IsWholeNumber(const std::string& word); // of any size
int32_t CountCharacters(const std::string& text);

} // namespace packer

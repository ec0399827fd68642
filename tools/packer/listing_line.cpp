#include "packer/listing_line.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>

#include "packer/data_writer.h"

namespace packer {

constexpr char COMMENT = ';';

ListingLine::ListingLine(std::string place, const std::string& text) : place(std::move(place)) {
    for (size_t at = 0; at < text.size() && text[at] != COMMENT;) {
        if (isspace(static_cast<unsigned char>(text[at]))) {
            ++at;
            continue;
        }
        std::string word(1, text[at]);
        if (text[at++] == '"') {
            for (; at < text.size() && text[at] != '"'; ++at)
                word += text[at] == '\\' && at + 1 < text.size() ? Unescaped(text[++at]) : text[at];
            if (at++ >= text.size()) Fail("The text has no end");
        } else {
            while (at < text.size() && !isspace(static_cast<unsigned char>(text[at])) && text[at] != COMMENT)
                word += text[at++];
        }
        words.push_back(word);
    }
}

// Signs stand for themselves.
char ListingLine::Unescaped(char escaped) const {
    switch (escaped) {
    case 'n':
        return '\n';
    case 'r':
        return '\r';
    case 't':
        return '\t';
    }
    if (isalnum(static_cast<unsigned char>(escaped)))
        Fail(std::string("A text has no \\") + escaped + "; it may have \\n, \\r, \\t, \\\" and \\\\");
    return escaped;
}

void ListingLine::Fail(const std::string& fault) const { throw PackError(place + fault); }

std::string ListingLine::Word() {
    if (AtEnd()) Fail("Something is missing at the end of the line");
    return words[next++];
}

bool ListingLine::Take(const std::string& word) {
    if (Peek() != word) return false;
    ++next;
    return true;
}

int32_t CountCharacters(const std::string& text) {
    const auto begins = [](char byte) { return (byte & 0xC0) != 0x80; };
    return static_cast<int32_t>(std::ranges::count_if(text, begins));
}

bool IsWholeNumber(const std::string& word) {
    int64_t number;
    const auto [end, fault] = std::from_chars(word.data(), word.data() + word.size(), number);
    return fault != std::errc::invalid_argument && end == word.data() + word.size();
}

int64_t ListingLine::Whole(const std::string& word, int64_t least, int64_t most, const char* larger) const {
    if (!IsWholeNumber(word)) Fail("'" + word + "' is no whole number");
    int64_t number = 0;
    const auto fault = std::from_chars(word.data(), word.data() + word.size(), number).ec;
    if (fault != std::errc() || number < least || number > most)
        Fail(word + " does not fit in here: " + std::to_string(least) + " to " + std::to_string(most) +
             " do" + (larger ? std::string(", and ") + larger + " takes larger ones" : ""));
    return number;
}

double ListingLine::Real() {
    const std::string word = Word();
    char* end;
    const double number = std::strtod(word.c_str(), &end);
    if (*end) Fail("'" + word + "' is no number");
    return number;
}

void ListingLine::CheckFinished() const {
    if (!AtEnd()) Fail("'" + words[next] + "' does not belong here");
}

} // namespace packer

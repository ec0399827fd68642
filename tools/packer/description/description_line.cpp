#include "packer/description/description_line.h"

#include <algorithm>
#include <charconv>

#include "packer/data_writer.h"

namespace packer {

namespace {

template<class Number> bool Parse(std::string_view text, Number& number, auto... form) {
    const auto [end, fault] = std::from_chars(text.data(), text.data() + text.size(), number, form...);
    return !text.empty() && fault == std::errc() && end == text.data() + text.size();
}

} // namespace

void DescriptionLine::Fail(const std::string& fault) const { throw PackError(Placed("").Place() + fault); }

// Words end at blanks, unless they stand in double quotes.
std::string DescriptionLine::PeekWord(size_t& end) const {
    const size_t first = values.find_first_not_of(' ', position);
    if (first == std::string::npos) {
        end = values.size();
        return "";
    }
    const bool quoted = values[first] == '"';
    const size_t begin = quoted ? first + 1 : first;
    end = values.find(quoted ? '"' : ' ', begin);
    if (end == std::string::npos) {
        if (quoted) Fail("A quoted text does not end");
        end = values.size();
    }
    const std::string word = values.substr(begin, end - begin);
    if (quoted) ++end;
    return word;
}

bool DescriptionLine::AtEnd() { return values.find_first_not_of(' ', position) == std::string::npos; }

std::string DescriptionLine::Word() {
    if (AtEnd()) Fail("'" + key + "' needs another value");
    return PeekWord(position);
}

std::string DescriptionLine::Rest() {
    if (AtEnd()) Fail("'" + key + "' needs a value");
    const std::string rest = values.substr(values.find_first_not_of(' ', position));
    position = values.size();
    return rest;
}

std::string DescriptionLine::Only() {
    const size_t first = values.find_first_not_of(' ', position);
    return first != std::string::npos && values[first] == '"' ? Word() : Rest();
}

int DescriptionLine::Int() {
    const std::string word = Word();
    int number = 0;
    if (!Parse(word, number)) Fail("'" + key + "' needs a whole number, not '" + word + "'");
    return number;
}

float DescriptionLine::Float() {
    const std::string word = Word();
    float number = 0;
    if (!Parse(word, number)) Fail("'" + key + "' needs a number, not '" + word + "'");
    return number;
}

bool DescriptionLine::Bool() { return OneOf<bool>({{"yes", true}, {"no", false}}); }

uint32_t DescriptionLine::Colour() {
    const std::string word = Word();
    uint32_t digits = 0;
    const bool hasAlpha = word.size() == 9;
    if ((word.size() != 7 && !hasAlpha) || word[0] != '#' ||
        !Parse(std::string_view(word).substr(1), digits, 16))
        Fail("'" + key + "' needs a colour such as #ff8000, not '" + word + "'");
    return __builtin_bswap32(hasAlpha ? digits : digits << 8 | 0xFF);
}

bool DescriptionLine::Take(std::string_view word) {
    size_t end = 0;
    if (AtEnd() || PeekWord(end) != word) return false;
    position = end;
    return true;
}

void DescriptionLine::AddListing(int atLine, std::string_view text) {
    if (listing.Empty()) listing = Placed("");
    // Lines left out stay as empty ones, so that a fault in the listing is found by its line.
    const auto lines = std::ranges::count(listing.text, '\n');
    listing.text.append(atLine - line - 1 - lines, '\n');
    listing.text += text;
    listing.text += '\n';
}

Listing DescriptionLine::TakeListing() { return std::exchange(listing, Listing()); }

void DescriptionLine::CheckFinished() {
    if (!AtEnd()) Fail("'" + key + "' has more values than it can take: '" + Rest() + "'");
    if (!listing.Empty()) Fail("'" + key + "' takes no code");
}

} // namespace packer

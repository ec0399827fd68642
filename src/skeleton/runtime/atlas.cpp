#include "skeleton/runtime/atlas.h"

#include <algorithm>
#include <charconv>
#include <cstdint>

namespace rig {

namespace {

std::string_view Trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(" \t\r");
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of(" \t\r") - first + 1);
}

// Removes the piece and its separator from the text.
std::string_view TakeUntil(std::string_view& text, char separator) {
    const std::string_view piece = text.substr(0, text.find(separator));
    text.remove_prefix(std::min(text.size(), piece.size() + 1));
    return Trimmed(piece);
}

class AtlasReader {
  public:
    explicit AtlasReader(Unplayed& unplayed) : unplayed(unplayed) {}

    Atlas Read(std::string_view text) {
        while (!text.empty()) {
            ++lineNumber;
            ReadLine(TakeUntil(text, '\n'));
        }
        if (atlas.pages.empty()) Fail("there is no page");
        for (AtlasRegion& region : atlas.regions) {
            if (region.width == 0 || region.height == 0)
                throw DamagedText("atlas: the region " + region.name + " has no size");
            if (region.fullWidth == 0) region.fullWidth = region.width;
            if (region.fullHeight == 0) region.fullHeight = region.height;
        }
        return std::move(atlas);
    }

  private:
    enum class Place { betweenPages, page, region };

    void ReadLine(std::string_view line) {
        if (line.empty()) {
            place = Place::betweenPages;
        } else if (line.find(':') != line.npos) {
            const std::string_view key = TakeUntil(line, ':');
            ReadSetting(key, Trimmed(line));
        } else if (place == Place::betweenPages) {
            atlas.pages.push_back({.name = std::string(line)});
            place = Place::page;
        } else {
            atlas.regions.push_back({.name = std::string(line), .page = atlas.pages.size() - 1});
            place = Place::region;
        }
    }

    void ReadSetting(std::string_view key, std::string_view values) {
        if (place == Place::betweenPages) Fail("a setting comes before the name of its page");
        if (place == Place::page) {
            if (key != "size") unplayed.insert("\"" + std::string(key) + "\" of atlas pages");
            return; // the picture tells its size itself
        }
        AtlasRegion& region = atlas.regions.back();
        if (key == "bounds") {
            ReadNumbers(values, {&region.x, &region.y, &region.width, &region.height});
        } else if (key == "offsets") {
            ReadNumbers(values,
                        {&region.marginLeft, &region.marginBottom, &region.fullWidth, &region.fullHeight});
        } else if (key == "rotate") {
            if (values != "0" && values != "90") Fail("a region is turned by 0 or 90 degrees");
            region.turned = values == "90";
        } else {
            unplayed.insert("\"" + std::string(key) + "\" of atlas regions");
        }
    }

    void ReadNumbers(std::string_view values, std::initializer_list<int*> numbers) const {
        for (int* number : numbers) {
            const std::string_view digits = TakeUntil(values, ',');
            uint16_t value = 0;
            const auto [end, fault] = std::from_chars(digits.begin(), digits.end(), value);
            if (fault != std::errc() || end != digits.end())
                Fail("four numbers from 0 to 65535 are expected");
            *number = value;
        }
    }

    [[noreturn]] void Fail(const char* fault) const {
        throw DamagedText("atlas, line " + std::to_string(lineNumber) + ": " + fault);
    }

    Atlas atlas;
    Unplayed& unplayed;
    Place place = Place::betweenPages;
    int lineNumber = 0;
};

} // namespace

Atlas ReadAtlas(std::string_view text, Unplayed& unplayed) { return AtlasReader(unplayed).Read(text); }

Point Atlas::Locate(const AtlasRegion& region, Point inPicture) const {
    const int marginTop = region.fullHeight - region.height - region.marginBottom;
    Point pixel{inPicture.x * float(region.fullWidth) - float(region.marginLeft),
                inPicture.y * float(region.fullHeight) - float(marginTop)};
    if (region.turned) pixel = {pixel.y, float(region.width) - pixel.x};
    const Point texel = pages[region.page].texel;
    return {(float(region.x) + pixel.x) * texel.x, (float(region.y) + pixel.y) * texel.y};
}

} // namespace rig

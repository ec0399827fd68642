// Editors of other systems put three bytes before a UTF-8 text, which are no part of it. Text files, INI
// files and JSON are read from behind them.
#pragma once

#include <string_view>

// 0 for a text without one.
inline size_t ByteOrderMark_Length(std::string_view text) {
    constexpr std::string_view MARK = "\xEF\xBB\xBF";
    return text.starts_with(MARK) ? MARK.size() : 0;
}

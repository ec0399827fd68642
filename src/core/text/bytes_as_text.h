// The same memory seen as bytes or as text. Nothing is copied, so the view lives no longer than what it
// shows.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

using ByteSpan = std::span<const uint8_t>;

inline ByteSpan BytesOfText(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}
inline std::string_view TextOfBytes(ByteSpan bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

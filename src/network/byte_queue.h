// Bytes of a stream that wait to be sent or understood: they come in at the end and leave at the front. The
// block stays allocated, so steady traffic allocates nothing.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "core/text/bytes_as_text.h"
#include "host/net/sockets.h"

// In one frame, which makes 60 MB a second. The rest waits in the system and slows the peer down.
constexpr size_t MOST_READ_AT_ONCE = 1 << 20;

class ByteQueue {
  public:
    // They stay where they are until the next Append, also those that have been consumed.
    std::span<uint8_t> Bytes() { return std::span(block).subspan(start); }
    size_t Size() const { return block.size() - start; }
    bool IsEmpty() const { return Size() == 0; }

    void Append(ByteSpan bytes) {
        if (start >= Size()) { // moving costs no more than what was consumed since the last time
            block.erase(block.begin(), block.begin() + static_cast<ptrdiff_t>(start));
            start = 0;
        }
        block.insert(block.end(), bytes.begin(), bytes.end());
    }
    void Consume(size_t count) { start += count; }
    void Clear() { start = block.size(); }

    // As much as the stream takes. False, with nothing left in the queue, when its connection is lost.
    template<class Stream> bool SendTo(Stream& stream) {
        while (!IsEmpty()) {
            const HostMoved sent = stream.Send(Bytes());
            if (sent.WouldBlock()) break;
            if (!sent) {
                Clear();
                return false;
            }
            Consume(sent.count);
        }
        return true;
    }

    // All that has come, as far as a frame has room. True when the stream has ended.
    template<class Stream> bool ReceiveFrom(Stream& stream) {
        uint8_t piece[65536];
        for (size_t total = 0; total < MOST_READ_AT_ONCE;) {
            const HostMoved got = stream.Receive(piece);
            if (got.WouldBlock()) break;
            if (got.count == 0) return true;
            Append({piece, got.count});
            total += got.count;
        }
        return false;
    }

  private:
    std::vector<uint8_t> block;
    size_t start = 0;
};

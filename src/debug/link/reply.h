// An answer to the debugger while it is put together, in the buffer of its connection. Numbers are
// little-endian and never aligned.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

class IBuffer;
class wzSocket;

struct DebugReplyTooLong {}; // thrown by whatever is written then

class DebugReply {
  public:
    explicit DebugReply(wzSocket& connection); // begins with the magic word and room for the length
    void Send();

    void UInt16(uint16_t number) { Bytes(&number, sizeof number); }
    void UInt32(uint32_t number) { Bytes(&number, sizeof number); }
    void Int32(int32_t number) { Bytes(&number, sizeof number); }
    void UInt64(uint64_t number) { Bytes(&number, sizeof number); }
    void Float(float number) { Bytes(&number, sizeof number); }
    void Double(double number) { Bytes(&number, sizeof number); }
    void Address(const void* address) { UInt64(reinterpret_cast<uintptr_t>(address)); }
    void Bytes(const void* bytes, size_t count);

    int Length() const;
    int Capacity() const;

    // A count that stands in front of things whose number is not known yet.
    class Count {
      public:
        explicit Count(DebugReply& reply) : reply(reply), position(reply.Length()) { reply.UInt32(0); }
        void operator++() { reply.Patch(position, ++count); }

      private:
        DebugReply& reply;
        int position;
        uint32_t count = 0;
    };

  private:
    void Patch(int position, uint32_t number);

    wzSocket& connection;
    IBuffer& buffer;
};

// Its length with the zero byte, then the text with it. Null is "<null>".
void Debug_WriteString(DebugReply& reply, const char* text);

class ByteReader;
std::string_view Debug_ReadString(ByteReader& request); // the same form, up to the first zero byte

#include "value/ref_string.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <new>
#include <utility>

#include "core/memory_manager.h"
#include "core/quick_hash.h"
#include "value/upcalls.h"

namespace {

// Below this length a plain copy is cheaper than putting it off.
constexpr int JOIN_LATER_LENGTH = 256;
constexpr size_t LARGEST_SMALL_BLOCK = 512;

// Most pieces are a few bytes, for which a call of the library costs more than the copy.
void CopyBytes(char* to, const char* from, size_t count) {
    const auto copyEnds = [&](size_t width) { // they may overlap
        memcpy(to, from, width);
        memcpy(to + count - width, from + count - width, width);
    };
    if (count > 16) {
        memcpy(to, from, count);
    } else if (count >= 8) {
        copyEnds(8);
    } else if (count >= 4) {
        copyEnds(4);
    } else if (count > 0) {
        copyEnds(1);
        to[count / 2] = from[count / 2];
    }
}

char* AllocateText(int64_t length) {
    void* block = MemoryManager_Alloc(static_cast<size_t>(length) + 1, false);
    if (!block) throw std::bad_alloc();
    return static_cast<char*>(block);
}

// A text that grew once will grow again.
int WithSpareRoom(int length) { return length <= INT32_MAX / 2 ? length * 2 : INT32_MAX - 1; }

} // namespace

// The text of most strings stands in the same block as the record, right behind its last field.
char* RefString::OwnSpace() const { return reinterpret_cast<char*>(&content) + sizeof(content); }

constexpr size_t RefString::RECORD = offsetof(RefString, content) + sizeof(content);

// How many bytes fit behind the record where at least so many must, not counting a zero byte.
int RefString::OwnRoom(int needed) {
    size_t size = std::max(RECORD + needed + 1, sizeof(RefString));
    if (size < LARGEST_SMALL_BLOCK) size = std::bit_ceil(size); // what the pools hand out anyway
    return static_cast<int>(size - RECORD - 1);
}

RefString* RefString::New(int length, int ownSpace) {
    const int room = OwnRoom(ownSpace);
    void* block = MemoryManager_Alloc(RECORD + room + 1, false);
    if (!block) throw std::bad_alloc();
    auto* record = new (block) RefString;
    record->length = length;
    record->capacity = room;
    record->text = record->OwnSpace();
    record->text[ownSpace] = 0;
    return record;
}

RefString::Content RefString::LookThrough() const {
    const char* characters = Text();
    if (!characters) return content = CUT_SHORT;
    uint8_t bits = 0, least = UINT8_MAX;
    for (int i = 0; i < length; ++i) {
        bits |= static_cast<uint8_t>(characters[i]);
        least = std::min(least, static_cast<uint8_t>(characters[i]));
    }
    return content = least == 0 ? CUT_SHORT : bits < 0x80 ? ASCII : WIDE;
}

// Of both together. A text that grows, and is asked about all the while, must not be looked through each
// time. That it is cut short is left to be found out: View does not join such a text.
RefString::Content RefString::ContentBefore(const RefString& piece) const {
    if (content == UNKNOWN) return UNKNOWN;
    const Content both = std::max(content, piece.FindContent());
    return both == CUT_SHORT ? UNKNOWN : both;
}

uint32_t RefString::FindHash() const { return hash = Hash_Quickly(Text() ? text : ""); }

bool RefString::HasLettersOf(const RefString& other) const {
    constexpr int LONGEST_NAME = 40;
    if (length <= LONGEST_NAME && other.length <= LONGEST_NAME && Hash() != other.Hash()) return false;
    return strcmp(Text() ? text : "", other.Text() ? other.text : "") == 0;
}

bool RefString::TryAppend(const RefString& piece) {
    if (holders != 1 || !piece.Text()) return false;
    const bool waits = WaitsForHead();
    if (!waits && !Text()) return false;
    const int used = waits ? PieceLength() : length;
    const int room = waits ? OwnRoom(used) : capacity;
    if (piece.length > room - used) return false;
    char* end = (waits ? OwnSpace() : text) + used;
    content = ContentBefore(piece);
    CopyBytes(end, piece.text, piece.length);
    end[piece.length] = 0;
    length += piece.length;
    hash = 0;
    notes = {.index = notes.index};
    return true;
}

void RefString::Destroy() {
    if (notes.index) String_DropIndex(notes.index);
    if (capacity < 0) {
        head->Release();
    } else if (text != OwnSpace()) {
        MemoryManager_Free(text);
    }
    MemoryManager_Free(this);
}

void RefString::Join() const {
    RefString* before = head;
    const int pieceLength = PieceLength();
    bool inherits = before->holders == 1; // this record alone: nobody will look at the shorter text again
    char* block = before->text;
    int room = before->capacity;
    if (!inherits || block == before->OwnSpace() || room < length) {
        room = inherits ? WithSpareRoom(length) : length;
        block = AllocateText(room);
        memcpy(block, before->text, before->length);
    } else {
        before->text = nullptr;
    }
    memcpy(block + before->length, OwnSpace(), pieceLength);
    block[length] = 0;
    text = block;
    capacity = room;
    if (inherits) notes.index = std::exchange(before->notes.index, 0);
    before->Release();
}

RefString* RefString_Create(const char* text) {
    if (text) return RefString_Create(text, static_cast<int>(strlen(text)));
    RefString* record = RefString::New(0, 0);
    record->text = nullptr;
    return record;
}

RefString* RefString_Create(const char* text, int length) {
    char* buffer;
    RefString* record = RefString_CreateEmpty(length, buffer);
    CopyBytes(buffer, text, length);
    return record;
}

RefString* RefString_Share(std::string_view text) {
    static RefString* shortest[128]; // by their character. Never freed
    const auto first = static_cast<uint8_t>(text.empty() ? 0 : text[0]);
    const auto length = static_cast<int>(text.size());
    if (length != (first != 0) || first >= std::size(shortest)) return RefString_Create(text.data(), length);
    if (!shortest[first]) shortest[first] = RefString_Create(text.data(), length);
    shortest[first]->AddRef();
    return shortest[first];
}

RefString* RefString_CreateEmpty(int length, char*& buffer) {
    RefString* record = RefString::New(length, length);
    buffer = record->text;
    return record;
}

RefString* RefString_Concat(RefString* left, RefString* right) {
    const char* rightText = right ? right->Text() : nullptr;
    const bool waits = left && left->WaitsForHead();
    const bool hasLeft = waits || (left && left->Text());
    if (!hasLeft && !rightText) return RefString_Create(nullptr);

    const int leftLength = hasLeft ? left->length : 0;
    const int rightLength = rightText ? right->length : 0;
    const int64_t length = static_cast<int64_t>(leftLength) + rightLength;
    if (!RefString_CanHold(length)) return RefString_Create(hasLeft ? left->Text() : nullptr);

    if (leftLength < JOIN_LATER_LENGTH || rightLength > leftLength) {
        char* buffer;
        RefString* record = RefString_CreateEmpty(static_cast<int>(length), buffer);
        if (hasLeft) CopyBytes(buffer, left->Text(), leftLength);
        CopyBytes(buffer + leftLength, rightText, rightLength);
        if (hasLeft && rightText) record->content = left->ContentBefore(*right);
        return record;
    }
    const int pieceLength = waits ? left->PieceLength() : 0;
    RefString* record = RefString::New(static_cast<int>(length), pieceLength + rightLength);
    if (waits) CopyBytes(record->text, left->OwnSpace(), pieceLength);
    CopyBytes(record->text + pieceLength, rightText, rightLength);
    if (rightText) record->content = left->ContentBefore(*right);
    record->head = waits ? left->head : left;
    record->head->AddRef();
    record->capacity = waits ? left->capacity - 1 : -1;
    return record;
}

bool RefString_CanHold(int64_t length) {
    if (length <= INT32_MAX - 64) return true;
    Error_Raise("Memory allocation failed: Attempting to allocate %lld bytes\n",
                static_cast<long long>(length));
    return false;
}

char* String_Duplicate(const char* text) {
    if (!text) return nullptr;
    size_t size = strlen(text) + 1;
    auto* copy = static_cast<char*>(MemoryManager_Alloc(size, false));
    if (copy) memcpy(copy, text, size);
    return copy;
}

void* Code_Alloc(int size) { return MemoryManager_Alloc(size, false); }
void* Code_Realloc(void* block, int size) { return MemoryManager_Realloc(block, size); }

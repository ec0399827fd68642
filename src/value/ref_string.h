// The text of a string value: a shared, counted record that never changes while more than one value holds it.
// Texts are UTF-8, end in a zero byte and have lengths in bytes. Counts are plain integers of the main
// thread: another thread that finds a string hands it over instead of releasing it.
#pragma once

#include <cstdint>
#include <string_view>

class RefString {
  public:
    RefString(const RefString&) = delete;
    RefString& operator=(const RefString&) = delete;

    // Null for a string that was made from a null text. Stays valid until the last holder lets go.
    const char* Text() const {
        if (capacity < 0) Join();
        return text;
    }
    int Length() const { return length; }
    // Whether every byte is a character of its own, none of them 0, as in most texts. Characters can then be
    // counted like bytes. The text is looked through once.
    bool IsAscii() const { return FindContent() == ASCII; }
    // Up to its first zero byte, which is where game code sees a text end.
    std::string_view View() const {
        if (FindContent() == CUT_SHORT) return text ? text : "";
        return {Text(), static_cast<size_t>(length)};
    }
    uint32_t Hash() const { return hash ? hash : FindHash(); } // of that, for tables whose order nobody sees
    uint32_t KnownHash() const { return hash; }                // 0 until somebody has asked for it
    // Whether game code takes both for the same. Names are compared again and again, and often begin alike:
    // from the second time on their hashes tell them apart.
    bool ReadsAs(const RefString& other) const {
        if (this == &other) return true;
        return (hash == other.hash || !hash || !other.hash) && HasLettersOf(other);
    }

    // What others have found out about the text, so that they need not read it again. All but the index is
    // forgotten when it changes.
    struct Notes {
        uint32_t name = 0;       // see variable_names.h
        uint16_t index = 0;      // of its characters, see the string functions; 0 for none
        bool isConstant = false; // of the game's code, which asks with this very record again and again
    };
    Notes& Noted() const { return notes; }

    // Makes the text longer where it stands. False, with nothing changed, when it has other holders or no
    // room.
    bool TryAppend(const RefString& piece);
    void MarkAsAscii() { content = ASCII; } // by whoever made it of such pieces

    int Holders() const { return holders; }

    void AddRef() { ++holders; }
    void Release() {
        if (--holders == 0) Destroy();
    }

  private:
    friend RefString* RefString_Create(const char* text);
    friend RefString* RefString_Create(const char* text, int length);
    friend RefString* RefString_CreateEmpty(int length, char*& buffer);
    friend RefString* RefString_Concat(RefString* left, RefString* right);

    // Game code builds long texts piece by piece. To keep that from copying the whole text each time, a long
    // text plus a piece is first only noted down: `head` is the text so far, the piece stands in this
    // record's own space. The first one to read the text joins them, in the head's block when nobody else
    // holds the head. As long as somebody does, further pieces go behind the first: in `s = s + a + b` the
    // variable holds the head until all is done. `capacity` counts such pieces, below 0. Their copies would
    // cost more than the head's in a loop that goes on and on while another keeps the old text.
    static constexpr int MOST_PIECES = 64;
    bool WaitsForHead() const { return capacity < 0 && capacity > -MOST_PIECES && head->holders > 1; }
    int PieceLength() const { return length - head->length; }

    enum Content : uint8_t { UNKNOWN, ASCII, WIDE, CUT_SHORT }; // the last has a zero byte, or no text at all

    RefString() = default;
    static const size_t RECORD; // where the record ends and its own space begins
    static int OwnRoom(int needed);
    static RefString* New(int length, int ownSpace);
    char* OwnSpace() const;
    void Join() const;
    Content FindContent() const { return content != UNKNOWN ? content : LookThrough(); }
    Content LookThrough() const;
    Content ContentBefore(const RefString& piece) const;
    uint32_t FindHash() const;
    bool HasLettersOf(const RefString& other) const;
    void Destroy();

    union {
        mutable char* text = nullptr; // in the record's own space or in a block of its own
        mutable RefString* head;
    };
    mutable int32_t capacity = 0; // bytes that `text` has room for, its zero byte not counted
    int32_t holders = 1;
    int32_t length = 0;
    mutable uint32_t hash = 0; // 0: not known yet
    mutable Notes notes;
    mutable Content content = UNKNOWN; // the last field, see OwnSpace
};

// A new record with one holder, who is the caller.
RefString* RefString_Create(const char* text); // a private copy; null gives a record without text
RefString* RefString_Create(const char* text, int length);
// The same on the main thread, where single letters and the empty text have one record each for everybody.
RefString* RefString_Share(std::string_view text);
// For texts that are put together in place: the caller fills `length` bytes at `buffer` before anybody else
// sees the record. The zero byte is there already.
RefString* RefString_CreateEmpty(int length, char*& buffer);
// A new record of both texts. Takes nothing from its arguments, which may be null. Cheap however long the
// left text is, as long as texts grow at their end.
RefString* RefString_Concat(RefString* left, RefString* right);
// False, and a runtime error, for a length that no string can have.
bool RefString_CanHold(int64_t length);

// --- plain texts: tracked blocks of the memory manager that belong to whoever receives them ---
char* String_Duplicate(const char* text); // null for null
void* Code_Alloc(int size);
void* Code_Realloc(void* block, int size);

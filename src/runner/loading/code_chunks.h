// Readers of the chunks that hold code and what code refers to by number: texts, code entries, variables,
// functions. Names become ids here, in place, so that running code never looks one up.
#pragma once

#include "core/byte_reader.h"

// The data file as memory that may be changed. Only the code may: everything else was checked as it stands.
struct CodeImage {
    uint8_t* bytes = nullptr;
    size_t codeBegin = 0; // the CODE chunk
    size_t codeEnd = 0;

    void WriteWord(const ByteReader& file, size_t offset, uint32_t word);
};
extern CodeImage GameImage;

bool Strings_Load(ByteReader chunk, const ByteReader& file);
bool CodeEntries_Load(ByteReader chunk, const ByteReader& file);
bool VARI_Load(ByteReader chunk, const ByteReader& file);
bool Function_Load(ByteReader chunk, const ByteReader& file);
bool GlobalScripts_Load(ByteReader chunk, const ByteReader& file);
bool GameEndScripts_Load(ByteReader chunk, const ByteReader& file);

// Old games have other numbers for the instructions: rewrites their code.
bool Instructions_Load(ByteReader chunk, const ByteReader& file);

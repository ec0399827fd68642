// Reads the chunks ACRV and SEQN of the data file, and the sequences that sprites carry. A damaged record is
// told in the log and keeps its place with what could be read of it, as others name their like by index.
#pragma once

#include "core/byte_reader.h"

bool AnimCurve_Load(ByteReader chunk, const ByteReader& file);
bool Sequence_Load(ByteReader chunk, const ByteReader& file); // after the scripts, whose names it looks up

// Binds the functions of events and moments, once the scripts can run.
bool Sequence_Prepare();

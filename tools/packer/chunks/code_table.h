// The code of a game on its way into the data file. Events, scripts and rooms ask for the number of their
// code entry while they are written; the code itself follows them. A compiled game has numbers only: the
// program holds its functions.
#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "packer/chunks/resource_numbers.h"
#include "packer/data_writer.h"
#include "packer/game_builder.h"

namespace packer {

class CodeTable {
  public:
    CodeTable(const GameBuilder& game, DataWriter& writer, const ResourceNumbers& resources);

    // The entry that runs the listing, or without one the entry of that name.
    int Find(const std::string& name, const Listing& listing);
    // The same for code that may be missing: -1.
    int FindOptional(const std::string& name, const Listing& listing) {
        return listing.Empty() && !entryNumbers.contains(name) ? -1 : Find(name, listing);
    }

    void WriteChunks();                                 // CODE, VARI and FUNC
    void WriteDebugChunks(DataWriter& debugFile) const; // DBGI and SCPT

    // The line of a listing that an instruction of the entry's stream comes from.
    SourceText LineAt(size_t entry, uint32_t offset) const { return LineIn(entries[entry].code, offset); }

  private:
    struct Entry {
        std::string name;
        size_t code; // number of the stream that it runs in
        uint32_t offset;
        uint16_t localCount, argumentWord;
    };
    // The places in all streams together that name one thing.
    using Uses = std::map<std::string, std::vector<uint32_t>>;

    void Add(AssembledCode code);
    std::string StoredFunctionName(const std::string& name) const;
    void JoinStreams();
    void CheckFunctions(size_t stream) const;
    int NumberOf(const NamedOperand& resource, size_t stream) const;
    SourceText LineIn(size_t stream, uint32_t offset) const;
    void LinkUses(Uses& uses, uint32_t operandBits);
    void WriteCode();
    void WriteVariables();
    void WriteFunctions();

    DataWriter& writer;
    const ResourceNumbers& resources;
    bool compiled, layers;
    std::vector<AssembledCode> streams;
    std::vector<Entry> entries;
    std::map<std::string, int> entryNumbers;
    std::set<std::string> scripts, extensionFunctions;
    std::vector<SourceText>
        places; // the line above each stream's listing; none for those that came assembled

    std::vector<uint8_t> joined;
    std::vector<uint32_t> starts; // of each stream in `joined`
    Uses functions, variables;
    DataWriter::Place joinedPlace{};
};

} // namespace packer

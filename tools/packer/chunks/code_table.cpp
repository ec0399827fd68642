#include "packer/chunks/code_table.h"

#include <algorithm>
#include <cstring>
#include <sstream>

#include "packer/listing_assembler.h"
#include "packer/listing_line.h"
#include "runner/registration/function_order.h"

namespace packer {

namespace {

// The distance to the next use of the same name takes the bits that the name's number will have.
constexpr uint32_t FUNCTION_BITS = 0xFFFFFFFF, VARIABLE_BITS = 0x07FFFFFF;
constexpr uint32_t OPERAND_AFTER_WORD = 4;
constexpr int SELF = -1;
constexpr char SCRIPT_PREFIX[] = "zvl_Script_";

uint32_t WordAt(const std::vector<uint8_t>& bytes, size_t offset) {
    uint32_t word;
    std::memcpy(&word, &bytes[offset], sizeof word);
    return word;
}

// Null for a name that the engine does not know.
const FunctionName* FindBuiltInFunction(const std::string& name) {
    static const std::map<std::string_view, const FunctionName*> functions = [] {
        std::map<std::string_view, const FunctionName*> functions;
        for (const FunctionFamily& family : Function_Order())
            for (const FunctionName& function : family.names)
                functions.emplace(function.name, &function);
        return functions;
    }();
    const auto found = functions.find(name);
    return found == functions.end() ? nullptr : found->second;
}

void SetWord(std::vector<uint8_t>& bytes, size_t offset, uint32_t word) {
    std::memcpy(&bytes[offset], &word, sizeof word);
}

} // namespace

CodeTable::CodeTable(const GameBuilder& game, DataWriter& writer, const ResourceNumbers& resources)
    : writer(writer), resources(resources), compiled(!game.compiledFunctions.empty()), layers(game.layers) {
    for (const std::string& name : game.compiledFunctions)
        entryNumbers.try_emplace(name, static_cast<int>(entryNumbers.size()));
    for (const AssembledCode& code : game.code)
        Add(code);
    for (const Script& script : game.scripts)
        scripts.insert(script.name.text);
    for (const Extension& extension : game.extensions)
        for (const ExtensionFile& file : extension.files)
            for (const ExtensionFunction& function : file.functions)
                extensionFunctions.insert(function.name);
}

// Code calls scripts by the names that their developer gave them.
std::string CodeTable::StoredFunctionName(const std::string& name) const {
    return scripts.count(name) ? SCRIPT_PREFIX + name : name;
}

int CodeTable::Find(const std::string& name, const Listing& listing) {
    if (!listing.Empty()) {
        if (compiled) throw PackError(listing.Place() + "A compiled game cannot bring listings: " + name);
        Add(AssembleListing(name, listing));
        places.back() = SourceText("", listing.file, listing.line);
    }
    const auto found = entryNumbers.find(name);
    if (found == entryNumbers.end()) throw PackError(listing.Place() + "There is no code for " + name);
    return found->second;
}

void CodeTable::Add(AssembledCode code) {
    const auto addEntry = [&](const auto& part, uint32_t offset) {
        entryNumbers.try_emplace(part.name, static_cast<int>(entries.size()));
        entries.push_back({part.name, streams.size(), offset, part.localCount, part.argumentWord});
    };
    addEntry(code, 0);
    for (const InnerFunction& function : code.inner)
        addEntry(function, function.offset);
    streams.push_back(std::move(code));
    places.emplace_back();
}

void CodeTable::WriteChunks() {
    if (compiled) return;
    JoinStreams();
    LinkUses(functions, FUNCTION_BITS);
    LinkUses(variables, VARIABLE_BITS);
    joinedPlace = writer.NewPlace();
    writer.Chunk("CODE", [&] { WriteCode(); });
    writer.Chunk("VARI", [&] { WriteVariables(); });
    writer.Chunk("FUNC", [&] { WriteFunctions(); });
}

void CodeTable::WriteDebugChunks(DataWriter& debugFile) const {
    debugFile.Chunk("DBGI", [&] {
        debugFile.UInt32(static_cast<uint32_t>(entries.size()));
        for (const Entry& entry : entries)
            debugFile.UInt32(static_cast<uint32_t>(entry.code));
        debugFile.List(streams, [&](const AssembledCode& code) {
            debugFile.UInt32(static_cast<uint32_t>(code.lineTable.size()));
            for (int32_t number : code.lineTable)
                debugFile.Int32(number);
        });
    });
    debugFile.Chunk("SCPT", [&] {
        debugFile.List(entries,
                       [&](const Entry& entry) { debugFile.TextOrNone(streams[entry.code].source); });
    });
}

// A name that nobody knows would fail only when the game comes to it, and one that only games with layers
// know when it starts. Listings that come from no file are those of programs, which may bring functions
// along.
void CodeTable::CheckFunctions(size_t stream) const {
    if (places[stream].file.empty()) return;
    for (const NamedOperand& use : streams[stream].functions) {
        const bool isStoredName = use.name.starts_with(SCRIPT_PREFIX) &&
                                  scripts.contains(use.name.substr(std::size(SCRIPT_PREFIX) - 1));
        if (scripts.contains(use.name) || isStoredName || extensionFunctions.contains(use.name)) continue;
        const FunctionName* function = FindBuiltInFunction(use.name);
        const bool lacksLayers = !layers && function && function->condition == FunctionCondition::layerGames;
        if (function && !lacksLayers) continue;
        throw PackError(
            LineIn(stream, use.offset).Place() +
            (lacksLayers ? "A game with 'layers = no' has no function " : "There is no function ") +
            use.name);
    }
}

int CodeTable::NumberOf(const NamedOperand& resource, size_t stream) const {
    try {
        return resources.FindAny(resource.name);
    } catch (const PackError& fault) {
        throw PackError(LineIn(stream, resource.offset).Place() + fault.what());
    }
}

SourceText CodeTable::LineIn(size_t stream, uint32_t offset) const {
    const AssembledCode& code = streams[stream];
    int32_t begin = 0; // of the line, as the table has it: in characters
    for (size_t i = 0; i + 1 < code.lineTable.size() && code.lineTable[i] <= int64_t{offset}; i += 2)
        begin = code.lineTable[i + 1];
    SourceText line = places[stream];
    std::istringstream lines(code.source);
    for (int32_t character = 0; character <= begin && std::getline(lines, line.text); ++line.line)
        character += CountCharacters(line.text) + 1;
    return line;
}

void CodeTable::JoinStreams() {
    for (size_t stream = 0; stream < streams.size(); ++stream) {
        const AssembledCode& code = streams[stream];
        CheckFunctions(stream);
        const auto start = static_cast<uint32_t>(joined.size());
        starts.push_back(start);
        joined.insert(joined.end(), code.bytes.begin(), code.bytes.end());
        for (const NamedOperand& use : code.functions)
            functions[StoredFunctionName(use.name)].push_back(start + use.offset);
        for (const NamedOperand& use : code.variables)
            variables[use.name].push_back(start + use.offset);
        for (const NamedOperand& use : code.texts)
            SetWord(joined, start + use.offset, writer.TextNumber(use.name));
        for (const NamedOperand& use : code.resources)
            SetWord(joined, start + use.offset, NumberOf(use, stream));
    }
}

void CodeTable::LinkUses(Uses& uses, uint32_t operandBits) {
    for (auto& [name, offsets] : uses) {
        std::ranges::sort(offsets);
        for (size_t i = 0; i < offsets.size(); ++i) {
            const uint32_t distance = i + 1 < offsets.size() ? offsets[i + 1] - offsets[i] : 0;
            SetWord(joined, offsets[i], (WordAt(joined, offsets[i]) & ~operandBits) | distance);
        }
    }
}

void CodeTable::WriteCode() {
    writer.List(entries, [&](const Entry& entry) {
        writer.Text(entry.name);
        writer.UInt32(static_cast<uint32_t>(streams[entry.code].bytes.size()));
        writer.UInt32(entry.localCount | uint32_t(entry.argumentWord) << 16);
        writer.RelativeOffset(joinedPlace, starts[entry.code]);
        writer.UInt32(entry.offset);
    });
    writer.Align();
    writer.Mark(joinedPlace);
    writer.Bytes(joined.data(), joined.size());
}

void CodeTable::WriteVariables() {
    uint16_t mostLocals = 0;
    for (const Entry& entry : entries)
        mostLocals = std::max(mostLocals, entry.localCount);
    const auto count = static_cast<int32_t>(variables.size());
    writer.Int32(count);
    writer.Int32(count);
    writer.Int32(mostLocals);
    int32_t number = 0;
    for (const auto& [name, offsets] : variables) {
        writer.Text(name);
        writer.Int32(SELF);
        writer.Int32(number++);
        writer.UInt32(static_cast<uint32_t>(offsets.size()));
        writer.Offset(joinedPlace, offsets.front() - OPERAND_AFTER_WORD);
    }
}

void CodeTable::WriteFunctions() {
    writer.UInt32(static_cast<uint32_t>(functions.size()));
    for (const auto& [name, offsets] : functions) {
        writer.Text(name);
        writer.UInt32(static_cast<uint32_t>(offsets.size()));
        writer.Offset(joinedPlace, offsets.front());
    }
}

} // namespace packer

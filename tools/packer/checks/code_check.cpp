#include "packer/checks/code_check.h"

#include <algorithm>
#include <optional>
#include <set>

#include "core/memory_manager.h"
#include "packer/data_writer.h"
#include "packer/listing_line.h"
#include "runner/loading/game_data_file.h"
#include "runner/registration/argument_counts.h"
#include "runner/registration/function_registration.h"
#include "runner/registration/variable_tables.h"
#include "script/builtin_functions.h"
#include "script/game_code.h"
#include "vm/debugging/listing.h"
#include "vm/decoded_code.h"
#include "vm/steps/step_handlers.h"
#include "vm/translator/translator.h"

namespace packer {

namespace {

constexpr uint16_t ARGUMENT_COUNT = 0x1FFF; // in a code entry's argument word

// "v" for a variable's value
std::string Letter(int type) { return std::string(VM_DataTypeSuffix(type)).substr(1); }

std::string Described(int type) {
    switch (type) {
    case VMTYPE_VARIABLE:
        return "a variable's value";
    case VMTYPE_STRING:
        return "a text";
    case VMTYPE_BOOL:
        return "true or false";
    default:
        return "a number";
    }
}

std::string NameOfArgument(int number) {
    constexpr const char* WORDS[] = {"first", "second",  "third",  "fourth", "fifth",
                                     "sixth", "seventh", "eighth", "ninth",  "tenth"};
    if (number < std::ssize(WORDS)) return std::string("the ") + WORDS[number] + " argument";
    return "argument " + std::to_string(number + 1);
}

std::string Arguments(int count) {
    if (count == 0) return "no arguments";
    return std::to_string(count) + (count == 1 ? " argument" : " arguments");
}

// "2 to 4 arguments"
std::string Arguments(const ArgumentCounts& counts) {
    if (counts.most == ANY_NUMBER) return Arguments(counts.fewest) + " or more";
    if (counts.fewest == counts.most) return Arguments(counts.most);
    return std::to_string(counts.fewest) + (counts.most == counts.fewest + 1 ? " or " : " to ") +
           Arguments(counts.most);
}

class FunctionCheck {
  public:
    FunctionCheck(const CodeTable& table, size_t entry, const DecodedCode& code)
        : table(table), entry(entry), code(code) {}

    void Run() const {
        const CodeEntryRecord& record = GameCode.entries[entry];
        VMFunction function;
        function.code = &code;
        function.start = static_cast<int32_t>(record.startOffset);
        function.argumentCount = record.argumentWord & ARGUMENT_COUNT;
        std::optional<VMDamage> damage;
        try {
            VM_CheckTranslation(function);
        } catch (const VMDamage& found) {
            damage = found;
        }
        // A wrong count can be what has led to the damage.
        std::set<int> reached;
        if (damage) reached.insert(damage->position);
        for (const VMStepOrigin& origin : function.origins)
            reached.insert(origin.position);
        for (int position : reached)
            if (code.IsInstruction(position)) CheckCount(position);
        if (damage) Fail(damage->position, Explained(*damage));
        for (size_t step = 0; step < function.steps.size(); ++step) {
            const int position = function.origins[step].position;
            if (function.steps[step].kind == VMStepKind::GENERAL &&
                function.steps[step].handler == VM_UnhandledStep)
                Fail(position, NameOf(position) + ": there is no such instruction for these types");
        }
    }

  private:
    void CheckCount(int position) const {
        const VMInstruction instruction = code.At(position);
        const bool isCall = instruction.Opcode() == VMOP_CALL && instruction.FirstType() == VMTYPE_INT32;
        if (!isCall || code.Operand(position) >= BuiltinFunctions.size()) return;
        const std::string& name = BuiltinFunctions[code.Operand(position)].name;
        const std::optional<ArgumentCounts> counts = Function_ArgumentCounts(name);
        const int given = instruction.word & 0xFFFF;
        if (counts && (given < counts->fewest || given > counts->most))
            Fail(position, name + " takes " + Arguments(*counts) + ", not " + std::to_string(given));
    }

    std::string Explained(const VMDamage& damage) const {
        const VMWrongValue& value = damage.value;
        const std::string origin = value.origin >= 0 ? " (see line " + LineOf(value.origin) + ")" : "";
        const std::string name = NameOf(damage.position);
        if (damage.wantedType >= 0) return name + ExplainedType(damage) + origin;
        if (damage.what == std::string_view(MISSING_ARGUMENTS))
            return name + " is called with " + Arguments(code.At(damage.position).word & 0xFFFF) +
                   ", but fewer values lie on the stack";
        if (value.width == 0) return name + ": " + damage.what;
        const bool endsBlock =
            code.IsInstruction(damage.position) && code.At(damage.position).Opcode() == VMOP_POP_ENV;
        return (endsBlock ? "The block ends with a value left on the stack"
                          : "Every turn of this loop leaves a value more on the stack") +
               std::string(": popz.v drops one that nobody needs") + origin;
    }

    std::string ExplainedType(const VMDamage& damage) const {
        const std::string wanted = Letter(damage.wantedType);
        const std::optional<int> type = TypeOf(damage.value);
        std::string found = type ? Described(*type) : "something else";
        const VMInstruction instruction = code.At(damage.position);
        const std::string role = RoleOf(damage.value, instruction);
        // An integer that the instruction itself names can be a slip, and a conversion to it loses fractions.
        const bool wantsInteger = damage.wantedType == VMTYPE_INT32 || damage.wantedType == VMTYPE_INT64;
        const bool saysInteger =
            wantsInteger && role.empty() && NameOf(damage.position).find("." + wanted) != std::string::npos;
        const bool converts = instruction.Opcode() == VMOP_CONV;
        if (type && converts && type == instruction.SecondType())
            found += " already";
        else if (type && (converts || saysInteger)) // both may be numbers
            found += " of type " + Letter(*type);
        else if (type && instruction.Opcode() != VMOP_DISCARD)
            found += " that still needs conv." + Letter(*type) + "." + wanted;
        if (role.empty()) return " takes type " + wanted + ", but gets " + found;
        return ": " + role + " is " + found + (type ? "" : " than type " + wanted);
    }

    // Of a value whose type the instruction does not say.
    static std::string RoleOf(const VMWrongValue& value, VMInstruction instruction) {
        if (value.argument >= 0) return NameOfArgument(value.argument);
        if (value.use == VMOperandUse::target) return "the number for target";
        if (value.use != VMOperandUse::index) return "";
        const bool liesBelowValue =
            instruction.Opcode() == VMOP_POP && instruction.FirstType() == VMTYPE_INT32;
        return liesBelowValue ? "the index" : "the index, which is pushed last,";
    }

    // As far as its width and the instruction that left it there tell.
    std::optional<int> TypeOf(const VMWrongValue& value) const {
        if (value.width == VM_ItemWidth(VMTYPE_VARIABLE)) return VMTYPE_VARIABLE;
        if (value.origin < 0) return std::nullopt;
        const VMInstruction instruction = code.At(value.origin);
        int type = instruction.FirstType();
        if (instruction.Opcode() == VMOP_CONV) type = instruction.SecondType();
        if (instruction.Opcode() == VMOP_SET) type = VMTYPE_BOOL;
        if (type == VMTYPE_SHORT) type = VMTYPE_INT32;
        return VM_ItemWidth(type) == value.width ? std::optional(type) : std::nullopt;
    }

    // As the listing has it; of a call what it calls.
    std::string NameOf(int position) const {
        ListingLine line("", table.LineAt(entry, position).text);
        std::string word = line.Word();
        while (word.ends_with(':') && !line.AtEnd())
            word = line.Word();
        return word == "call.i" ? line.Word() : word;
    }

    std::string LineOf(int position) const { return std::to_string(table.LineAt(entry, position).line); }

    [[noreturn]] void Fail(int position, const std::string& mistake) const {
        throw PackError(table.LineAt(entry, position).Place() + mistake);
    }

    const CodeTable& table;
    size_t entry;
    const DecodedCode& code;
};

} // namespace

void CheckCode(const std::vector<uint8_t>& game, const CodeTable& code) {
    static std::vector<uint8_t> image; // the engine keeps texts that lie in it
    image = game;
    MemoryManager_Init();
    Variable_RegisterBuiltIns();
    Camera_RegisterFunctions();
    if (!Code_Load(image.data(), image.size()) || !LoadCodeChunks(image.data(), image.size()))
        throw PackError(GameDataFault);

    std::optional<DecodedCode> stream; // which neighbours share
    for (size_t entry = 0; entry < GameCode.entries.size(); ++entry) {
        const CodeEntryRecord& record = GameCode.entries[entry];
        if (!stream || stream->source != record.code) stream.emplace(record.code, record.size);
        FunctionCheck(code, entry, *stream).Run();
    }
}

} // namespace packer

// Code entries of any kind: whatever a data file says, running it ends in an answer or an error. What runs is
// run a second time with the debugger's steps, which are translated one by one, and must do the same.
#include <cstring>

#include "core/consoles.h"
#include "script/errors.h"
#include "script/methods.h"
#include "script/variables.h"
#include "support/game_program.h"
#include "value/ref_array.h"
#include "vm/debugging/listing.h"
#include "vm/decoded_code.h"
#include "vm/instructions.h"
#include "vm/run.h"

namespace {

struct OutOfPatience {};

// Loops and texts that grow without end are no faults.
constexpr int LONGEST_TEXT = 1 << 20;

const char* const VARIABLES[] = {"a", "b", "c", "toString"};

void Harmless(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc > 0) RValue_CopyConstruct(result, args[0]);
}
void Complain(RValue&, CInstance*, CInstance*, int, RValue*) { Error_Raise("complaint"); }
void CallBack(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    RValue* rest[] = {&args[1], &args[2]};
    Script_CallMethod(Caller_Object(self), Caller_Object(other), result, std::min(std::max(argc - 1, 0), 2),
                      args[0], rest);
}

struct World {
    World()
        : program({{"first", "arguments 2\npush.v slot.0\nret.v"},
                   {"second", "push.v self.a\npush.i.e 1\nadd.i.v\npop.v.v self.a\nexit.i"},
                   {"third", "arguments 1\npush.s \"oops\"\nconv.s.v\ncall.i @@throw@@ 1\nret.v"}},
                  {{"harmless", Harmless}, {"complain", Complain}, {"call_back", CallBack}}) {
        for (const char* name : VARIABLES)
            variables.push_back(Code_Variable_FindAlloc(name));
        // Only functions that touch nothing outside.
        for (BuiltinFunction& function : BuiltinFunctions) {
            const bool isSafe = function.name.starts_with("@@") || function.routine == CallBack ||
                                function.routine == Complain;
            if (!isSafe) function.routine = Harmless;
        }
        for (const char* name : {"@@NewObject@@", "@@NewZVLArray@@", "@@NewZVLObject@@", "@@try_hook@@",
                                 "@@try_unhook@@", "@@throw@@", "@@finish_catch@@", "@@finish_finally@@",
                                 "@@This@@", "@@Global@@", "harmless", "complain", "call_back"}) {
            int id;
            if (Code_Function_Find(name, id)) functions.push_back(id);
        }
        for (int script = 0; script < 3; ++script)
            functions.push_back(FIRST_SCRIPT_ID + script);
    }

    Program program;
    std::vector<uint32_t> variables, functions;
};

World& TheWorld() {
    static World world;
    return world;
}

// Half of the inputs are taken as they come; the others choose instructions that are whole.
class CodeMaker {
  public:
    CodeMaker(const uint8_t* data, size_t size) : data(data), left(size) {}

    std::vector<uint32_t> Make() {
        if (Byte() & 1) {
            words.resize(left / 4);
            if (!words.empty()) memcpy(words.data(), data, words.size() * 4);
            return words;
        }
        while (left > 0)
            AddInstruction();
        return words;
    }

  private:
    uint8_t Byte() { return left > 0 ? --left, *data++ : 0; }

    void AddInstruction() {
        static constexpr uint8_t OPCODES[] = {
            VMOP_PUSH,       VMOP_PUSH,        VMOP_PUSH,         VMOP_PUSH,       VMOP_PUSH_LOCAL,
            VMOP_PUSH_LOCAL, VMOP_PUSH_GLOBAL, VMOP_PUSH_SHORT,   VMOP_PUSH_SHORT, VMOP_POP,
            VMOP_POP,        VMOP_POP,         VMOP_POP,          VMOP_CONV,       VMOP_CONV,
            VMOP_CONV,       VMOP_MUL,         VMOP_DIV,          VMOP_REM,        VMOP_MOD,
            VMOP_ADD,        VMOP_ADD,         VMOP_SUB,          VMOP_AND,        VMOP_OR,
            VMOP_XOR,        VMOP_NEG,         VMOP_NOT,          VMOP_SHL,        VMOP_SHR,
            VMOP_SET,        VMOP_SET,         VMOP_PUSH_KEY,     VMOP_POP_KEY,    VMOP_DUP,
            VMOP_CALL_VALUE, VMOP_RET,         VMOP_EXIT,         VMOP_DISCARD,    VMOP_DISCARD,
            VMOP_BRANCH,     VMOP_BRANCH_TRUE, VMOP_BRANCH_FALSE, VMOP_PUSH_ENV,   VMOP_POP_ENV,
            VMOP_CALL,       VMOP_CALL,        VMOP_CALL,         VMOP_BREAK,      VMOP_BREAK};
        const uint8_t opcode = OPCODES[Byte() % std::size(OPCODES)];
        const uint8_t types = Byte(), low = Byte();
        uint32_t word = uint32_t{opcode} << 24 | uint32_t{types} << 16;
        if (opcode >= VMOP_BRANCH && opcode <= VMOP_POP_ENV) {
            word = uint32_t{opcode} << 24 | (static_cast<uint32_t>(static_cast<int8_t>(low)) & 0x7FFFFF);
        } else if (opcode == VMOP_CALL) {
            word = uint32_t{opcode} << 24 | VMTYPE_INT32 << 16 | (low & 7);
        } else if (opcode == VMOP_BREAK) {
            word = 0xFFFF0000 | (-(low % 12) & 0xFFFF);
        } else if (opcode == VMOP_SET || (opcode < VMOP_POP && low & 0x80)) {
            word |= (low & 15) << 8;
        } else if (opcode == VMOP_PUSH_SHORT) {
            word |= static_cast<uint16_t>(static_cast<int8_t>(low));
        } else if (opcode == VMOP_PUSH || opcode == VMOP_POP || opcode == VMOP_PUSH_KEY ||
                   opcode == VMOP_POP_KEY) {
            word |= static_cast<uint16_t>(-(low % 18));
        } else {
            word |= low;
        }
        words.push_back(word);
        AddOperand(VMInstruction{word});
    }

    void AddOperand(VMInstruction instruction) {
        const World& world = TheWorld();
        if (instruction.OperandSize() == 0) return;
        const uint8_t choice = Byte();
        const int type = instruction.FirstType();
        if (instruction.Opcode() == VMOP_CALL) {
            words.push_back(world.functions[choice % world.functions.size()]);
        } else if (type == VMTYPE_VARIABLE || instruction.Opcode() == VMOP_POP) {
            const uint32_t flags =
                choice & 0x80 ? uint32_t{Byte()} << 24 & 0xF0000000 : VMREF_NO_INDEX | VMREF_KIND_IN_WORD;
            words.push_back(flags | world.variables[choice % world.variables.size()]);
        } else if (type == VMTYPE_STRING) {
            words.push_back(choice % 4);
        } else {
            // As a double: a small number with a fraction now and then.
            const double number = static_cast<int8_t>(choice) / 4.0;
            uint32_t halves[2] = {choice, 0};
            if (type == VMTYPE_DOUBLE) memcpy(halves, &number, sizeof(number));
            words.insert(words.end(), halves, halves + instruction.OperandSize() / 4);
        }
    }

    const uint8_t* data;
    size_t left;
    std::vector<uint32_t> words;
};

std::string Describe(const RValue& value) {
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
    case VALUE_BOOL:
    case VALUE_STRING:
    case VALUE_INT32:
    case VALUE_INT64:
    case VALUE_UNDEFINED:
        return RValue_KindName(value) + (" " + Program::TextOf(value)).substr(0, 200);
    default:
        return RValue_KindName(value);
    }
}

std::string Run(std::vector<uint32_t>& words, bool traced) {
    for (uint32_t variable : TheWorld().variables)
        GlobalObject->RemoveVar(static_cast<int>(variable));
    CCode entry(0xFFFF);
    entry.name = "fuzzed";
    entry.buffer = std::make_unique<VMBuffer>();
    entry.buffer->code = reinterpret_cast<uint8_t*>(words.data());
    entry.buffer->size = static_cast<int64_t>(words.size() * 4);
    if (getenv("SHOW_CODE")) VM_DumpCode(*entry.buffer, OutputConsole); // what a finding consists of
    ScopedValue self, result;
    Struct_NewValue(self);
    std::string answer;
    try {
        entry.buffer->Prepare();
        VMFunction* function =
            entry.buffer->decoded->FunctionOf(entry, VMLocalsPlace::inFrame, {.debugger = traced});
        VMRun run(&result, 0, nullptr);
        run.Run({.entry = &entry, .function = function, .self = self.object, .other = GlobalObject});
        answer = "answer " + Describe(result);
    } catch (const WZZVLException& error) {
        answer = std::string("error ") + error.what();
        // The limit is the number of steps, and these differ.
        if (answer.find("grows with every turn") != answer.npos) answer.clear();
        // Quick steps leave out a branch that a constant never takes, and so miss the damage behind it.
        if (traced && answer.find("code is damaged") != answer.npos) answer.clear();
    } catch (OutOfPatience) {
    } catch (const std::bad_alloc&) {
    }
    Error_Reset();
    if (entry.statics) GCObjectContainer_Remove(entry.statics);
    return answer;
}

} // namespace

// The linker puts these in place of the engine's own.
void Runner_ProcessMessages() { throw OutOfPatience{}; }

RefString* ConcatForReal(RefString* left, RefString* right) asm("__real__Z16RefString_ConcatP9RefStringS0_");
RefString* ConcatPatiently(RefString* left,
                           RefString* right) asm("__wrap__Z16RefString_ConcatP9RefStringS0_");
RefString* ConcatPatiently(RefString* left, RefString* right) {
    if ((left ? left->Length() : 0) + (right ? right->Length() : 0) > LONGEST_TEXT) throw OutOfPatience{};
    return ConcatForReal(left, right);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    TheWorld();
    std::vector<uint32_t> words = CodeMaker(data, std::min<size_t>(size, 4096)).Make();
    const std::string quick = Run(words, false), traced = Run(words, true);
    // Numbers made of an address differ every time.
    if (!quick.empty() && !traced.empty() && quick != traced && quick == Run(words, false)) {
        fprintf(stderr, "quick: %s\ntraced: %s\n", quick.c_str(), traced.c_str());
        __builtin_trap();
    }
    static int runs = 0;
    if (++runs % 1000 == 0) GC_CollectGenerations(GC_OLDEST_GENERATION);
    return 0;
}

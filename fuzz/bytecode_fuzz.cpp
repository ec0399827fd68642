// Code entries of any kind: whatever a data file says, running it ends in an answer or an error. What runs is
// run a second time with the debugger's steps, which are translated one by one, and must do the same.
#include <cstring>

#include <sanitizer/lsan_interface.h>

#include "builtins/builtin_tables.h"
#include "core/consoles.h"
#include "core/memory_manager.h"
#include "data/builtin_tables.h"
#include "script/errors.h"
#include "script/methods.h"
#include "script/variables.h"
#include "seeds.h"
#include "support/game_program.h"
#include "support/script_pieces.h"
#include "value/ref_array.h"
#include "vm/debugging/listing.h"
#include "vm/decoded_code.h"
#include "vm/frame.h"
#include "vm/instructions.h"
#include "vm/run.h"

namespace {

struct OutOfPatience {};

// Loops and texts that grow without end are no faults, nor are arrays of a billion elements.
constexpr int LONGEST_TEXT = 1 << 20;
constexpr size_t LARGEST_BLOCK = 64 << 20;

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

// Real code, for the fuzzer to begin with: as games write it, in the form that a compiler gives it.
std::vector<packer::Script> Samples() {
    using namespace pieces;
    const Place a = Global("a"), b = Self("b"), c = Self("c"), i = Local("i"), text = Local("text");
    const std::string samples[] = {
        Set(a, Array({1, 2.5, 3})) +
            For(i, 0, 9, {Do(Call("array_push", {a, i})), Set(a[i], a[i] + Call("array_length", {a}))}) +
            Do(Call("array_delete", {a, 1, 2})) + Return(a[2] + Call("array_pop", {a})),
        Set(text, "") + For(i, 0, 20, {Set(text, text + Call("string", {i}) + ",")}) +
            Return(Call("string_pos", {"9,", text}) +
                   Call("string_length", {Call("string_copy", {text, 3, 9})})),
        Set(c, 1) + For(i, 0, 5, {Set(c, Call("max", {c * 2, Call("floor", {c * 0.4 + i})}))}) +
            Switch(c, {{32, Set(b, "full")}, {"x", Set(b, 1)}}) + Return(b),
        Set(b, Call("@@NewObject@@")) + Set(b("c"), Array({Array({1}), 2})) +
            Try({Increase(b("c"), 1)}, a, {Set(a, b("c")[0][0])}) + Return(a),
        For(i, 0, 6, {Do(Call("ds_list_add", {0, i})), Do(Call("ds_stack_push", {0, i % 4}))}) +
            If(Call("ds_list_size", {0}) > 5 && !Call("ds_stack_empty", {0}),
               {Return(Call("ds_list_find_value", {0, 3}) + Call("ds_stack_pop", {0}))})};
    std::vector<packer::Script> scripts;
    for (const std::string& sample : samples)
        scripts.push_back({"sample" + std::to_string(scripts.size()), sample + "exit.i\n"});
    return scripts;
}

std::vector<packer::Script> Scripts() {
    std::vector<packer::Script> scripts = {
        {"first", "arguments 2\npush.v slot.0\nret.v"},
        {"second", "push.v self.a\npush.i.e 1\nadd.i.v\npop.v.v self.a\nexit.i"},
        {"third", "arguments 1\npush.s \"oops\"\nconv.s.v\ncall.i @@throw@@ 1\nret.v"}};
    std::ranges::move(Samples(), std::back_inserter(scripts));
    return scripts;
}

// Whether the function only works on what it is given, or on data structures, and answers the same each time.
bool TouchesNothingOutside(const BuiltinFunction& function) {
    for (QuickFormTable table :
         {Maths_QuickForms(), Vector_QuickForms(), Type_QuickForms(), String_QuickForms(), Array_QuickForms(),
          Geometry_QuickForms(), DsList_QuickForms(), DsQueue_QuickForms()})
        if (std::ranges::find(table, function.routine, &QuickForm::routine) != table.end()) return true;
    return function.name.starts_with("@@") || function.routine == CallBack || function.routine == Complain;
}

// Of each kind there is one, with the number 0.
constexpr const char* STRUCTURES[] = {"ds_list", "ds_stack", "ds_queue", "ds_priority"};

struct World {
    World() : program(Scripts(), {{"harmless", Harmless}, {"complain", Complain}, {"call_back", CallBack}}) {
        for (const char* name : VARIABLES)
            variables.push_back(Code_Variable_FindAlloc(name));
        for (const char* kind : STRUCTURES) {
            Call(RoutineOf(std::string(kind) + "_create"));
            clearing.push_back(RoutineOf(std::string(kind) + "_clear"));
        }
        for (BuiltinFunction& function : BuiltinFunctions) {
            if (!TouchesNothingOutside(function))
                function.routine = Harmless;
            else if (!function.name.starts_with("@@"))
                functions.push_back(static_cast<int>(&function - BuiltinFunctions.data()));
        }
        for (const char* name :
             {"@@NewObject@@", "@@NewZVLArray@@", "@@NewZVLObject@@", "@@try_hook@@", "@@try_unhook@@",
              "@@throw@@", "@@finish_catch@@", "@@finish_finally@@", "@@This@@", "@@Global@@", "harmless"}) {
            int id;
            if (Code_Function_Find(name, id)) functions.push_back(id);
        }
        for (int script = 0; script < 3; ++script)
            functions.push_back(FIRST_SCRIPT_ID + script);
    }

    void Empty() {
        for (uint32_t variable : variables)
            GlobalObject->RemoveVar(static_cast<int>(variable));
        for (BuiltinRoutine clear : clearing)
            Call(clear);
    }

    Program program;
    std::vector<uint32_t> variables, functions;

  private:
    static BuiltinRoutine RoutineOf(const std::string& name) {
        int id = 0;
        if (!Code_Function_Find(name.c_str(), id)) std::abort();
        return BuiltinFunctions[id].routine;
    }
    static void Call(BuiltinRoutine routine) { // with 0 as its only argument
        ScopedValue result;
        RValue arguments[16] = {RValue::Real(0)};
        routine(result, nullptr, nullptr, 1, arguments);
    }

    std::vector<BuiltinRoutine> clearing;
};

World& TheWorld() {
    thread_local World world; // so that it ends before the engine's statics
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

// The engine never leaves an endless loop, and so nobody lets go of what lies on its stack.
void ForgiveStack() {
    constexpr int DEEPEST = 1 << 16;
    for (const RValue* value = VM_Stack.high - DEEPEST; value != VM_Stack.high; ++value)
        if (value->kind == VALUE_STRING || value->kind == VALUE_ARRAY) __lsan_ignore_object(value->pointer);
}

std::string Run(std::vector<uint32_t>& words, bool traced) {
    TheWorld().Empty();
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
    } catch (OutOfPatience) {
        ForgiveStack();
    } catch (const std::bad_alloc&) {
    }
    Error_Reset();
    if (entry.statics) GCObjectContainer_Remove(entry.statics);
    return answer;
}

// Damage is found when code is translated. Quick steps leave out a branch that a constant never takes, and so
// miss what lies behind it; traced ones may end in an error before they come to it.
bool Agree(const std::string& quick, const std::string& traced) {
    const auto isDamage = [](const std::string& answer) {
        return answer.find("code is damaged") != answer.npos;
    };
    if (quick.empty() || traced.empty() || quick == traced || isDamage(traced)) return true;
    return isDamage(quick) && traced.starts_with("error");
}

} // namespace

std::vector<Seed> MakeSeeds() {
    TheWorld();
    std::vector<Seed> seeds;
    for (size_t sample = 0; sample < Samples().size(); ++sample) {
        const int script = Script_FindByName(("sample" + std::to_string(sample)).c_str());
        const VMBuffer& code = *Script_Get(script - FIRST_SCRIPT_ID)->code->buffer;
        std::vector<uint8_t> seed = {1}; // taken as it comes
        seed.insert(seed.end(), code.code, code.code + code.size);
        seeds.push_back(std::move(seed));
    }
    return seeds;
}

// The linker puts these in place of the engine's own.
void Runner_ProcessMessages() { throw OutOfPatience{}; }

RefString* ConcatForReal(RefString* left, RefString* right) asm("__real__Z16RefString_ConcatP9RefStringS0_");
RefString* ConcatPatiently(RefString* left,
                           RefString* right) asm("__wrap__Z16RefString_ConcatP9RefStringS0_");
RefString* ConcatPatiently(RefString* left, RefString* right) {
    if ((left ? left->Length() : 0) + (right ? right->Length() : 0) > LONGEST_TEXT) throw OutOfPatience{};
    return ConcatForReal(left, right);
}

void* AllocForReal(size_t size, bool zero) asm("__real__Z19MemoryManager_Allocmb");
void* AllocWithinReason(size_t size, bool zero) asm("__wrap__Z19MemoryManager_Allocmb");
void* AllocWithinReason(size_t size, bool zero) {
    return size > LARGEST_BLOCK ? nullptr : AllocForReal(size, zero);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    TheWorld();
    std::vector<uint32_t> words = CodeMaker(data, std::min<size_t>(size, 4096)).Make();
    const std::string quick = Run(words, false), traced = Run(words, true);
    // Numbers made of an address differ every time.
    if (!Agree(quick, traced) && quick == Run(words, false)) {
        fprintf(stderr, "quick: %s\ntraced: %s\n", quick.c_str(), traced.c_str());
        __builtin_trap();
    }
    static int runs = 0;
    if (++runs % 1000 == 0) GC_CollectGenerations(GC_OLDEST_GENERATION);
    return 0;
}

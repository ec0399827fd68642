// The form in which the interpreter runs code. Before a function first runs, the translator turns its stack
// instructions into steps that name their operands directly: a slot of the function's frame, or a number in
// the step itself. What game code and the debugger see does not change: every step knows the instruction it
// came from.
//
// Slots are counted from the function's call record, see frame.h: locals and intermediate values have
// negative numbers, arguments positive ones. In finished steps they stand doubled.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "script/quick_forms.h"
#include "script/scripts.h"
#include "value/rvalue.h"

struct DecodedCode;
struct VMExecFrame;
struct VMFunction;
struct VMStep;

// Runs one step and answers the next one.
using VMHandler = const VMStep* (*)(VMExecFrame& frame, const VMStep* step);

// a, b and c are the step's slots: a receives the result. "Number" and "text" stand for a right operand in
// the step, "local" for an a that is a variable.
// clang-format off
#define VM_OPERATOR_KINDS(X, NAME) X(NAME) X(NAME##_LOCAL) X(NAME##_NUMBER) X(NAME##_NUMBER_LOCAL)
#define VM_READING_KINDS(X, NAME)                  \
    X(NAME##_PLUS) X(NAME##_MINUS) X(NAME##_TIMES) \
    X(PLUS_##NAME) X(MINUS_##NAME) X(TIMES_##NAME)
#define VM_STEP_KINDS(X)                                                                      \
    X(GENERAL)       /* whatever its handler does */                                          \
    X(STOP)          /* leaves the loop */                                                    \
    X(LOAD)          /* a = constant without a reference */                                   \
    X(LOAD_LOCAL)                                                                             \
    X(LOAD_TEXT)                                                                              \
    X(COPY)          /* a = b, which stays */                                                 \
    X(COPY_LOCAL)                                                                             \
    X(MOVE_LOCAL)    /* a = b, which is gone */                                               \
    X(DISCARD)       /* b */                                                                  \
    VM_OPERATOR_KINDS(X, ADD) VM_OPERATOR_KINDS(X, SUB) VM_OPERATOR_KINDS(X, MUL)             \
    VM_OPERATOR_KINDS(X, DIV) VM_OPERATOR_KINDS(X, MOD) VM_OPERATOR_KINDS(X, QUOTIENT)        \
    VM_OPERATOR_KINDS(X, AND) VM_OPERATOR_KINDS(X, OR) VM_OPERATOR_KINDS(X, XOR)              \
    VM_OPERATOR_KINDS(X, SHIFT_LEFT) VM_OPERATOR_KINDS(X, SHIFT_RIGHT)                        \
    X(BINARY) X(BINARY_NUMBER) /* every other operator of two operands */                     \
    X(COUNT_DOWN)    /* an integer less a number */                                           \
    X(UNARY)         /* conversions and operators of one operand, but for the next three */   \
    X(TO_INTEGER) X(NEGATE) X(NOT)                                                            \
    X(COMPARE)                                                                                \
    X(COMPARE_REALS) /* true for the orders in `extra`: less 1, equal 2, greater 4 */         \
    X(IS_NULLISH) X(IS_STATIC_READY)                                                          \
    X(JUMP)                                                                                   \
    X(JUMP_BOOL)     /* when the truth item b is what the step waits for */                   \
    X(JUMP_TRUTH)    /* the same for a variable */                                            \
    X(JUMP_POSITIVE) /* and for an integer */                                                 \
    X(JUMP_LESS) X(JUMP_LESS_EQUAL) X(JUMP_EQUAL)                                             \
    X(JUMP_NOT_EQUAL) X(JUMP_GREATER_EQUAL) X(JUMP_GREATER)                                   \
    X(JUMP_LESS_NUMBER) X(JUMP_LESS_EQUAL_NUMBER) X(JUMP_EQUAL_NUMBER)                        \
    X(JUMP_NOT_EQUAL_NUMBER) X(JUMP_GREATER_EQUAL_NUMBER) X(JUMP_GREATER_NUMBER)              \
    X(JUMP_EQUAL_TEXT) X(JUMP_NOT_EQUAL_TEXT)                                                 \
    X(JUMP_COMPARED) /* any other comparison */                                               \
    X(JUMP_BY_TABLE) /* past the comparisons of a switch that follow it */                    \
    X(CALL_SCRIPT) X(CALL_VALUE) /* with the values from b on */                              \
    X(RETURN)        /* b; c is the last local */                                             \
    X(CALL_SHORTCUT) /* a built-in function that belongs to the language */                   \
    X(CALL_BUILTIN)                                                                           \
    /* a built-in function that has a quick form, by the number of its arguments */           \
    X(CALL_QUICK_1) X(CALL_QUICK_2) X(CALL_QUICK_3) X(CALL_QUICK_4) X(CALL_QUICK_MANY)        \
    QUICK_STEPS(X)   /* such functions that the loop has in it */                             \
    X(CALL_THIS)     /* the one that answers self */                                          \
    X(GET_ELEMENT)   /* a = b[c] */                                                           \
    X(SET_ELEMENT)   /* b[c] = a */                                                           \
    X(REFER_TO_ELEMENT)       /* a = the place b[c], for an array within an array */          \
    X(DESCEND)                /* the same, where b is such a place already */                 \
    X(SET_REFERENCED_ELEMENT) /* b[c] = a, where b is such a place */                         \
    X(GET_MEMBER)    /* a = a variable of the object b */                                     \
    X(GET_SELF_MEMBER) X(GET_OTHER_MEMBER) X(GET_GLOBAL) X(GET_STATIC)                        \
    X(GET_SELF_BUILTIN) /* one that is built in, if self is an instance */                    \
    X(SET_MEMBER)    /* a variable of the object b = a */                                     \
    X(SET_SELF_MEMBER) X(SET_OTHER_MEMBER) X(SET_GLOBAL) X(SET_STATIC) X(SET_SELF_BUILTIN)    \
    X(GET_ARGUMENT)  /* one that need not be there: number b, or without a b `place` */       \
    X(GET_ARGUMENT_COUNT)                                                                     \
    X(GET_VARIABLE)  /* the same for any other owner: see VMAccess for the operands */        \
    X(SET_VARIABLE)                                                                           \
    X(GET_VARIABLE_ELEMENT) X(SET_VARIABLE_ELEMENT) X(REFER_TO_VARIABLE_ELEMENT)              \
    X(SET_OWNER)     /* of the arrays that are written next */                                \
    /* No step is of the following kinds: they are shorter ways, see step_ways.cpp */         \
    X(ADD_IN_PLACE)  /* a += c */                                                             \
    X(COUNT)         /* a += extra */                                                         \
    X(COUNT_THEN_LESS) X(COUNT_THEN_LESS_EQUAL)                                               \
    X(COUNT_THEN_GREATER_EQUAL) X(COUNT_THEN_GREATER)                                         \
    X(COUNT_THEN_LESS_NUMBER) X(COUNT_THEN_LESS_EQUAL_NUMBER)                                 \
    X(COUNT_THEN_GREATER_EQUAL_NUMBER) X(COUNT_THEN_GREATER_NUMBER)                           \
    X(ARRAY_BOUND) X(LIST_BOUND) /* a length, and the jump on "less than it" */               \
    X(COUNT_THEN_ARRAY_BOUND) X(COUNT_THEN_LIST_BOUND)                                        \
    X(REPEAT)        /* counting down, and the jump while something is left */                \
    X(MAP_GET_FIELD) /* with a text that stands in the code */                                \
    X(TAKE_PARAMETERS) /* the first `extra` steps of a function, which copy its arguments */  \
    X(RETURN_CONSTANT) X(GET_FIXED_ELEMENT) /* a constant, and the step that reads it */      \
    /* a variable += a number in the next step, and its kin */                                \
    X(ADD_TO_SELF_MEMBER) X(SUB_FROM_SELF_MEMBER) X(MUL_SELF_MEMBER)                          \
    X(ADD_TO_GLOBAL) X(SUB_FROM_GLOBAL)                                                       \
    /* reading one, and the jump on it */                                                     \
    X(SELF_MEMBER_LESS) X(SELF_MEMBER_LESS_EQUAL) X(SELF_MEMBER_EQUAL)                        \
    X(SELF_MEMBER_NOT_EQUAL) X(SELF_MEMBER_GREATER_EQUAL) X(SELF_MEMBER_GREATER)              \
    X(SELF_MEMBER_TRUTH)                                                                      \
    /* or the operator that has it on its left, or on its right */                            \
    VM_READING_KINDS(X, MEMBER) VM_READING_KINDS(X, SELF_MEMBER)
// clang-format on

enum class VMStepKind : uint8_t {
#define VM_STEP_NAME(name) name,
    VM_STEP_KINDS(VM_STEP_NAME)
#undef VM_STEP_NAME
};

inline bool VM_IsQuickCall(VMStepKind kind) {
    return kind >= VMStepKind::CALL_QUICK_1 && kind <= VMStepKind::IS_UNDEFINED;
}

enum VMStepFlags : uint8_t {
    VMSTEP_FREES_B = 1, // b was an intermediate value, and this step is its last reader
    VMSTEP_FREES_C = 2,
    VMSTEP_TO_LOCAL = 4,        // a is a variable that holds a value already
    VMSTEP_WAITS_FOR_TRUE = 8,  // a jump goes when the condition is true, else when it is false
    VMSTEP_KINDS_DECIDE = 8,    // an operator of two variables, or of a variable and a real
    VMSTEP_NUMBER_ON_LEFT = 16, // the number in the step is the left operand
    VMSTEP_IS_STATEMENT = 16,   // the step behind a quick call does nothing but discard its result
    VMSTEP_WIDE_NUMBER = 32,    // the number in the step is a 64-bit integer
    VMSTEP_KIND_IN_C = 32,      // c says whose variable it is
    VMSTEP_KEEPS_RESULT = 32,   // a return without a value: engine code keeps the result it had
    VMSTEP_FREES_A = 64,        // a step that reads a was its last reader
    VMSTEP_HAS_READS = 128,     // some of the function's pending reads are this step's
};

struct VMStep {
    const void* label; // where the loop goes on for this kind of step
    int16_t a, b, c;
    VMStepKind kind;
    uint8_t flags;
    union {
        double number;
        int64_t payload;        // of a constant, whose kind stands in `extra`
        mutable uint32_t place; // where the variable was in the last object
        RefString* text;        // one of the function's constants
        VMHandler handler;
        struct VMBuiltinSite* builtin;
        const struct VMJumpTable* table;
        struct VMCallSite* site;
        mutable const VMCallTarget* lastTarget; // of a call of a value; only to compare with
    };
    union {
        uint32_t word;              // the instruction, or the instance kind of a variable step
        mutable int32_t lastNumber; // of the list or grid that a quick call was given
    };
    // How many steps a jump goes, the id of a function, a number, the operand of a variable step.
    int32_t extra;
};

// A call of a script that the code names.
struct VMCallSite {
    int script;
    VMCallTarget target;
};

// A slot, or a constant that stands outside the frame. Both are found without asking which.
class VMValuePlace {
  public:
    VMValuePlace() = default;
    explicit VMValuePlace(int slot) : recordMask(~uintptr_t{0}), offset(slot * sizeof(int64_t)) {}
    explicit VMValuePlace(const RValue& constant) : offset(reinterpret_cast<uintptr_t>(&constant)) {}

    RValue& In(const void* record) const {
        return *reinterpret_cast<RValue*>((reinterpret_cast<uintptr_t>(record) & recordMask) + offset);
    }

  private:
    uintptr_t recordMask = 0;
    uintptr_t offset = 0;
};

// A call of a built-in function takes its arguments from wherever they are.
struct VMBuiltinSite {
    struct Argument {
        int16_t slot = 0;         // 0 for a constant
        bool isTaken = false;     // an intermediate value, which is gone after the call
        bool isNewMethod = false; // one that `method` has just made, and that nobody else knows
        RValue constant = RValue::Undefined();
        VMValuePlace place; // of either, once the function's slots are known
    };

    // What the quick form needs of the arguments, side by side.
    QuickRoutine quick = nullptr;
    VMValuePlace places[MOST_QUICK_ARGUMENTS];
    int16_t taken[MOST_QUICK_ARGUMENTS + 1] = {}; // slots that may hold a reference; ends with 0

    std::vector<Argument> arguments;

    VMHandler shortcut = nullptr;
    const VMCallTarget* lastTarget = nullptr; // only to compare with
    uint32_t place = 0; // of a constructor among the global variables, when it was last looked for
};

// How many steps a jump goes for each whole number from `first` on.
struct VMJumpTable {
    int32_t first = 0;
    std::vector<int32_t> distances;
};

struct VMStepOrigin {
    int32_t position; // of the instruction, in bytes
    int32_t live;     // which intermediate values exist while the step runs: a place in liveSets
};

// Neighbours among the intermediate values, which lie below each other.
struct VMLiveSlots {
    int16_t first;
    int16_t count;

    auto operator<=>(const VMLiveSlots&) const = default;
};

// A variable that the program reads before this step, but that only the step itself looks at. Should it have
// no value, the error belongs to the earlier instruction.
struct VMPendingRead {
    int32_t step;
    int32_t position;
    int16_t slot;
};

// Where a try block's handlers go on, for the step that opens the block.
struct VMHandlerEntry {
    int32_t openedBy;
    int32_t position;
    int32_t step;
};

// Who looks on while a function runs. It is translated once for each, so that the usual form need not ask.
struct VMWatchers {
    bool debugger = false; // every instruction asks it first
    bool profiler = false; // is told of every call

    bool Any() const { return debugger || profiler; }
    bool operator==(const VMWatchers&) const = default;
};

struct VMFunction {
    std::vector<VMStep> steps;
    std::vector<VMStepOrigin> origins; // one for each step
    std::vector<std::vector<VMLiveSlots>> liveSets;
    std::vector<VMPendingRead> pendingReads; // in the order of steps, then of instructions
    std::vector<VMHandlerEntry> handlers;
    std::vector<int32_t> localIds; // the variable in slot -1, -2 ...
    std::vector<std::unique_ptr<VMCallSite>> sites;
    std::vector<std::unique_ptr<VMBuiltinSite>> builtinSites;
    std::vector<std::unique_ptr<VMJumpTable>> jumpTables;
    std::vector<RValue> strings;      // constants
    std::vector<const char*> damages; // what is wrong where the code should never come

    const DecodedCode* code = nullptr;
    int32_t start = 0;
    int32_t argumentCount = 0; // declared: a call never brings fewer
    int32_t localCount = 0;
    int32_t slotCount = 0;       // locals and intermediate values
    bool localsInObject = false; // locals live in a struct that other code can see
    VMWatchers watchers;

    VMFunction() = default;
    ~VMFunction() { Clear(); }
    VMFunction(const VMFunction&) = delete;
    VMFunction& operator=(const VMFunction&) = delete;

    void Clear();                        // everything that a translation has made
    int FindLocal(int variableId) const; // -1 when the function never mentions it
    const VMStepOrigin& OriginOf(const VMStep* step) const { return origins[step - steps.data()]; }
};

// Turns a function's stack instructions into steps. It follows the code as it would run and keeps track of
// what lies on the value stack, without moving anything that need not move: a constant or a variable that was
// pushed only becomes a value of its own when somebody needs it in its place. Since widths and depths are
// known for every instruction, code that would confuse them is found here and never runs.
//
// The same instruction can be reached with different things on the stack. It is then translated once for
// each.
#pragma once

#include <map>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "vm/decoded_code.h"
#include "vm/instructions.h"
#include "vm/steps/steps.h"
#include "vm/translator/set_locals.h"

// What the translator knows of one item on the value stack.
struct VMItem {
    enum Place : uint8_t {
        HOME,      // in the slot that belongs to its depth
        VARIABLE,  // still in the local or argument that it was read from
        DUPLICATE, // still in the home of the item below that it is a copy of
        CONSTANT,
    };
    Place place = HOME;
    uint8_t width = 16;       // in bytes, as instructions count them
    bool isReference = false; // to an element of an array, for the array instructions
    bool isTruth = false;     // surely a bool
    int home = 0;             // how many slots lie below it
    int slot = 0;             // VARIABLE, DUPLICATE
    int position = 0;         // of the instruction that pushed it; -1 when ways have joined since
    int producer = -1;        // the step that computed it into its home
    int finallyBlock = -1;    // where the block begins, for the exception that has entered one
    RValue constant = RValue::Undefined();

    bool IsTextConstant() const { return place == CONSTANT && constant.kind == VALUE_STRING; }
    // The instance kind that it may be, if that decides how an access is translated; else 0. Such a constant
    // stays one wherever the code leads.
    int KnownKind() const;
};

// What a with-block keeps on the stack: the self and other before it, and the instances still to come.
constexpr uint8_t WITH_RECORD_WIDTH = 48;
constexpr int WITH_RECORD_SLOTS = 3;

int VM_ItemWidth(int type); // on the value stack; 0 for what takes no room there

// Intermediate values are numbered from here until all locals of the function are known, which lie above
// them.
constexpr int FIRST_TEMPORARY = 0x4000;
constexpr int MOST_SLOTS = FIRST_TEMPORARY / 2 - 16; // of locals and intermediate values each
constexpr int TemporarySlot(int home) { return -FIRST_TEMPORARY - home; }
constexpr char HALF_A_VALUE[] = "an instruction that takes half a value from the stack",
               NO_VARIABLE[] = "an argument that is no variable",
               MISSING_ARGUMENTS[] = "a call with more arguments than there are";

// An operand that takes no room on the stack still needs a home, away from those of the other operands.
constexpr int SPARE_HOMES = 6;

// Gives finished steps their labels. `returnsToStart`: the first step may run again within one call.
void VM_ChooseWays(std::span<VMStep> steps, bool returnsToStart);

class VMTranslator {
  public:
    VMTranslator(VMFunction& function, VMSetLocals& setLocals);
    void Run();
    void RunChecked(); // throws what VM_CheckTranslation does

  private:
    struct ItemShape {
        uint8_t width;
        bool isReference = false;
        int knownKind = 0;
        int finallyBlock = -1;
        int count = 1; // of such items in a row: literals put thousands on the stack, and divide the flow

        auto operator<=>(const ItemShape&) const = default;
    };
    using Shape = std::vector<ItemShape>; // the stack as far as it decides how code is translated
    using Block = std::pair<int, Shape>;  // a position, and what lies on the stack there

    // --- flow (translator.cpp) ---
    Block TakeWaiting();
    void TranslateOrRefuse(const Block& block);
    void TranslateFrom(const Block& block);
    bool JoinBlock(bool begins); // false when the rest is translated at another time
    void TranslateInstruction();
    void TranslateTrace();
    void JumpTo(VMStep& step, int target);
    void ResolveJumps();
    void AssignSlots();
    Shape CurrentShape() const;
    static void Add(Shape& shape, ItemShape item);
    [[noreturn]] void Fail(const char* what) const;
    [[noreturn]] void FailOverTop(const char* what) const; // of the stack, which is in the way
    void CheckWidth(const VMItem& item, int type, const char* what = HALF_A_VALUE, int argument = -1,
                    VMOperandUse use = VMOperandUse::value) const;
    void NeedLocalsObject() const; // begins anew with locals that other code can reach

    // --- the stack (translator_stack.cpp) ---
    // A value; references give what they refer to.
    VMItem Pop(int type, VMOperandUse use = VMOperandUse::value);
    VMItem PopItem();
    void PopArguments(int count); // into contiguous homes, to be taken over by a call
    VMItem& Push(int width);
    VMItem& PushResult(int step, int width); // the value that the step leaves in a
    VMItem& PushConstant(const RValue& value, int width);
    VMItem& PushVariable(int slot);
    int Depth() const;
    void Materialise(VMItem& item); // into its home
    void MaterialiseAll();          // before the flow divides or joins
    void MaterialiseDuplicates();   // before an instruction that may do more than read its operands
    void KeepVariable(int slot);    // its pending reads become values before it is written
    void SettleForEffects();        // before a step whose effects others can see, or that fails by itself
    void CheckReads(std::vector<VMPendingRead> reads); // and those on the stack, in the order of the code
    int Operand(VMItem& item, int freesFlag, int& flags);
    void StoreInVariable(VMItem& value, int slot);

    // --- steps (translator_stack.cpp) ---
    int Emit(VMStepKind kind, int a = 0, int b = 0, int c = 0, int flags = 0); // answers its index
    int EmitGeneral(VMHandler handler, int a = 0, int b = 0, int c = 0, int flags = 0);
    VMStep& StepAt(int index) { return function.steps[index]; }
    int LiveSet();
    void NotePendingReads(VMStep& step);
    bool IsVerified(int slot) const;
    void SetVerified(int slot, bool isVerified = true);
    int LocalSlot(int variableId);

    // --- constants, operators, conversions, branches (translate_operators.cpp) ---
    void PushShort();
    void PushOperand(); // a constant
    void TranslateBinary();
    bool TranslateNumberOperand(VMItem& left, VMItem& right);
    bool TranslateCountDown(VMItem& left, const VMItem& right);
    bool MayBeReals(VMItem& left, VMItem& right, bool integersCount) const;
    void TranslateUnary();
    void TranslateConversion();
    VMItem Converted(VMItem item, int type, int targetType);
    void TranslateComparison();
    bool JumpOnNumber(VMItem& left, VMItem& right);
    bool JumpOnText(VMItem& left, const VMItem& right);
    void OfferJumpTable(const VMItem& value);
    void FillJumpTable(int step);
    void TranslateBranch();
    void TranslateDup();
    void TranslateSwap();
    void ExchangeBlocks(int upperBytes, int lowerBytes);
    int ItemsOfBytes(int bytes, int skipped) const;
    void Discard(const VMItem& item);
    void TranslateDiscard();
    struct Branch {
        bool waitsForTrue;
        int target, behind;
    };
    std::optional<Branch> FollowingBranch() const; // that takes the truth which this instruction leaves
    void FinishJump(int step);                     // with that branch
    void FollowConstantCondition();
    int JumpWhen(int step, bool isTrue, int target, int behind);
    bool IsLoopHead(int place) const;

    // --- variables and array elements (translate_variables.cpp) ---
    struct Reference {
        int kind = 0;
        uint32_t operand = 0;
        bool hasIndex = false;
        bool kindOnStack = false; // in `target`
        VMItem index, target, key;
        int rawIndex = 0;   // the slot of an index that is not made an integer first
        int indexFlags = 0; // of the step that reads it

        int Id() const { return operand & VMREF_ID; }
        bool WantsReference() const { return operand & VMREF_WANTS_REFERENCE; }
    };
    uint32_t ReferenceOperand() const;
    void ForkOnComputedKind(int itemsAbove);
    Reference PopReference();
    void TranslatePush();
    void TranslatePushNamed(); // push.l, push.g and push.b
    void TranslateRead(Reference& reference);
    bool ReadFromFrame(Reference& reference);
    bool ReadArgument(Reference& reference);
    int FrameSlotOf(int kind, int id); // 0 when the variable has none
    int EmitAccess(VMStepKind kind, VMHandler handler, Reference& reference, int value, int flags);
    void FoldIndex(Reference& reference);
    int EmitMemberStep(VMStepKind kind, Reference& reference, int value, int flags);
    void NeedLocalsObjectFor(const Reference& reference) const;
    VMStepKind MemberStepKind(const Reference& reference, bool writes) const;
    VMStepKind VariableStepKind(const Reference& reference, bool writes) const;
    void TranslatePop();
    void TranslateWrite(Reference& reference, VMItem& value);
    void TranslateDelete(Reference& reference);
    bool StoresInLocal(int place, int slot) const;
    VMItem PopStoredValue(bool valueOnTop);
    void TranslateBreak();
    VMItem PopContainer();
    void GetElement(VMItem container, VMItem index);
    void SetElement(int slot, VMItem index, VMItem value);
    int TakeBackConversion(const VMItem& index, int freesFlag, int& flags);
    int IndexOperand(VMItem& index, int& flags);

    // --- calls and with-blocks (translate_calls.cpp) ---
    void TranslateCall();
    void TranslateCallValue();
    void CallFunction(int id, int count);
    int EmitBuiltinCall(int id, int count);
    void OpenTry(int id);
    void NoteHandler(int step, const VMItem& positionItem, bool isFinally);
    void DropLeftExceptions();
    bool EndsEnteredFinally() const;
    void TranslateReturn();
    void TranslateExit();
    void TranslateEnd();
    void EmitReturn(VMItem& value, int flags);
    void TranslatePushEnv();
    void TranslatePopEnv();

    const DecodedCode& code;
    VMFunction& function;
    VMSetLocals& setLocals;
    std::vector<VMItem> stack;
    // Intermediate values that the instruction in work has popped but still holds.
    std::vector<int> takenHomes;
    std::vector<VMPendingRead> takenReads;
    std::vector<bool> verified; // by local: surely has a value here
    int position = 0;
    int next = -1; // where the code goes on; -1 when it does not
    int deepest = 0;
    bool repeatsHead = false; // the beginning of a loop is being translated again, at the loop's end
    bool hasForked = false;   // some blocks are guesses, which need not make sense

    std::vector<bool> understood;  // by word: what was translated at least once; empty unless it is checked
    std::vector<VMDamage> refused; // what TranslateOrRefuse has left to the running code

    std::map<Block, int> blocks; // the step where each begins
    std::map<int, int> shapes;   // by position: how many there were
    std::vector<Block> waiting;
    std::vector<std::pair<int, Block>> jumps;
    std::vector<std::pair<int, Block>> handlers; // by place in function.handlers
    std::map<std::vector<VMLiveSlots>, int> liveSets;
    size_t liveGroups = 0; // in all of them together
};

// An instruction stream as the interpreter keeps it: checked once, and translated function by function when
// each first runs. All buffers over the same stream share one.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "vm/instructions.h"
#include "vm/steps/steps.h"

class CCode;

enum class VMOperandUse : uint8_t {
    value,
    index,  // of an element
    target, // the number that says whose variable is meant
};

// A value on the stack that an instruction cannot take.
struct VMWrongValue {
    int width = 0;     // in bytes
    int origin = -1;   // the instruction that left it there; -1 when there may be several
    int argument = -1; // which one of a call it is
    VMOperandUse use = VMOperandUse::value;
};

// Where code is not what an instruction stream must be.
struct VMDamage {
    const char* what;
    int position;
    int wantedType = -1;     // for whoever explains it to the code's author: the type that a value must have
    VMWrongValue value = {}; // ... and the value that has another one
};

// As a runtime error. An entry is named that does not run yet; of running code the report tells by itself.
void VM_ReportDamage(const VMDamage& damage, const CCode* entry = nullptr);

enum class VMLocalsPlace {
    inFrame,
    inObject, // in a struct that closures, the debugger or the engine can reach
};

struct DecodedCode {
    DecodedCode(const uint8_t* code, int64_t size); // throws VMDamage
    DecodedCode(const DecodedCode&) = delete;
    DecodedCode& operator=(const DecodedCode&) = delete;

    int Size() const { return static_cast<int>(words.size()) * 4; }
    VMInstruction At(int position) const { return {words[position / 4]}; }
    uint32_t Operand(int position, int index = 0) const { return words[position / 4 + 1 + index]; }
    int Next(int position) const { return position + 4 + At(position).OperandSize(); }
    bool IsInstruction(int position) const;
    bool IsTarget(int position) const { return targets[position / 4]; }
    bool Calls(int position, const char* builtin) const;
    bool OpensTry(int position) const;
    // The position of the call that ends the finally block which begins there; Size() when it has none.
    int FinallyEnd(int begin) const;
    // What is wrong with an instruction that can never run; null for all others.
    const char* DamageAt(int position) const;

    // The function that begins at the entry's start. Damaged code is a runtime error; null while errors are
    // suppressed.
    VMFunction* FunctionOf(const CCode& entry, VMLocalsPlace locals, VMWatchers watchers);
    VMFunction* FunctionAt(int start, int argumentCount, VMLocalsPlace locals, VMWatchers watchers,
                           const CCode* entry = nullptr);

    const uint8_t* source; // where the debugger patches its breakpoints
    // The game's own, whatever the debugger has written over them, but for those that can never run.
    std::vector<uint32_t> words;

  private:
    void ReadWords(int64_t size);
    void MarkInstructions();
    const char* FaultAt(int position) const; // null for an instruction that can run
    void Replace(int position, const char* fault);
    std::optional<int> PushedNumber(int position) const;
    void FindFinallyEnds();

    std::vector<bool> begins;  // by word: an instruction
    std::vector<bool> targets; // by word: ways may join here. One more for the end
    std::map<int, int> finallyEnds;
    std::map<int, const char*> damages; // by position
    std::vector<std::unique_ptr<VMFunction>> functions;
};

// Changes whenever decoded code goes away, so that nobody calls it from a place he remembered.
extern uint32_t VM_CodeGeneration;

// Code that loses its last buffer while anything runs is kept until this call, after the outermost run.
void VM_DeleteRetiredCode();

// Translates the function that begins at `function.start`. Throws VMDamage.
void VM_Translate(VMFunction& function);
// The same for code that is checked and does not run: also throws what would be an error only when the code
// comes to it, but surely then.
void VM_CheckTranslation(VMFunction& function);

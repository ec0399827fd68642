// Code entries: every piece of game code that can run (a script, an event, creation code) is one CCode,
// whether it points to a compiled function or owns a stretch of bytecode. Code_Run is the one door through
// which events, scripts and creation code run.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "script/link_record.h"

struct RValue;
class WZObjectBase;
class CCode;
struct DecodedCode; // the interpreter's own form of an instruction stream, see upcalls.h
struct VMFunction;

// An instruction stream of the data file. Entries that share a stream (a script and the functions declared in
// it) share its decoded form as well.
class VMBuffer {
  public:
    VMBuffer() = default;
    virtual ~VMBuffer();
    VMBuffer(const VMBuffer&) = delete;
    VMBuffer& operator=(const VMBuffer&) = delete;

    // Checks and decodes the stream once, before it first runs. Damaged code is a runtime error.
    void Prepare(const CCode* entry = nullptr); // whose code it is, to name it when it is damaged
    void ReleaseDecoded();

    int64_t size = 0; // bytes of instructions
    int32_t localCount = 0;
    int32_t argumentWord = 0;
    uint8_t* code = nullptr;            // inside the data file, or in `ownCode`
    std::unique_ptr<uint8_t[]> ownCode; // code that did not come from the data file
    std::shared_ptr<DecodedCode> decoded;
    VMFunction* usualForm = nullptr; // the interpreter's note: where in `decoded` this entry mostly runs
};

// The code entry's flags. Bit 31 of an index marks a constructor.
enum CodeFlags : uint32_t {
    CODE_ARGUMENTS_OBJECT = 1,
    CODE_KEEPS_LOCALS = 2,
    CODE_NO_LOCALS = 4,
    CODE_CONSTRUCTOR = 0x80000000,
};

class CCode {
  public:
    // `index` counts the code entries of the game; its top bit marks a constructor.
    explicit CCode(uint32_t index);
    virtual ~CCode();
    CCode(const CCode&) = delete;
    CCode& operator=(const CCode&) = delete;

    const char* Name() const { return name ? name : ""; }

    CCode* next = nullptr; // all entries, newest first
    CCode* previous = nullptr;
    const char* name = nullptr;   // in the data file or the link record
    const char* source = nullptr; // from the debug information; null when that has none
    int32_t index = 0;
    std::unique_ptr<VMBuffer> buffer;    // bytecode
    std::unique_ptr<VMBuffer> lineTable; // from the debug information, or null
    const LinkedEvent* compiled = nullptr;
    bool isScript = false;   // compiled code: called with the five arguments of scripts
    int32_t startOffset = 0; // bytecode: where this entry begins within its shared stream
    int32_t localCount = 0;
    int32_t argumentCount = 0;
    uint32_t flags = 0;              // CodeFlags
    WZObjectBase* statics = nullptr; // holds the static variables; made on first use

  private:
    void TakeCompiledEntry();
    void TakeBytecode(uint32_t constructorMark);
    void TakeLineTable();
};

extern CCode* CodeChain;
extern int CodeChainCount;

// The list of the entries that rooms, objects and instances refer to by position.
int Code_AddCode(int index); // answers the position; -1 adds an empty place
CCode* Code_GetCode(int position);
void Code_FreeList();

// Runs an entry with the arguments of the script call that is running. A failure leaves as an exception.
bool Code_Run(WZObjectBase* self, WZObjectBase* other, CCode* code, RValue& result);
inline bool Code_RunChecked(WZObjectBase* self, WZObjectBase* other, CCode* code, RValue& result) {
    return Code_Run(self, other, code, result);
}

// The arguments of the script call that is running. The area holds exactly VM_ArgumentCount values.
extern RValue* VM_ArgumentArea;
extern int VM_ArgumentCount;

// "-oldexec": no event and no script runs any code.
extern bool Code_ExecutionOff;

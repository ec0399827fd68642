#include "debug/link/evaluation.h"

#include <cstring>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "core/byte_reader.h"
#include "debug/debugger.h"
#include "debug/link/reply.h"
#include "debug/link/value_dumps.h"
#include "object/instances/engine_instances.h"
#include "script/builtin_functions.h"
#include "script/code.h"
#include "script/reports/error_report.h"
#include "script/upcalls.h"
#include "script/variables.h"
#include "value/conversions.h"
#include "value/scoped_value.h"
#include "vm/debugging/debugging.h"
#include "vm/instructions.h"

namespace {

bool Evaluating = false;
CInstance* EvaluationInstance = nullptr;

} // namespace

DebugEvaluation::DebugEvaluation()
    : evaluatingBefore(std::exchange(Evaluating, true)), pendingBefore(std::exchange(ErrorPending, false)),
      dialogsBefore(std::exchange(ErrorDialogsEnabled, false)),
      exceptionBefore(std::exchange(ExceptionInFlight, {})) {}

DebugEvaluation::~DebugEvaluation() {
    Exception_Forget();
    ExceptionInFlight = exceptionBefore;
    ErrorDialogsEnabled = dialogsBefore;
    ErrorPending = pendingBefore;
    Evaluating = evaluatingBefore;
}

bool Debug_IsEvaluating() { return Evaluating; }
void Debug_EndEvaluationInstance() { EngineInstance_End(EvaluationInstance); }

// --- blocks of code ----------------------------------------------------------------------------------------

namespace {

constexpr int WORD = sizeof(uint32_t);

// Where the number of a function belongs, counted from the offset that the debugger gives.
enum FunctionOperand { IN_WATCH = 0, IN_CONDITION = WORD };

// A block whose parts cannot be told apart leaves as DamagedData. One that only makes no sense is read to its
// end, since others may follow it.
class DebugCodeBlock {
  public:
    DebugCodeBlock(ByteReader& bytes, FunctionOperand functionOperand) {
        Debug_ReadString(bytes); // its name, which no message ever shows
        ReadInstructions(bytes);
        LinkVariables(bytes);
        LinkFunctions(bytes, functionOperand);
        texts.resize(bytes.ReadCount(WORD));
        for (std::string& text : texts)
            text = Debug_ReadString(bytes);
        constexpr uint32_t PUSH_OWN_TEXT = uint32_t{VMOP_PUSH} << 24 | VMTYPE_DEBUG_STRING << 16;
        for (int32_t left = bytes.ReadCount(WORD); left > 0; --left)
            Patch(int64_t{bytes.ReadUInt32()} - WORD, PUSH_OWN_TEXT);
    }

    std::optional<ScopedValue> Run(); // nothing when it fails

  private:
    void ReadInstructions(ByteReader& bytes) {
        const std::string_view instructions = bytes.ReadText(bytes.ReadUInt32());
        code.size = std::ssize(instructions);
        code.ownCode = std::make_unique<uint8_t[]>(instructions.size());
        code.code = code.ownCode.get();
        std::ranges::copy(instructions, code.code);
    }

    void LinkVariables(ByteReader& bytes) {
        for (int32_t names = bytes.ReadCount(2 * WORD); names > 0; --names) {
            const std::string name(Debug_ReadString(bytes));
            for (int32_t uses = bytes.ReadCount(2 * WORD); uses > 0; --uses) {
                const int id = Code_Variable_FindByKind(name.c_str(), bytes.ReadInt32());
                if (id < 0) linked = false;
                Patch(int64_t{bytes.ReadUInt32()} + WORD, id, VMREF_ID);
            }
        }
    }

    void LinkFunctions(ByteReader& bytes, FunctionOperand operand) {
        for (int32_t names = bytes.ReadCount(2 * WORD); names > 0; --names) {
            int id;
            if (!Code_Function_Find(std::string(Debug_ReadString(bytes)).c_str(), id)) linked = false;
            for (int32_t uses = bytes.ReadCount(WORD); uses > 0; --uses)
                Patch(int64_t{bytes.ReadUInt32()} + operand, id);
        }
    }

    void Patch(int64_t offset, uint32_t value, uint32_t bits = UINT32_MAX) {
        if (offset < 0 || offset + WORD > code.size) {
            linked = false;
            return;
        }
        uint32_t word;
        std::memcpy(&word, code.code + offset, WORD);
        word = (word & ~bits) | (value & bits);
        std::memcpy(code.code + offset, &word, WORD);
    }

    VMBuffer code;
    std::vector<std::string> texts;
    bool linked = true;
};

VMCallView PlaceToRun() {
    VMCallView place;
    if (VM_Calls({&place, 1}) > 0) return place;
    if (!EvaluationInstance) EvaluationInstance = EngineInstance_Create();
    place.self = place.other = EvaluationInstance;
    return place;
}

std::optional<ScopedValue> DebugCodeBlock::Run() {
    if (!linked) return std::nullopt;
    std::vector<const char*> strings;
    for (const std::string& text : texts)
        strings.push_back(text.c_str());
    const VMCallView place = PlaceToRun();
    ScopedValue result = ScopedValue::Owning(RValue::Unset());
    const DebugEvaluation evaluation;
    try {
        if (VM_RunDebugCode(code, strings, place.self, place.other, result) && !evaluation.Failed())
            return result;
    } catch (const WZZVLException&) { // it has thrown something that it does not catch
    }
    return std::nullopt;
}

} // namespace

// --- what they are for -------------------------------------------------------------------------------------

void Debug_EvaluateWatch(ByteReader& request, DebugReply& reply) {
    reply.UInt32(request.ReadUInt32()); // the debugger's number for it
    std::optional<ScopedValue> result = DebugCodeBlock(request, IN_WATCH).Run();
    Debug_WriteValue(reply, std::move(result).value_or(ScopedValue("Unable to evaluate")));
}

bool Debug_ConditionStops(std::span<const uint8_t> block) {
    try {
        ByteReader bytes(block, "condition");
        const std::optional<ScopedValue> result = DebugCodeBlock(bytes, IN_CONDITION).Run();
        const DebugEvaluation conversion;
        return !result || RValue_ToReal(*result) > 0.5 || conversion.Failed();
    } catch (const DamagedData&) {
        return true;
    } catch (const WZZVLException&) {
        return true;
    }
}

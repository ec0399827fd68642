// What game code tells its developers, and the switches that it can set for them.
#include <cstring>
#include <string>

#include "core/consoles.h"
#include "core/memory_manager.h"
#include "debug/audio_overlay.h"
#include "debug/builtin_tables.h"
#include "debug/debugger.h"
#include "debug/overlay.h"
#include "debug/resource_counts.h"
#include "script/builtin_parameters.h"
#include "script/methods.h"
#include "script/reports/error_report.h"
#include "script/variables.h"
#include "value/arguments.h"
#include "value/collector/collector.h"
#include "value/objects/method_prototype.h"
#include "value/objects/properties.h"
#include "value/text/text_form.h"

namespace {

// Consoles cut what is too long for them.
void Print(std::string_view text) {
    constexpr size_t LONGEST = 1024, PIECE = LONGEST - 1;
    if (text.size() > LONGEST)
        for (size_t pieces = (text.size() - 1) / PIECE; pieces > 0; --pieces) {
            OutputConsole.Output("%.*s", static_cast<int>(PIECE), text.data());
            text.remove_prefix(PIECE);
        }
    OutputConsole.Output("%s\n", text.data());
}

void ShowMessage(RValue&, CInstance*, CInstance*, int, RValue* args) {
    std::string text = RValue_GetText(args[0]);
    if (RValue_GetKind(args[0]) != VALUE_STRING) RValue_AppendAsText(text, args[0]);
    Print(text);
    Debug_PostEvent(DEBUG_EVENT_USER, "%s", text.c_str());
}

void ShowOverlay(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (Arg_GetBool(args, 0))
        DebugOverlayFlags |= OVERLAY_BARS;
    else
        DebugOverlayFlags &= ~OVERLAY_BARS;
}

// --- debug_event -------------------------------------------------------------------------------------------

// An event whose name begins with the word does this; the first word that fits counts. Two of the words are
// shorter than what games write.
struct DebugWord {
    const char* word;
    void (*act)(WZObjectBase* answer);
};
constexpr DebugWord WORDS[] = {
    {"DumpMe", [](WZObjectBase* answer) { MemoryManager_ReportTotal(MemoryReport_AddMember, answer); }},
    {"VMBadRefsIgnore", [](WZObjectBase*) { BadReferencesIgnored = true; }},
    {"VMBadRefsCrash", [](WZObjectBase*) { BadReferencesIgnored = false; }},
    {"MultithreadGCOn", [](WZObjectBase*) { GC_SetMultithreaded(true); }},
    {"MultithreadGCOf", [](WZObjectBase*) { GC_SetMultithreaded(false); }},
    {"OutputDebugOn", [](WZObjectBase*) { Console_SetDebuggerOutput(true); }},
    {"OutputDebugOff", [](WZObjectBase*) { Console_SetDebuggerOutput(false); }},
    {"BreakOnError", [](WZObjectBase*) { BreakOnError = true; }},
    {"ResourceCounts", ResourceCounts_Report},
};

void Event(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const std::string name = Arg_GetString(args, 0);
    Struct_NewValue(result);
    Struct_InitAsObject(result);
    for (const DebugWord& word : WORDS)
        if (name.starts_with(word.word)) {
            word.act(result.object);
            break;
        }
    Debug_PostEvent(DEBUG_EVENT_USER, "%s", name.c_str());
}

// The place of an inline assembler that never came to be. Old games may still call it.
void Assemble(RValue&, CInstance*, CInstance*, int, RValue* args) { Arg_GetString(args, 0); }

constexpr BuiltinRow TABLE[] = {
    {"show_debug_message", ShowMessage, 1},
    {"show_debug_overlay", ShowOverlay, 1},
    {"debug_event", Event, 1},
    {"wzAsm", Assemble, 1},
    {"audio_debug", PlainRoutine<Audio_SetDebug>, 1},
    {"audio_sync_group_debug", PlainRoutine<Audio_SyncGroupDebug>, 1},
};

} // namespace

BuiltinTable Debug_Builtins() { return TABLE; }

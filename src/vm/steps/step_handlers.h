// What steps do when there is more to it than the interpreter's loop does by itself. All have the form of
// VMHandler. The innermost function's record tells them where its slots are; a handler that enters or leaves
// a function changes it.
#pragma once

#include "vm/steps/steps.h"

// --- the careful form of quick steps: operands of all kinds, and variables without a value ---
const VMStep* VM_BinaryStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_UnaryStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_CompareStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_JumpComparedStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_JumpTruthStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_CopyStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_DiscardUnsetStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_GetElementStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_SetElementStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_GetMemberStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_SetMemberStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_CallScriptStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_CallBuiltinStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_ReturnStep(VMExecFrame& frame, const VMStep* step);

// --- between the loop and those: what is still common, without their care. The rest is passed on to them ---
const VMStep* VM_QuickJumpEqualStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_QuickGetMemberStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_QuickSetMemberStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_QuickGetVariableStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_QuickSetVariableStep(VMExecFrame& frame, const VMStep* step);

// --- values ---
const VMStep* VM_RotateStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_CheckVariableStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_UnhandledStep(VMExecFrame& frame, const VMStep* step); // reports the instruction
const VMStep* VM_DamageStep(VMExecFrame& frame, const VMStep* step);

// --- variables ---
const VMStep* VM_JumpOnValueKindStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_ReadVariableStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_ReadLocalStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_ReadBuiltinStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_WriteVariableStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_DeleteVariableStep(VMExecFrame& frame, const VMStep* step);

// --- arrays within arrays ---
const VMStep* VM_ReferToVariableStep(VMExecFrame& frame, const VMStep* step); // to an element of it
const VMStep* VM_ReferToElementStep(VMExecFrame& frame, const VMStep* step);  // of an array in the frame
const VMStep* VM_DescendStep(VMExecFrame& frame, const VMStep* step);         // one array further in
const VMStep* VM_DereferenceStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_SetReferencedElementStep(VMExecFrame& frame, const VMStep* step);

// --- the small instructions that compilers need ---
const VMStep* VM_CheckIndexStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_IsStaticReadyStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_SetStaticReadyStep(VMExecFrame& frame, const VMStep* step);

// --- calls and with-blocks ---
const VMStep* VM_CallComputedStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_CallExtensionStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_CallValueStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_KeepResultStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_PushEnvStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_PopEnvStep(VMExecFrame& frame, const VMStep* step);
const VMStep* VM_LeaveEnvStep(VMExecFrame& frame, const VMStep* step);

const VMStep* VM_TraceStep(VMExecFrame& frame, const VMStep* step); // the debugger's turn

// Method values: a function together with the self it is bound to, as game code holds and passes it. Also the
// prototypes that scripts and the structs they build share.
#pragma once

#include "value/objects/script_object.h"

class CCode;

// Both need a value that holds nothing yet.
void Struct_NewValue(RValue& out);
void Method_NewValue(RValue& out);
WZObjectBase* Struct_NewFor(const CScriptRef& constructor); // to fill

// Makes a method value for a function id, bound to `self` unless that is null. A built-in function gives a
// plain function object, which is never bound. False, with `out` undefined, when the id names nothing.
bool Method_Bind(RValue& out, WZObjectBase* self, int functionId);
// The same for a script.
void Method_BindScript(RValue& out, WZObjectBase* self, CScript& script);
// The id of the function that a method value holds, or -1.
int Method_GetFunctionId(const CScriptRef* method);

// The static struct of a code entry: its static variables, and the prototype of the structs it builds.
WZObjectBase* CCode_GetMethodPrototype(CCode* code);
// Makes MethodPrototype unless it is there.
void Method_PreparePrototype();

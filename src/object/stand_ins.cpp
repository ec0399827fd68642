// Holds the place of objects, instances and the built-in variables: there are none yet.
#include "script/upcalls.h"
#include "value/rvalue.h"
#include "vm/upcalls.h"

WZObjectBase* Instance_FirstOfTarget(WZObjectBase*, WZObjectBase*, int) { return nullptr; }
bool Instance_CollectLive(int, std::vector<WZObjectBase*>&) { return false; }
WZObjectBase* Instance_FirstLive(int) { return nullptr; }
void Instance_CollectForWith(int, std::vector<WZObjectBase*>&) {}
const char* Instance_ObjectName(WZObjectBase*) { return nullptr; }
bool Instance_IsManaged(WZObjectBase*) { return false; }
int Instance_Id(WZObjectBase*) { return -1; }

CObject* Object_Get(int) { return nullptr; }
const char* Object_GetName(int) { return "<undefined>"; }

int BuiltIn_InstanceVarCount = 0;
int Variable_BuiltIn_Find(const char*) { return -1; }
int Variable_BuiltIn_Count() { return 0; }
const char* Variable_BuiltIn_GetName(int) { return "<unknown variable>"; }
bool Variable_BuiltIn_CanSet(int) { return false; }
bool Variable_BuiltIn_Get(WZObjectBase*, int, int, RValue&) { return false; }
bool Variable_BuiltIn_Set(WZObjectBase*, int, int, const RValue&) { return false; }

#include "system/extensions/runner_interface.h"

#include <cstdarg>
#include <cstring>

#include "core/consoles.h"
#include "core/hashes.h"
#include "core/time/timing.h"
#include "data/buffers/buffer_ranges.h"
#include "data/buffers/buffer_table.h"
#include "data/structures/ds_lists.h"
#include "data/structures/ds_maps.h"
#include "files/disk_paths.h"
#include "files/game_folders.h"
#include "files/load_save.h"
#include "files/sandbox.h"
#include "network/http/http_requests.h"
#include "script/builtin_functions.h"
#include "script/errors.h"
#include "script/methods.h"
#include "script/scripts.h"
#include "script/variables.h"
#include "sprite/editing/sprite_adding.h"
#include "system/upcalls.h"
#include "value/arguments.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

// Where the engine's own function takes just what a library passes, the record names it. The others are here.
namespace {

// --- messages, requests and locks ---

void Console_OutputPrintf(const char* format, ...) {
    va_list values;
    va_start(values, format);
    OutputConsole.OutputArguments(format, values);
    va_end(values);
}

int ShowMessage(const char* text) {
    constexpr int OK = 1;
    Runner_ShowMessage(text);
    return OK;
}

int HttpGet(const char* url, int, HTTP_REQ_CONTEXT::CompleteRoutine complete,
            HTTP_REQ_CONTEXT::Routine cleanUp, void* userData) {
    return Http_Get(url, complete, cleanUp, userData);
}

SpriteAddRequest* NewSprite(int32_t* index, int32_t xOrigin, int32_t yOrigin, int32_t frames,
                            int32_t options) {
    SpriteAddRequest* request = Sprite_NewForExtension(xOrigin, yOrigin, frames, options);
    *index = request->sprite;
    return request;
}

void Lock(Mutex* mutex) { mutex->Lock(); }
void Unlock(Mutex* mutex) { mutex->Unlock(); }

bool UnusedFlag = false; // only the runners of other machines set it

// --- buffers, from any thread ---

bool Buffer_GetContent(int index, void** bytes, int* size) {
    ScopedLock lock(g_pBufferMutex);
    const IBuffer* buffer = Buffer_Get(index);
    if (!buffer) return false;
    *bytes = MemoryManager_Alloc(buffer->size, false);
    *size = *bytes ? buffer->size : 0;
    if (*bytes) std::memcpy(*bytes, buffer->data, buffer->size);
    return true;
}

int Buffer_WriteContent(int index, int offset, const void* bytes, int size, bool grow, bool wrap) {
    ScopedLock lock(g_pBufferMutex);
    return Buffer_CopyFromMemory(Buffer_Get(index), bytes, size, 0, size, offset, grow, wrap, false);
}

int Buffer_GetPosition(const IBuffer* buffer) { return buffer->position; }
uint8_t* Buffer_GetData(const IBuffer* buffer) { return buffer->data; }

bool Base64_EncodeChecked(const void* bytes, size_t length, char* text, size_t room) {
    if (length > INT32_MAX || room < 4 || room / 4 - 1 < (length + 2) / 3) return false;
    Base64_Encode(bytes, static_cast<int32_t>(length), text);
    return true;
}

// --- lists, maps and structs ---

template<auto Action, class... Arguments> void WithDsMutex(Arguments... arguments) {
    ScopedLock lock(DsMutex);
    Action(arguments...);
}

void DsMap_AddValue(int index, const char* key, const RValue& value) {
    ScopedLock lock(DsMutex);
    if (CDS_Map* map = DsMaps.Get(index); map && key) map->Add(ScopedValue(key), value);
}

void Struct_Create(RValue& value) {
    Struct_NewValue(value);
    Struct_InitAsObject(value);
}

template<auto Add, class Value> void AddMember(RValue& holder, const char* name, Value value) {
    (holder.object->*Add)(name, value, PROPERTY_NORMAL);
}

RValue* FindMember(RValue& holder, const char* name) {
    return holder.object->HasVar(name) ? holder.object->FindVarByName(name) : nullptr;
}

// Without an array it only counts.
int Struct_GetKeys(RValue& holder, const char** names, int* count) {
    const VariableMap* variables = holder.object->Variables();
    const int room = names && count ? *count : 0;
    int written = 0;
    if (variables)
        for (const VariableMap::Entry& variable : *variables)
            if (written < room) names[written++] = Code_Variable_GetName(variable.key);
    if (count) *count = written;
    return variables ? variables->Count() : 0;
}

RValue* Arg_GetStruct(RValue* args, int index) {
    if (RValue_GetKind(args[index]) == VALUE_OBJECT) return &args[index];
    Error_Raise("%s argument %d incorrect type (%s) expecting a struct (object)", Function_CurrentName(),
                index + 1, RValue_KindName(args[index]));
    return nullptr;
}

// --- files ---

// A path that does not fit becomes the empty one: a part of it would name another file.
void CopyPath(const std::string& path, char* out, int room) {
    if (room > 0) std::strcpy(out, std::ssize(path) < room ? path.c_str() : "");
}
bool LoadSave_BundleFileName(char* out, int room, const char* name) {
    CopyPath(name ? LoadSave_ResolveReadPath(name) : "", out, room);
    return name != nullptr;
}
bool LoadSave_SaveFileName(char* out, int room, const char* name) {
    CopyPath(name ? LoadSave_ResolveSavePath(name) : "", out, room);
    return name != nullptr;
}

const char* GetSaveDirectory() {
    thread_local std::string directory;
    return (directory = Runner_GetSaveDirectory()).c_str();
}

enum Access { READING, WRITING };
template<Access For, bool AsDirectory> void GrantOnce(const char* path) {
    PathList& list = For == READING ? ReadGrants : WriteGrants;
    if (!(AsDirectory ? PathList_HasDirectoryPrefix : PathList_Contains)(list, path))
        PathList_Add(list, path, AsDirectory);
}
bool PathList_IsInReadDirectory(const char* path) { return PathList_HasDirectoryPrefix(ReadGrants, path); }
bool PathList_IsOnWriteList(const char* path) { return PathList_Contains(WriteGrants, path); }
void PathList_AddRead(const char* path, bool isDirectory) { PathList_Add(ReadGrants, path, isDirectory); }
bool IsDirectory(const char* path) { return Path_IsDirectory(path); }

template<class Function> const void* Entry(Function* function) {
    return reinterpret_cast<const void*>(function);
}

} // namespace

WZRunnerInterface RunnerInterface_Make() {
    return {{
        Entry(Console_DebugPrintf), // 0
        Entry(Console_OutputPrintf),
        Entry(ShowMessage),
        Entry(Error_Raise),
        Entry(Code_Alloc),
        Entry(Code_Realloc),
        Entry(MemoryManager_FreePtr),
        Entry(String_Duplicate),
        Entry(Arg_GetBool),
        Entry(Arg_GetFloat),
        Entry(Arg_GetReal), // 10
        Entry(Arg_GetInt32),
        Entry(Arg_GetUint32),
        Entry(Arg_GetInt64),
        Entry(Arg_GetPtr),
        Entry(Arg_GetPtrOrInt),
        Entry(Arg_GetString),
        Entry(RValue_ToBool),
        Entry(RValue_GetReal),
        Entry(RValue_ToPtr),
        Entry(RValue_ToInt64), // 20
        Entry(RValue_ToInt32),
        Entry(RValue_Hash),
        Entry(Array_SetIndexed),
        Entry(Array_GetIndexed),
        Entry(RValue_Assign),
        Entry(RValue_GetKind),
        Entry(RValue_Release),
        Entry(RValue_SetString),
        Entry(Array_CreateFromReals),
        Entry(Script_FindByName), // 30
        nullptr,
        Entry(Code_Function_Find),
        Entry(HttpGet),
        Entry(Http_Post),
        Entry(Http_Request),
        Entry(Sprite_AddCompletion),
        Entry(Sprite_FreeAddRequest),
        Entry(NewSprite),
        Entry(Timing_Time),
        Entry(Timing_SleepPrecise), // 40
        Entry(Mutex_Create),
        Entry(Mutex_Destroy),
        Entry(Lock),
        Entry(Unlock),
        Entry(AsyncEvent_Post),
        Entry(AsyncEvent_PostWithBuffer),
        Entry(DsMap_CreateFromArguments),
        Entry(DsMap_AddReal),
        Entry(DsMap_AddString),
        Entry(DsMap_AddInt64), // 50
        Entry(Buffer_GetContent),
        Entry(Buffer_WriteContent),
        Entry(Buffer_Create),
        &UnusedFlag,
        &NextRequestId,
        Entry(DsList_Create),
        Entry(DsMap_AddList),
        Entry(WithDsMutex<DsList_AddMap, int, int>),
        Entry(DsMap_Clear),
        Entry(WithDsMutex<DsList_Clear, int>), // 60
        Entry(LoadSave_FileExists),
        Entry(LoadSave_BundleFileName),
        Entry(LoadSave_SaveFileExists),
        Entry(LoadSave_SaveFileName),
        Entry(Base64_EncodeChecked),
        Entry(DsList_AddInt64),
        Entry(GrantOnce<READING, true>),
        Entry(GrantOnce<READING, false>),
        Entry(GrantOnce<WRITING, true>),
        Entry(GrantOnce<WRITING, false>), // 70
        Entry(RValue_KindName),
        Entry(DsMap_TryAddBool),
        Entry(DsMap_AddValue),
        Entry(DsMap_Destroy),
        Entry(Struct_Create),
        Entry(AddMember<&WZObjectBase::AddBool, bool>),
        Entry(AddMember<&WZObjectBase::AddReal, double>),
        Entry(AddMember<&WZObjectBase::AddInt, int>),
        Entry(AddMember<&WZObjectBase::Add, const RValue&>),
        Entry(AddMember<&WZObjectBase::AddString, const char*>), // 80
        Entry(PathList_IsInReadDirectory),
        Entry(PathList_IsOnWriteList),
        Entry(PathList_AddRead),
        Entry(IsDirectory),
        Entry(Buffer_Get),
        Entry(Buffer_GetPosition),
        Entry(Buffer_GetData),
        Entry(GetSaveDirectory),
        Entry(AddMember<&WZObjectBase::AddInt, int>),
        Entry(AddMember<&WZObjectBase::AddInt64, int64_t>), // 90
        Entry(FindMember),
        Entry(Struct_GetKeys),
        Entry(Arg_GetStruct),
    }};
}

#include "script/variable_names.h"

#include <cstring>
#include <deque>
#include <string>

#include "core/containers/robin_hood_map.h"
#include "core/quick_hash.h"
#include "script/builtin_variables.h"
#include "script/upcalls.h"
#include "script/variables.h"
#include "value/scoped_value.h"

using namespace variable_names_detail;

constinit std::vector<AskedName> variable_names_detail::Asked;
uint32_t variable_names_detail::FirstNote = 1;

namespace {

constexpr int LAST_DEBUGGER_SCOPE = 4;

struct Name {
    int id;         // -1 for a name that is only built in
    int asked = -1; // its place in Asked
};

struct NameKey {
    static uint32_t Hash(const char* name) { return Hash_Quickly(name); }
    static bool Equal(const char* left, const char* right) { return std::strcmp(left, right) == 0; }
};
using NameMap = CRobinHoodMap<const char*, Name, NameKey>;

struct NameTable {
    void Enter(const char* name, int id) {
        NameMap::Entry* known = ids.Find(name);
        if (!known) return ids.Insert(keys.emplace_back(name).c_str(), {id});
        known->value.id = id;
        if (known->value.asked >= 0) Asked[known->value.asked].ids.named = id;
    }

    std::deque<std::string> names; // by id - 100000; texts never move, messages and objects point to them
    std::deque<std::string> keys;  // of `ids`. An id can be given another name, and keeps the old one as well
    std::vector<ScopedValue> texts, builtInTexts; // of the names that game code was given
    NameMap ids = NameMap();
    int lengthId = -1;
    int declaredCount = 0;
};

NameTable& Names() {
    static NameTable table;
    return table;
}

int Find(const char* name) {
    const NameMap::Entry* found = Names().ids.Find(name);
    return found ? found->value.id : -1;
}

// Its place in Asked; -1 for a name that no variable has so far.
int Ask(const char* name) {
    NameTable& table = Names();
    NameMap::Entry* found = table.ids.Find(name);
    if (!found) {
        if (Variable_BuiltIn_Find(name) < 0) return -1;
        table.Enter(name, -1);
        found = table.ids.Find(name);
    }
    if (found->value.asked < 0) {
        Asked.push_back({{Variable_BuiltIn_Find(name), found->value.id}});
        found->value.asked = static_cast<int>(Asked.size()) - 1;
    }
    return found->value.asked;
}

} // namespace

void Code_Variable_Init() {
    Names() = {};
    FirstNote += static_cast<uint32_t>(Asked.size());
    Asked.clear();
}

void Code_Variable_EndDeclarations() { Names().declaredCount = static_cast<int>(Names().names.size()); }
int Code_Variable_CountDeclared() { return Names().declaredCount; }
int Code_Variable_CountNamed() { return static_cast<int>(Names().names.size()); }
bool Code_Variable_IsDeclared(int id) {
    return id >= FIRST_NAMED_VARIABLE && id - FIRST_NAMED_VARIABLE < Names().declaredCount;
}

int Code_Variable_FindAlloc(const char* name) {
    if (int id = Find(name); id >= 0) return id;
    if (int builtIn = Variable_BuiltIn_Find(name); builtIn >= 0) return builtIn;
    NameTable& table = Names();
    const int id = FIRST_NAMED_VARIABLE + static_cast<int>(table.names.size());
    table.names.emplace_back(name);
    table.Enter(name, id);
    return id;
}

int Code_Variable_FindAddGlobal(const char* name) {
    const int builtIn = Variable_BuiltIn_Find(name);
    return builtIn >= 0 ? builtIn : Code_Variable_FindAlloc(name);
}

int Code_Variable_Lookup(const char* name) { return Find(name); }

VariableIds Code_Variable_FindIds(const char* name) {
    const int place = Ask(name);
    return place < 0 ? VariableIds{-1, -1} : Asked[place].ids;
}

AskedName* variable_names_detail::AskAndNote(const RefString& name) {
    const int place = Ask(name.Text() ? name.Text() : "");
    if (place < 0) return nullptr;
    name.Noted().name = FirstNote + place;
    return &Asked[place];
}

RefString* Code_Variable_ShareName(int id) {
    NameTable& table = Names();
    const bool isBuiltIn = id >= 0 && id < BUILTIN_VARIABLE_LIMIT;
    const size_t position = isBuiltIn ? id : static_cast<size_t>(id) - FIRST_NAMED_VARIABLE;
    if (!isBuiltIn && position >= table.names.size()) return RefString_Create(Code_Variable_GetName(id));
    std::vector<ScopedValue>& texts = isBuiltIn ? table.builtInTexts : table.texts;
    if (position >= texts.size()) texts.resize(position + 1);
    if (texts[position].kind != VALUE_STRING) texts[position] = ScopedValue(Code_Variable_GetName(id));
    texts[position].string->AddRef();
    return texts[position].string;
}

void Code_Variable_AddName(const char* name, int id) {
    NameTable& table = Names();
    const size_t position = id - FIRST_NAMED_VARIABLE;
    if (position >= table.names.size()) table.names.resize(position + 1);
    table.names[position] = name;
    table.texts.clear();
    table.Enter(name, id);
}

int Code_Variable_FindByKind(const char* name, int scopeKind) {
    const int builtIn = Variable_BuiltIn_Find(name);
    if (builtIn >= 0) return builtIn;
    const bool named = scopeKind >= 0 && scopeKind <= LAST_DEBUGGER_SCOPE && scopeKind != 3;
    return named ? Find(name) : -1;
}

const char* Code_Variable_GetName(int id) {
    if (id < FIRST_NAMED_VARIABLE) return Variable_BuiltIn_GetName(id);
    const std::deque<std::string>& names = Names().names;
    const size_t position = id - FIRST_NAMED_VARIABLE;
    return position < names.size() ? names[position].c_str() : "<unknown variable>";
}

int Variable_LengthId() {
    int& id = Names().lengthId;
    if (id < 0) id = Code_Variable_FindAlloc("length");
    return id;
}

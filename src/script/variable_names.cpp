#include "script/variable_names.h"

#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "core/quick_hash.h"
#include "script/upcalls.h"
#include "script/variables.h"

namespace {

constexpr int LAST_DEBUGGER_SCOPE = 4;

struct Name {
    int id;
    std::optional<int> builtIn; // looked up when it is first asked for
};

struct NameTable {
    std::deque<std::string> names; // by id - 100000; texts never move, messages and objects point to them
    std::unordered_map<std::string, Name, QuickTextHash, std::equal_to<>> ids;
    int lengthId = -1;
    int declaredCount = 0;
};

NameTable& Names() {
    static NameTable table;
    return table;
}

int Find(std::string_view name) {
    auto found = Names().ids.find(name);
    return found != Names().ids.end() ? found->second.id : -1;
}

} // namespace

void Code_Variable_Init() { Names() = {}; }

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
    table.ids.emplace(name, Name{id});
    return id;
}

int Code_Variable_FindAddGlobal(const char* name) {
    const int builtIn = Variable_BuiltIn_Find(name);
    return builtIn >= 0 ? builtIn : Code_Variable_FindAlloc(name);
}

int Code_Variable_Lookup(const char* name) { return Find(name); }

VariableIds Code_Variable_FindIds(const char* name) {
    const auto found = Names().ids.find(std::string_view(name));
    if (found == Names().ids.end()) return {Variable_BuiltIn_Find(name), -1};
    Name& known = found->second;
    if (!known.builtIn) known.builtIn = Variable_BuiltIn_Find(name);
    return {*known.builtIn, known.id};
}

void Code_Variable_AddName(const char* name, int id) {
    NameTable& table = Names();
    const size_t position = id - FIRST_NAMED_VARIABLE;
    if (position >= table.names.size()) table.names.resize(position + 1);
    table.names[position] = name;
    table.ids.insert_or_assign(name, Name{id});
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

#include "packer/listing_assembler.h"

#include <bit>
#include <cstring>
#include <map>
#include <set>
#include <sstream>

#include "packer/data_writer.h"
#include "packer/listing_line.h"
#include "script/variable_order.h"
#include "vm/instructions.h"

namespace packer {

namespace {

template<class Value> using Names = std::map<std::string, Value>;

const Names<int> TYPES = {{"d", VMTYPE_DOUBLE},    {"f", VMTYPE_FLOAT},         {"i", VMTYPE_INT32},
                          {"l", VMTYPE_INT64},     {"b", VMTYPE_BOOL},          {"v", VMTYPE_VARIABLE},
                          {"s", VMTYPE_STRING},    {"ds", VMTYPE_DEBUG_STRING}, {"~", VMTYPE_DELETE},
                          {"u", VMTYPE_UNDEFINED}, {"e", VMTYPE_SHORT}};

const Names<int> OPERATORS = {{"conv", VMOP_CONV}, {"mul", VMOP_MUL}, {"div", VMOP_DIV}, {"rem", VMOP_REM},
                              {"mod", VMOP_MOD},   {"add", VMOP_ADD}, {"sub", VMOP_SUB}, {"and", VMOP_AND},
                              {"or", VMOP_OR},     {"xor", VMOP_XOR}, {"neg", VMOP_NEG}, {"not", VMOP_NOT},
                              {"shl", VMOP_SHL},   {"shr", VMOP_SHR}};

const Names<int> BRANCHES = {{"b", VMOP_BRANCH},
                             {"bt", VMOP_BRANCH_TRUE},
                             {"bf", VMOP_BRANCH_FALSE},
                             {"pushenv", VMOP_PUSH_ENV},
                             {"popenv", VMOP_POP_ENV}};

const Names<int> BREAKS = {{"chkindex", VMBREAK_CHECK_INDEX},
                           {"pushaf", VMBREAK_PUSH_ELEMENT},
                           {"popaf", VMBREAK_POP_ELEMENT},
                           {"pushac", VMBREAK_PUSH_ARRAY},
                           {"setowner", VMBREAK_SET_OWNER},
                           {"isstaticok", VMBREAK_IS_STATIC_READY},
                           {"setstatic", VMBREAK_SET_STATIC_READY},
                           {"savearef", VMBREAK_SAVE_REFERENCE},
                           {"restorearef", VMBREAK_RESTORE_REFERENCE},
                           {"isnullish", VMBREAK_IS_NULLISH},
                           {"break", VMBREAK_STOP}};

const Names<int> COMPARISONS = {{"<", 1}, {"<=", 2}, {"==", 3}, {"!=", 4}, {">=", 5}, {">", 6}};
const Names<int> SCRIPT_COMPARISONS = {{"<", 7},   {">", 8},   {"<=", 9},   {">=", 10}, {"in", 11},
                                       {"==", 12}, {"!=", 13}, {"===", 14}, {"!==", 15}};

const Names<int> SCOPES = {{"self", VMKIND_SELF},
                           {"other", VMKIND_OTHER},
                           {"all", VMKIND_ALL},
                           {"none", VMKIND_NONE},
                           {"global", VMKIND_GLOBAL},
                           {"builtin", VMKIND_BUILTIN},
                           {"local", VMKIND_LOCAL},
                           {"own", VMKIND_LOCAL_OR_SELF},
                           {"value", VMKIND_VALUE},
                           {"key", VMKIND_KEY},
                           {"scope", VMKIND_SCOPE_CHAIN},
                           {"outer", VMKIND_LOCALS_CHAIN},
                           {"slot", VMKIND_ARGUMENT_SLOT},
                           {"argument", VMKIND_ARGUMENT},
                           {"static", VMKIND_STATIC}};

const Names<int> FLAGS = {{"arguments-object", 1}, {"keeps-locals", 2}, {"no-locals", 4}};
constexpr int FLAGS_SHIFT = 13;

template<class Value> const Value* Find(const Names<Value>& names, const std::string& name) {
    const auto found = names.find(name);
    return found == names.end() ? nullptr : &found->second;
}

bool IsBuiltInVariable(const std::string& name) {
    static const std::set<std::string> names = [] {
        const VariableOrder order = Variable_Order();
        std::set<std::string> names;
        for (const auto* variables : {&order.ofInstances, &order.ofTheGame})
            for (const VariableName& variable : *variables)
                names.insert(variable.name);
        return names;
    }();
    return names.contains(name);
}

// "push.i.e" in its parts. The types in front are those of the top of the stack.
struct Mnemonic {
    std::string name;
    std::vector<std::string> suffixes;

    explicit Mnemonic(const std::string& text) {
        std::istringstream parts(text);
        std::getline(parts, name, '.');
        for (std::string suffix; std::getline(parts, suffix, '.');)
            suffixes.push_back(suffix);
    }
};

class Assembler {
  public:
    Assembler(const std::string& name, const Listing& listing) : listing(listing) {
        code.name = name;
        current = {.name = name};
    }

    AssembledCode Run() {
        std::istringstream lines(listing.text);
        int number = listing.line;
        int32_t character = 0;
        for (std::string text; std::getline(lines, text);) {
            const std::string file = listing.file.empty() ? code.name : listing.file;
            ListingLine line(file + ":" + std::to_string(++number) + ": ", text);
            const auto offset = static_cast<int32_t>(code.bytes.size());
            if (!line.AtEnd()) Assemble(line);
            if (std::ssize(code.bytes) > offset)
                code.lineTable.insert(code.lineTable.end(), {offset, character});
            character += CountCharacters(text) + 1;
        }
        code.source = listing.text;
        FinishFunction();
        ResolveLabels();
        return std::move(code);
    }

  private:
    struct LabelUse {
        size_t offset;
        std::string label;
        bool isPosition; // a plain number of bytes, not a branch
        ListingLine line;
    };

    // --- lines ---

    void Assemble(ListingLine& line) {
        const std::string word = line.Word();
        if (word.ends_with(':')) {
            if (!labels.emplace(word.substr(0, word.size() - 1), code.bytes.size()).second)
                line.Fail("The label " + word + " stands here for the second time");
            if (!line.AtEnd()) Assemble(line);
            return;
        }
        if (!AssembleDirective(word, line)) AssembleInstruction(word, line);
        line.CheckFinished();
    }

    bool AssembleDirective(const std::string& word, ListingLine& line) {
        if (word == "arguments") {
            current.argumentWord |= static_cast<uint16_t>(line.Whole(0, 0x1FFF));
        } else if (word == "flags") {
            while (!line.AtEnd())
                current.argumentWord |= static_cast<uint16_t>(Choice(FLAGS, line) << FLAGS_SHIFT);
        } else if (word == "function") {
            FinishFunction();
            current = {.name = line.Word(), .offset = static_cast<uint32_t>(code.bytes.size())};
        } else {
            return false;
        }
        return true;
    }

    // What belongs to the piece of code as a whole, or to a function declared in it.
    void FinishFunction() {
        current.localCount = static_cast<uint16_t>(locals.size());
        locals.clear();
        if (current.name == code.name) {
            code.localCount = current.localCount;
            code.argumentWord = current.argumentWord;
        } else {
            code.inner.push_back(current);
        }
    }

    void AssembleInstruction(const std::string& word, ListingLine& line) {
        const Mnemonic mnemonic(word);
        if (mnemonic.name == "push") return AssemblePush(mnemonic, line);
        if (mnemonic.name == "pop") return AssemblePop(mnemonic, line);
        if (mnemonic.name == "call") return AssembleCall(mnemonic, line);
        if (mnemonic.name == "dup") return AssembleDup(mnemonic, line);
        if (mnemonic.name == "set") return Word(VMOP_SET, mnemonic, line, ComparisonOf(line) << 8);
        if (mnemonic.name == "ret") return Word(VMOP_RET, mnemonic, line);
        if (mnemonic.name == "exit") return Word(VMOP_EXIT, mnemonic, line);
        if (mnemonic.name == "popz") return Word(VMOP_DISCARD, mnemonic, line);
        if (mnemonic.name == "pushv") return Word(VMOP_PUSH_KEY, mnemonic, line, VMKIND_KEY & 0xFFFF);
        if (mnemonic.name == "popv") return Word(VMOP_POP_KEY, mnemonic, line, VMKIND_KEY & 0xFFFF);
        if (const int* opcode = Find(OPERATORS, mnemonic.name))
            return Word(*opcode, mnemonic, line, ModeOf(line));
        if (const int* opcode = Find(BRANCHES, word)) return AssembleBranch(*opcode, line);
        if (const int* kind = Find(BREAKS, word))
            return Add(uint32_t{VMOP_BREAK} << 24 | VMTYPE_SHORT << 16 | (*kind & 0xFFFF));
        line.Fail("'" + word + "' is no instruction");
    }

    // --- parts of instructions ---

    static int Choice(const Names<int>& names, ListingLine& line) {
        const std::string word = line.Word();
        if (const int* value = Find(names, word)) return *value;
        line.Fail("'" + word + "' is not known here");
    }

    static int TypeOf(const Mnemonic& mnemonic, size_t place, ListingLine& line) {
        if (place >= mnemonic.suffixes.size()) return 0;
        const int* type = Find(TYPES, mnemonic.suffixes[place]);
        if (!type) line.Fail("'" + mnemonic.suffixes[place] + "' is no type");
        return *type;
    }

    // "script" asks for the rules of script objects; a number stands for itself.
    static uint32_t ModeOf(ListingLine& line) {
        uint32_t bits = line.Take("unsigned") ? 0x8000 : 0;
        if (line.Take("script")) bits |= 1 << 8;
        if (line.Take("mode")) bits |= static_cast<uint32_t>(line.Whole(0, 15)) << 8;
        return bits;
    }

    static uint32_t ComparisonOf(ListingLine& line) {
        const bool scripted = line.Take("script");
        return static_cast<uint32_t>(Choice(scripted ? SCRIPT_COMPARISONS : COMPARISONS, line));
    }

    void Add(uint32_t word) {
        const auto* bytes = reinterpret_cast<const uint8_t*>(&word);
        code.bytes.insert(code.bytes.end(), bytes, bytes + sizeof(word));
    }

    void Word(int opcode, const Mnemonic& mnemonic, ListingLine& line, uint32_t low = 0) {
        const auto first = static_cast<uint32_t>(TypeOf(mnemonic, 0, line));
        const auto second = static_cast<uint32_t>(TypeOf(mnemonic, 1, line));
        Add(static_cast<uint32_t>(opcode) << 24 | second << 20 | first << 16 | low);
    }

    void NameHere(std::vector<NamedOperand>& operands, const std::string& name) {
        operands.push_back({static_cast<uint32_t>(code.bytes.size()), name});
        Add(0);
    }

    // --- variables ---

    struct Variable {
        uint32_t kind = 0; // for the instruction word
        uint32_t operand = VMREF_KIND_IN_WORD | VMREF_NO_INDEX;
        std::string name; // empty: the operand holds a number
    };

    // [&]scope.name, scope.name[] with the index on the stack, or argumentN. One form of "pop" has the value
    // on top.
    Variable ParseVariable(ListingLine& line, bool valueIsLast = false) {
        Variable variable;
        const std::string written = line.Word();
        const bool isReference = written.starts_with('&');
        if (isReference) variable.operand |= VMREF_WANTS_REFERENCE;
        std::string text = written.substr(isReference);
        if (isReference && text.ends_with("[+]")) {
            text.resize(text.size() - 3); // the array grows for the element
        } else if (text.ends_with("[]")) {
            variable.operand &= ~VMREF_NO_INDEX;
            text.resize(text.size() - 2);
        }
        const size_t dot = text.find('.');
        if (dot == text.npos && !text.starts_with("argument"))
            line.Fail("'" + text + "' does not say whose variable it is");
        if (const size_t bracket = text.find_first_of("[]"); bracket != text.npos) {
            const std::string array = (dot == text.npos ? "builtin." : "") + text.substr(0, bracket);
            if (dot != text.npos && text.find('[', bracket + 1) != text.npos)
                line.Fail("Arrays within arrays are reached by &" + array +
                          "[+] with pushac, pushaf and popaf");
            line.Fail("An index is pushed, as the last value, and the variable is then written " + array +
                      "[]");
        }
        const std::string scope = text.substr(0, dot);
        variable.name = dot == text.npos ? text : text.substr(dot + 1);
        if (dot == text.npos) {
            variable.kind = VMKIND_ARGUMENT & 0xFFFF;
        } else if (scope == "target") {
            variable.operand &= ~VMREF_KIND_IN_WORD;
        } else if (IsWholeNumber(scope)) {
            variable.kind = static_cast<uint16_t>(line.Whole(scope, INT16_MIN, INT16_MAX));
        } else if (const int* kind = Find(SCOPES, scope)) {
            variable.kind = static_cast<uint32_t>(*kind) & 0xFFFF;
            if (*kind == VMKIND_LOCAL) locals.insert(variable.name);
            if (*kind == VMKIND_BUILTIN && !IsWholeNumber(variable.name) && !IsBuiltInVariable(variable.name))
                line.Fail("The engine has no variable '" + variable.name + "'");
        } else {
            const char* place = written.ends_with(']') ? ", then the index,"
                                : valueIsLast          ? ", then the value,"
                                                       : " as the last value";
            line.Fail("'" + scope + "' is no scope. If it is an object, push its number" + place +
                      " and use " + (isReference ? "&" : "") + "target" +
                      written.substr(isReference + scope.size()));
        }
        if (IsWholeNumber(variable.name))
            variable.operand |=
                static_cast<uint32_t>(line.Whole(std::exchange(variable.name, ""), 0, VMREF_ID));
        return variable;
    }

    void AddVariable(uint32_t word, const Variable& variable) {
        Add(word | variable.kind);
        if (!variable.name.empty())
            code.variables.push_back({static_cast<uint32_t>(code.bytes.size()), variable.name});
        Add(variable.operand);
    }

    // --- instructions with forms of their own ---

    void AssemblePush(const Mnemonic& mnemonic, ListingLine& line) {
        static const Names<int> NAMED = {
            {"l", VMOP_PUSH_LOCAL}, {"g", VMOP_PUSH_GLOBAL}, {"b", VMOP_PUSH_BUILTIN}};
        const std::string type = mnemonic.suffixes.empty() ? "" : mnemonic.suffixes[0];
        const std::string second = mnemonic.suffixes.size() > 1 ? mnemonic.suffixes[1] : "";
        const int* named = second == "v" ? Find(NAMED, type) : nullptr;
        if (type == "e" || second == "e")
            return Add(uint32_t{VMOP_PUSH_SHORT} << 24 | VMTYPE_SHORT << 16 |
                       static_cast<uint16_t>(line.Whole(INT16_MIN, INT16_MAX, "push.i")));
        if (named || type == "v") {
            const Variable variable = ParseVariable(line);
            // The forms for one scope know no elements.
            const bool isWhole =
                (variable.operand & (VMREF_NO_INDEX | VMREF_WANTS_REFERENCE)) == VMREF_NO_INDEX;
            const int opcode = named && isWhole ? *named : VMOP_PUSH;
            return AddVariable(static_cast<uint32_t>(opcode) << 24 | VMTYPE_VARIABLE << 16, variable);
        }
        AddConstant(TypeOf(mnemonic, 0, line), line);
    }

    void AddConstant(int type, ListingLine& line) {
        Add(uint32_t{VMOP_PUSH} << 24 | static_cast<uint32_t>(type) << 16);
        uint64_t bits = 0;
        switch (type) {
        case VMTYPE_DOUBLE:
            bits = std::bit_cast<uint64_t>(line.Real());
            break;
        case VMTYPE_FLOAT:
            return Add(std::bit_cast<uint32_t>(static_cast<float>(line.Real())));
        case VMTYPE_INT32:
            return AddNumber(line);
        case VMTYPE_INT64:
            bits = static_cast<uint64_t>(line.Whole(INT64_MIN, INT64_MAX));
            break;
        case VMTYPE_BOOL:
            return Add(Choice({{"true", 1}, {"false", 0}}, line));
        case VMTYPE_STRING: {
            const std::string text = line.Word();
            if (!text.starts_with('"')) line.Fail("A text stands between quotes");
            return NameHere(code.texts, text.substr(1));
        }
        case VMTYPE_UNDEFINED:
            return;
        default:
            line.Fail("Nothing of this type can be pushed");
        }
        Add(static_cast<uint32_t>(bits));
        Add(static_cast<uint32_t>(bits >> 32));
    }

    // A number, or the name of something that has one.
    void AddNumber(ListingLine& line) {
        if (line.Take("function")) return NameHere(code.functions, line.Word());
        if (line.Take("position")) {
            uses.push_back({code.bytes.size(), line.Word(), true, line});
            return Add(0);
        }
        if (IsWholeNumber(line.Peek()))
            return Add(static_cast<uint32_t>(line.Whole(INT32_MIN, INT32_MAX, "push.l")));
        NameHere(code.resources, line.Word());
    }

    void AssemblePop(const Mnemonic& mnemonic, ListingLine& line) {
        const auto first = static_cast<uint32_t>(TypeOf(mnemonic, 0, line));
        const auto second = static_cast<uint32_t>(TypeOf(mnemonic, 1, line));
        // The engine would take the next instruction for a half of the operand.
        if (first == VMTYPE_DOUBLE || first == VMTYPE_INT64)
            line.Fail("A variable is stored by pop.v and the type of the value, such as pop.v.i");
        if (first != VMTYPE_SHORT)
            return AddVariable(uint32_t{VMOP_POP} << 24 | second << 20 | first << 16,
                               ParseVariable(line, first == VMTYPE_INT32));
        // The top goes below so many words; then so many are dropped.
        const auto below = static_cast<uint8_t>(line.Whole(0, UINT8_MAX));
        const uint8_t dropped = line.AtEnd() ? 0 : static_cast<uint8_t>(line.Whole(0, UINT8_MAX));
        Add(uint32_t{VMOP_POP} << 24 | second << 20 | first << 16 | uint32_t{dropped} << 8 | below);
    }

    void AssembleCall(const Mnemonic& mnemonic, ListingLine& line) {
        const int type = TypeOf(mnemonic, 0, line);
        if (type == VMTYPE_VARIABLE) return Word(VMOP_CALL_VALUE, mnemonic, line, line.Whole(0, UINT16_MAX));
        if (type != VMTYPE_INT32) line.Fail("A function is called by call.i, and a method by call.v");
        const std::string function = line.Word();
        Word(VMOP_CALL, mnemonic, line, line.Whole(0, UINT16_MAX));
        if (IsWholeNumber(function)) return Add(static_cast<uint32_t>(line.Whole(function, 0, INT32_MAX)));
        NameHere(code.functions, function);
    }

    void AssembleDup(const Mnemonic& mnemonic, ListingLine& line) {
        if (!line.Take("exchange")) {
            const int64_t count = line.AtEnd() ? 1 : line.Whole(1, 0x8000);
            return Word(VMOP_DUP, mnemonic, line, count - 1);
        }
        const int64_t upper = line.Whole(0, 0x7FF), lower = line.Whole(0, 15);
        Word(VMOP_DUP, mnemonic, line, 0x8000 | upper | lower << 11);
    }

    void AssembleBranch(int opcode, ListingLine& line) {
        const uint32_t word = static_cast<uint32_t>(opcode) << 24;
        if (opcode == VMOP_POP_ENV && line.Take("leave")) return Add(word | 0xF00000);
        const uint32_t form = opcode == VMOP_PUSH_ENV && line.Take("struct") ? 0x800000 : 0;
        uses.push_back({code.bytes.size(), line.Word(), false, line});
        Add(word | form);
    }

    void ResolveLabels() {
        for (const LabelUse& use : uses) {
            const size_t* target = Find(labels, use.label);
            if (!target) use.line.Fail("There is no label " + use.label);
            uint32_t word;
            std::memcpy(&word, &code.bytes[use.offset], sizeof(word));
            const auto distance = static_cast<int32_t>(*target - use.offset) / 4;
            word |=
                use.isPosition ? static_cast<uint32_t>(*target) : static_cast<uint32_t>(distance) & 0x7FFFFF;
            std::memcpy(&code.bytes[use.offset], &word, sizeof(word));
        }
    }

    const Listing& listing;
    AssembledCode code;
    InnerFunction current;
    std::set<std::string> locals; // of the current function
    Names<size_t> labels;
    std::vector<LabelUse> uses;
};

} // namespace

AssembledCode AssembleListing(const std::string& name, const Listing& listing) {
    return Assembler(name, listing).Run();
}

} // namespace packer

#include "skeleton/runtime/json_node.h"

#include <algorithm>
#include <cfloat>
#include <climits>
#include <cmath>

#include <json-c/json.h>

namespace rig {

JsonNode JsonNode::Parse(std::string_view text) {
    const std::unique_ptr<json_tokener, void (*)(json_tokener*)> parser(json_tokener_new(),
                                                                        json_tokener_free);
    const std::string ended(text.substr(0, INT_MAX - 1));
    JsonNode node;
    node.path = "skeleton";
    node.value = json_tokener_parse_ex(parser.get(), ended.c_str(), int(ended.size() + 1));
    node.root.reset(node.value, json_object_put);
    if (const json_tokener_error error = json_tokener_get_error(parser.get()); error != json_tokener_success)
        node.Fail(std::string(json_tokener_error_desc(error)) + " at character " +
                  std::to_string(json_tokener_get_parse_end(parser.get())));
    return node;
}

void JsonNode::Fail(const std::string& fault) const { throw DamagedText(path + ": " + fault); }

// --- what is inside ----------------------------------------------------------------------------------------

JsonNode JsonNode::Child(json_object* child, std::string childKey) const {
    JsonNode node;
    node.root = root;
    node.value = child;
    node.path = path + "/" + childKey;
    node.key = std::move(childKey);
    return node;
}

JsonNode JsonNode::operator[](const char* name) const {
    if (value && !json_object_is_type(value, json_type_object)) Fail("an object is expected");
    return Child(json_object_object_get(value, name), name);
}

std::vector<JsonNode> JsonNode::Members() const {
    if (!value) return {};
    if (!json_object_is_type(value, json_type_object)) Fail("an object is expected");
    std::vector<JsonNode> members;
    const json_object_iterator end = json_object_iter_end(value);
    for (auto at = json_object_iter_begin(value); !json_object_iter_equal(&at, &end);
         json_object_iter_next(&at))
        members.push_back(Child(json_object_iter_peek_value(&at), json_object_iter_peek_name(&at)));
    return members;
}

std::vector<JsonNode> JsonNode::Elements() const {
    if (!value) return {};
    if (!json_object_is_type(value, json_type_array)) Fail("a list is expected");
    std::vector<JsonNode> elements;
    for (size_t i = 0; i < json_object_array_length(value); ++i)
        elements.push_back(Child(json_object_array_get_idx(value, i), std::to_string(i)));
    return elements;
}

void JsonNode::NoteOthers(std::initializer_list<std::string_view> known, const char* owners,
                          Unplayed& unplayed) const {
    for (const JsonNode& member : Members())
        if (std::ranges::count(known, member.key) == 0)
            unplayed.insert("\"" + member.key + "\" of " + owners);
}

// --- plain values ------------------------------------------------------------------------------------------

double JsonNode::FiniteNumber(const json_object* number) const {
    const bool isNumber =
        json_object_is_type(number, json_type_double) || json_object_is_type(number, json_type_int);
    if (!isNumber || !(std::abs(json_object_get_double(number)) <= FLT_MAX)) Fail("a number is expected");
    return json_object_get_double(number);
}

float JsonNode::Number(float otherwise) const { return value ? float(FiniteNumber(value)) : otherwise; }

int32_t JsonNode::Integer(int32_t otherwise) const {
    return value ? int32_t(std::clamp<double>(FiniteNumber(value), INT32_MIN, INT32_MAX)) : otherwise;
}

std::vector<float> JsonNode::Numbers() const {
    if (!value) return {};
    if (!json_object_is_type(value, json_type_array)) Fail("a list is expected");
    std::vector<float> numbers(json_object_array_length(value));
    for (size_t i = 0; i < numbers.size(); ++i)
        numbers[i] = float(FiniteNumber(json_object_array_get_idx(value, i)));
    return numbers;
}

bool JsonNode::IsText() const { return json_object_is_type(value, json_type_string); }

std::string JsonNode::Text(const std::string& otherwise) const {
    if (value && !IsText()) Fail("a text is expected");
    return value ? json_object_get_string(value) : otherwise;
}

} // namespace rig

// Code as games write it, beside the same in Lua 5.4: containers, structs, methods, instances and texts. One
// run is a frame's work, and ends with a step of the collector.
#include "lua_peer.h"
#include "object/events.h"
#include "object/instances/instance_services.h"
#include "support/game_program.h"
#include "support/script_pieces.h"
#include "value/collector/object_release.h"

using namespace pieces;

namespace {

const Place i = Local("i"), j = Local("j"), turn = Local("turn"), total = Local("total"),
            item = Local("item"), kept = Local("kept"), first = Argument(0), second = Argument(1),
            x = Self("x"), y = Self("y");

// `prepare` runs once and fills `kept`, which `frame` finds again. Both languages answer `total`.
struct Work {
    const char* name;
    Statements prepare, frame;
    const char *luaPrepare, *luaFrame;
};

std::vector<Work> Works() {
    const Place state = Self("state"), timer = Self("timer"), energy = Self("energy"), mood = Self("mood");
    return {
        {"a list, read and written",
         {Set(kept, Call("ds_list_create")), For(i, 0, 1000, {Do(Call("ds_list_add", {kept, i}))})},
         {For(turn, 0, 100,
              {For(i, 0, Call("ds_list_size", {kept}),
                   {Set(item, Call("ds_list_find_value", {kept, i})), Increase(total, item),
                    Do(Call("ds_list_set", {kept, i, (item + 1) % 1000}))})})},
         "for i = 1, 1000 do kept[i] = i - 1 end",
         "for turn = 1, 100 do for i = 1, #kept do local item = kept[i] total = total + item "
         "kept[i] = (item + 1) % 1000 end end"},
        {"a grid",
         {Set(kept, Call("ds_grid_create", {200, 200}))},
         {For(j, 1, 200,
              {For(i, 1, 200,
                   {Set(item,
                        (Call("ds_grid_get", {kept, i - 1, j}) + Call("ds_grid_get", {kept, i, j - 1}) + i) &
                            255),
                    Do(Call("ds_grid_set", {kept, i, j, item})), Increase(total, item)})})},
         "for i = 1, 200 do kept[i] = {} for j = 1, 200 do kept[i][j] = 0 end end",
         "for j = 2, 200 do for i = 2, 200 do local item = (kept[i - 1][j] + kept[i][j - 1] + i - 1) & 255 "
         "kept[i][j] = item total = total + item end end"},
        {"arrays of arrays",
         {For(i, 0, 200, {For(j, 0, 200, {Set(kept[i][j], i)})})},
         {For(i, 1, 199,
              {For(j, 1, 199,
                   {Set(item,
                        kept[i - 1][j - 1] + kept[i - 1][j + 1] + kept[i + 1][j - 1] + kept[i + 1][j + 1]),
                    Set(kept[i][j], item % 7), Increase(total, item)})})},
         "for i = 1, 200 do kept[i] = {} for j = 1, 200 do kept[i][j] = i - 1 end end",
         "for i = 2, 199 do for j = 2, 199 do local item = kept[i - 1][j - 1] + kept[i - 1][j + 1] + "
         "kept[i + 1][j - 1] + kept[i + 1][j + 1] kept[i][j] = item % 7 total = total + item end end"},
        {"vectors, made and dropped",
         {Set(kept, New("vector", {1, 2}))},
         {Set(item, New("vector", {0, 0})),
          For(i, 0, 5000, {Set(item, CallMethod(item, "plus", {kept})), Increase(total, item("y"))})},
         "Vector = {} Vector.__index = Vector function vector(x, y) return setmetatable({x = x, y = y}, "
         "Vector) end "
         "function Vector:plus(v) return vector(self.x + v.x, self.y + v.y) end kept = vector(1, 2)",
         "local item = vector(0, 0) for i = 1, 5000 do item = item:plus(kept) total = total + item.y end"},
        {"a tree, built and walked",
         {Set(kept, 0)},
         {Set(total, Call("walk", {Call("build", {12})}))},
         "function build(depth) if depth == 0 then return nil end "
         "return {left = build(depth - 1), right = build(depth - 1), depth = depth} end "
         "function walk(n) if n == nil then return 0 end return n.depth + walk(n.left) + walk(n.right) end",
         "total = walk(build(12))"},
        {"constructors that inherit",
         {Set(kept, 0)},
         {For(i, 0, 5000, {Set(item, New("arrow", {i, 2})), Increase(total, item("x") + item("damage"))})},
         "Arrow = {} Arrow.__index = Arrow function place(self, x, y) self.x = x self.y = y end "
         "function arrow(x, y) local self = setmetatable({}, Arrow) place(self, x, y) self.damage = 3 "
         "return self end",
         "for i = 0, 4999 do local item = arrow(i, 2) total = total + item.x + item.damage end"},
        {"methods, made and dropped",
         {Set(kept, 0)},
         {For(i, 0, 5000,
              {Set(item, Call("method", {New("vector", {i, 2}), Function("along")})),
               Increase(total, CallValue(item, {3}))})},
         "",
         "for i = 0, 4999 do local x, y = i, 2 local item = function(k) return x + y * k end "
         "total = total + item(3) end"},
        {"pairs as arrays, made and dropped",
         {Set(kept, 0)},
         {For(i, 0, 10000, {Set(item, Array({i % 7, i})), Increase(total, item[0] + item[1])})},
         "",
         "for i = 0, 9999 do local item = {i % 7, i} total = total + item[1] + item[2] end"},
        {"scripts from a table",
         {Set(kept, Array({Function("order"), Function("scaled")}))},
         {For(i, 0, 10000,
              {Increase(total, Call("script_execute", {kept[i & 1], i, 2}) + CallValue(kept[1], {i}))})},
         "kept = {function(a, b) return a - b end, function(a, k) if k == nil then k = 1 end return a * k "
         "end}",
         "for i = 0, 9999 do total = total + kept[(i & 1) + 1](i, 2) + kept[2](i) end"},
        {"try and catch",
         {Set(kept, 0)},
         {For(i, 0, 10000, {Try({Increase(total, Call("checked", {i}))}, item, {Increase(total, -1)})})},
         "function checked(n) if n % 10 == 0 then error('refused', 0) end return n end",
         "for i = 0, 9999 do local passed, item = pcall(checked, i) total = total + (passed and item or -1) "
         "end"},
        {"a sort with a function",
         {Set(kept, Call("array_create", {2000}))},
         {Set(item, 1), For(i, 0, 2000, {Set(item, (item * 75 + 74) % 65537), Set(kept[i], item)}),
          Do(Call("array_sort", {kept, Function("order")})), Set(total, kept[1000])},
         "",
         "local item = 1 for i = 1, 2000 do item = (item * 75 + 74) % 65537 kept[i] = item end "
         "table.sort(kept, function(a, b) return a < b end) total = kept[1001]"},
        {"a map with new texts as keys",
         {Set(kept, Call("ds_map_create"))},
         {For(i, 0, 10000,
              {Set(item, "key" + Call("string", {i % 3000})), Do(Call("ds_map_set", {kept, item, i})),
               Increase(total, Call("ds_map_find_value", {kept, item}))})},
         "",
         "for i = 0, 9999 do local item = 'key' .. i % 3000 kept[item] = i total = total + kept[item] end"},
        {"members by name",
         {Set(kept, Call("@@NewObject@@"))},
         {Set(item, Array({"sword", "shield", "rope"})),
          For(i, 0, 20000,
              {Do(Call("variable_struct_set", {kept, item[i % 3], i})),
               Increase(total, Call("variable_struct_get", {kept, item[i % 3]}))})},
         "",
         "local item = {'sword', 'shield', 'rope'} for i = 0, 19999 do kept[item[i % 3 + 1]] = i "
         "total = total + kept[item[i % 3 + 1]] end"},
        {"maps as records",
         {Set(kept, Call("ds_list_create")),
          For(i, 0, 300,
              {Set(item, Call("ds_map_create")), Do(Call("ds_map_set", {item, "health", 100})),
               Do(Call("ds_map_set", {item, "harm", i % 7})), Do(Call("ds_list_add", {kept, item}))})},
         {For(turn, 0, 50,
              {For(i, 0, Call("ds_list_size", {kept}),
                   {Set(item, Call("ds_list_find_value", {kept, i})),
                    Set(j, Call("ds_map_find_value", {item, "health"}) -
                               Call("ds_map_find_value", {item, "harm"})),
                    If(j < 0, {Set(j, 100)}), Do(Call("ds_map_set", {item, "health", j})),
                    Increase(total, j)})})},
         "for i = 0, 299 do kept[i + 1] = {health = 100, harm = i % 7} end",
         "for turn = 1, 50 do for i = 1, #kept do local item = kept[i] local j = item.health - item.harm "
         "if j < 0 then j = 100 end item.health = j total = total + j end end"},
        {"a priority queue",
         {Set(kept, Call("ds_priority_create"))},
         {For(i, 0, 3000, {Do(Call("ds_priority_add", {kept, i, i * 7919 % 3001}))}),
          For(i, 0, 3000, {Increase(total, Call("ds_priority_delete_min", {kept}) * i)})},
         "function add(heap, value, rank) local i = #heap + 1 while i > 1 and heap[i // 2].rank > rank do "
         "heap[i] = heap[i // 2] i = i // 2 end heap[i] = {value = value, rank = rank} end "
         "function take(heap) local n = #heap local top, last, i = heap[1], heap[n], 1 heap[n] = nil n = n - "
         "1 "
         "while i * 2 <= n do local c = i * 2 if c < n and heap[c + 1].rank < heap[c].rank then c = c + 1 "
         "end "
         "if heap[c].rank >= last.rank then break end heap[i] = heap[c] i = c end "
         "if n > 0 then heap[i] = last end return top.value end",
         "for i = 0, 2999 do add(kept, i, i * 7919 % 3001) end "
         "for i = 0, 2999 do total = total + take(kept) * i end"},
        {"a checksum of a buffer",
         {Set(kept, Call("buffer_create", {20000, 0, 1})),
          For(i, 0, 20000, {Do(Call("buffer_write", {kept, 1, i * i}))})},
         {For(i, 0, 20000,
              {Set(item, Call("buffer_peek", {kept, i, 1})),
               Set(total, (total * 33 + (item & 127)) & 0xFFFFFF), If(item > 127, {Increase(total, 1)})})},
         "for i = 0, 19999 do kept[i + 1] = string.char(i * i & 255) end kept = table.concat(kept)",
         "local byte = string.byte for i = 1, 20000 do local item = byte(kept, i) "
         "total = (total * 33 + (item & 127)) & 0xFFFFFF if item > 127 then total = total + 1 end end"},
        {"a text that is not ASCII, by positions",
         {Set(kept, Call("string_repeat", {"sch\u00f6ne Gr\u00fc\u00dfe ", 1000}))},
         {For(i, 1, Call("string_length", {kept}) + 1,
              {If(Equal(Call("string_char_at", {kept, i}), " "), {Increase(total, 1)})})},
         "kept = string.rep('sch\u00f6ne Gr\u00fc\u00dfe ', 1000)",
         "for item in kept:gmatch(utf8.charpattern) do if item == ' ' then total = total + 1 end end"},
        {"a thousand instances with states",
         {Set(kept, 0), With("obj_walker", {Set(state, "right")})},
         {For(
             turn, 0, 20,
             {With("obj_walker", {If(Equal(state, "right"), {Increase(x, 1), If(x > 9, {Set(state, "left")})},
                                     {Increase(x, -1), If(x < 1 && !y, {Set(state, "right")})}),
                                  Increase(total, Call("clamp", {x, 2, 8}))})})},
         "for i = 1, 1000 do kept[i] = {x = 0, y = 0, state = 'right'} end "
         "function clamp(v, low, high) return v < low and low or v > high and high or v end",
         "for turn = 1, 20 do for _, e in ipairs(kept) do if e.state == 'right' then e.x = e.x + 1 "
         "if e.x > 9 then e.state = 'left' end else e.x = e.x - 1 if e.x < 1 and e.y == 0 then "
         "e.state = 'right' end end total = total + clamp(e.x, 2, 8) end end"},
        {"a thousand instances with timers",
         {Set(kept, 0), With("obj_walker", {Set(timer, 0), Set(energy, 50), Set(mood, 0)})},
         {For(turn, 0, 20,
              {With("obj_walker",
                    {Increase(timer, 1),
                     If(Equal(mood, 0), {Set(energy, energy - 0.5), If(energy < 10, {Set(mood, 1)})},
                        {Increase(energy, 2), If(energy > 50, {Set(mood, 0)})}),
                     If(timer > 9, {Set(timer, 0), Set(total, total + energy)})})})},
         "for i = 1, 1000 do kept[i] = {timer = 0, energy = 50, mood = 0} end",
         "for turn = 1, 20 do for _, e in ipairs(kept) do e.timer = e.timer + 1 "
         "if e.mood == 0 then e.energy = e.energy - 0.5 if e.energy < 10 then e.mood = 1 end "
         "else e.energy = e.energy + 2 if e.energy > 50 then e.mood = 0 end end "
         "if e.timer > 9 then e.timer = 0 total = total + e.energy end end end"},
        {"a text, cut into words",
         {Set(kept, Call("string_repeat", {"the quick brown fox ", 1000}))},
         {Set(item, ""),
          For(i, 1, 20001,
              {Set(j, Call("string_char_at", {kept, i})),
               If(Equal(j, " "), {Increase(total, Call("string_length", {item})), Set(item, "")},
                  {Increase(item, j)})})},
         "kept = string.rep('the quick brown fox ', 1000)",
         "local item = '' for i = 1, 20000 do local j = kept:sub(i, i) if j == ' ' then total = total + "
         "#item "
         "item = '' else item = item .. j end end"},
    };
}

packer::GameBuilder Game(const std::vector<Work>& works) {
    packer::GameBuilder game;
    game.objects = {{.name = "obj_walker"}};
    game.scripts = {
        {"vector", Body(2, {StaticMethods({"plus"}), Set(x, first), Set(y, second)}), true},
        {"plus", Body(1, {Return(New("vector", {x + first("x"), y + first("y")}))})},
        {"node",
         Body(3, {Set(Self("left"), first), Set(Self("right"), second), Set(Self("level"), Argument(2))}),
         true},
        {"build",
         Body(1, {If(Equal(first, 0), {Return(UNDEFINED)}),
                  Return(New("node", {Call("build", {first - 1}), Call("build", {first - 1}), first}))})},
        {"walk",
         Body(1, {If(Equal(first, UNDEFINED), {Return(0)}),
                  Return(first("level") + Call("walk", {first("left")}) + Call("walk", {first("right")}))})},
        {"arrow",
         Body(2, {Do(Call("vector", {first, second})), Do(Call("@@CopyStatic@@", {Function("vector")})),
                  StaticMethods({"along"}), Set(Self("damage"), 3)}),
         true},
        {"along", Body(1, {Return(x + y * first)})},
        {"scaled", Body(2, {If(Equal(second, UNDEFINED), {Set(second, 1)}), Return(first * second)})},
        {"checked", Body(1, {If(Equal(first % 10, 0), {Do(Call("@@throw@@", {"refused"}))}), Return(first)})},
        {"order", Body(2, {Return(first - second)})},
    };
    for (size_t index = 0; index < works.size(); ++index) {
        const std::string number = std::to_string(index);
        const Place global = Global("kept" + number);
        game.scripts.push_back(
            {"prepare" + number, Body(0, {Joined(works[index].prepare), Set(global, kept)})});
        game.scripts.push_back(
            {"frame" + number, Body(0, {Set(kept, global), Set(global, 0), Set(total, 0),
                                        Joined(works[index].frame), Set(global, kept), Return(total)})});
    }
    return game;
}

} // namespace

int main(int argc, char** argv) {
    const std::vector<Work> works = Works();
    Program program(Game(works));
    GC_StartThread();
    RoomInstances room;
    CurrentInstances = &room;
    ObjectEventLists_Build();
    for (int made = 0; made < 1000; ++made)
        Instance_CreateAtDepth(0, 0, 0, 0);

    LuaPeer lua;
    for (size_t index = 0; index < works.size(); ++index) {
        const Work& work = works[index];
        const std::string number = std::to_string(index);
        program.Call("prepare" + number);
        const auto frame = [&program, number] {
            const double answer = program.Call("frame" + number).real;
            GC_CollectGenerations(-1);
            return answer;
        };
        const std::string chunk = std::string("local kept = {} ") + work.luaPrepare +
                                  " return function() local kept, total = kept, 0 " + work.luaFrame +
                                  " return total end";
        if (!lua.Compare(work.name, frame, chunk)) return 1;
    }
    lua.Run(argc, argv);
    CurrentInstances = nullptr;
}

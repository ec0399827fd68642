#include "builtins/library_calls.h"
#include "script/methods.h"
#include "script/variables.h"
#include "value/objects/properties.h"

namespace {

// A room with two instances of one object. The first one calls the functions.
class Variables : public Library {
  protected:
    Variables() {
        CurrentInstances = &room;
        object = Object_Add();
        for (CInstance*& instance : instances) {
            instance = new CInstance(0, 0, ++LastInstanceID, object, true);
            room.Add(instance);
        }
    }
    ~Variables() override {
        for (CInstance* instance : instances) {
            room.active.Remove(instance);
            instance->Unlink();
        }
        CurrentInstances = nullptr;
    }

    RoomInstances room;
    int object;
    CInstance* instances[2];
    const Value structure = Call("@@NewObject@@", {"x", 1, "name", "ball"});
};

} // namespace

TEST_F(Variables, GlobalOnes) {
    GlobalObject->GetVarByName("touched"); // game code took a reference, and wrote nothing yet
    Check({
        {"variable_global_exists", {"unknown"}, "false"},
        {"variable_global_exists", {"touched"}, "false"},
        {"variable_global_get", {"touched"}, "undefined"},
        {"variable_global_set", {"touched", UNDEFINED}, "undefined"},
        {"variable_global_exists", {"touched"}, "true"},
        {"variable_global_set", {"points", 5}, "undefined"},
        {"variable_global_get", {"points"}, "5"},
        {"variable_global_set", {"score", 5}, "undefined"}, // the engine's own
        {"variable_global_get", {"score"}, "undefined"},
    });
}

TEST_F(Variables, OfStructs) {
    const Value child = Call("@@NewObject@@"), grandchild = Call("@@NewObject@@");
    child.object->SetPrototype(structure.object);
    grandchild.object->SetPrototype(child.object);
    Check({
        {"variable_struct_exists", {structure, "x"}, "true"},
        {"variable_struct_get", {structure, "x"}, "1"},
        {"variable_struct_get", {structure, "y"}, "undefined"},
        {"variable_struct_get", {child, "name"}, "'ball'"},
        {"variable_struct_get", {grandchild, "name"}, "undefined"},
        {"variable_struct_exists", {child, "name"}, "true"},

        {"variable_struct_set", {structure, "speed", 4}, "undefined"},
        {"variable_struct_names_count", {structure}, "3"},
        {"variable_struct_set_pre", {structure, "speed", 5}, "5"},
        {"variable_struct_set_post", {structure, "speed", 6}, "5"},
        {"variable_struct_get", {structure, "speed"}, "6"},
        {"variable_struct_set",
         {structure, "@@secret", 1},
         "error: illegal to use internal names (names that start with @@)"},
        {"variable_struct_remove", {structure, "missing"}, "undefined"},
        {"variable_struct_remove", {structure, "speed"}, "undefined"},
        {"variable_struct_remove", {structure, "x"}, "undefined"},
        {"variable_struct_exists", {structure, "speed"}, "false"},
        {"variable_struct_get_names", {structure}, "['name']"},
        {"variable_struct_get_names", {child}, "[]"},
    });
}

TEST_F(Variables, OfInstances) {
    const Value first = RValue::Object(instances[0]), second = instances[1]->id;
    Check({
        {"variable_instance_set", {second, "hits", 2}, "undefined"},
        {"variable_instance_get", {second, "hits"}, "2"},
        {"variable_instance_set", {second, "x", 30}, "undefined"},
        {"variable_instance_get", {second, "x"}, "30"},
        {"variable_instance_exists", {first, "x"}, "true"},
        {"variable_instance_exists", {first, "hits"}, "false"},
        {"variable_instance_exists", {object, "hits"}, "true"}, // one of the two has it
        {"variable_instance_get_names", {second}, "['hits']"},
        {"variable_instance_names_count", {first}, "0"},

        {"variable_instance_names_count", {999999}, "-1"},
        {"variable_instance_get_names", {999999}, "[]"},
        {"variable_instance_get", {999999, "x"}, "undefined"},
        {"variable_instance_set", {999999, "x", 1}, "undefined"},
        {"variable_instance_set", {first, "id", 1}, "error: unable to set built in variable id\n"},
    });
    EXPECT_EQ(instances[1]->x, 30);
    instances[1]->Set(INSTANCE_DEACTIVATED);
    Check({{"variable_instance_exists", {object, "hits"}, "false"}});
}

TEST_F(Variables, WeakReferences) {
    const Value reference = Call("weak_ref_create", {structure});
    const Value gone = Call("weak_ref_create", {Call("@@NewObject@@")});
    const Value both = ArrayOf({gone, reference}), withNumber = ArrayOf({reference, 5, reference});
    GlobalObject->Add("kept", ArrayOf({structure, both, withNumber}), PROPERTY_NORMAL);
    GC_Collect();
    Check({
        {"weak_ref_alive", {reference}, "true"},
        {"weak_ref_alive", {gone}, "false"},
        {"weak_ref_alive", {5}, "undefined"},
        {"weak_ref_any_alive", {both}, "true"},
        {"weak_ref_any_alive", {both, 0, 1}, "false"},
        {"weak_ref_any_alive", {both, -1, 2}, "false"}, // begins before the array, so only one is in it
        {"weak_ref_any_alive", {both, 5}, "undefined"},
        {"weak_ref_any_alive", {withNumber}, "undefined"},
        {"weak_ref_create", {5}, "error: invalid argument passed to weak_ref_create"},
        {"weak_ref_create", {}, "error: incorrect number of arguments to weak_ref_create"},
        {"weak_ref_alive", {}, "error: incorrect number of arguments to weak_ref_alive"},
        {"weak_ref_any_alive", {}, "error: incorrect number of arguments to weak_ref_any_alive"},
        {"weak_ref_any_alive", {5}, "error: first argument to weak_ref_any_alive is not an array"},
        {"weak_ref_any_alive", {ArrayOf({})}, "error: array passed to weak_ref_any_alive is invalid"},
    });
}

TEST(Methods, BindFunctionsToTheirSelf) {
    Program program(std::vector<packer::Script>{{"get_name", "push.v self.name\nret.v"}});
    const Value ball = Call("@@NewObject@@", {"name", "ball"}), bat = Call("@@NewObject@@", {"name", "bat"});
    const int script = Script_FindByName("get_name");
    int square = -1;
    Code_Function_Find("sqr", square);
    const Value ofBall = Call("method", {ball, script}), ofBat = Call("method", {bat, ofBall});
    const Value unbound = Call("method", {UNDEFINED, script}), builtIn = Call("method", {ball, square});
    const auto call = [](const Value& method) {
        ScopedValue result;
        Script_CallMethod(GlobalObject, GlobalObject, result, 0, method, nullptr);
        return Show(result);
    };
    EXPECT_EQ(call(ofBall), "'ball'");
    EXPECT_EQ(call(ofBat), "'bat'");
    EXPECT_EQ(Call("method_get_self", {ofBat}).object, bat.object);
    Check({
        {"method_get_index", {ofBat}, std::to_string(script)},
        {"method_get_index", {builtIn}, std::to_string(square)},
        {"method_get_index", {ball}, "undefined"},
        {"method_get_index", {ArrayOf({})}, "undefined"},
        {"method_get_self", {unbound}, "undefined"},
        {"method_get_self", {builtIn}, "undefined"}, // built-in functions have no self to be bound to
        {"method", {ball, -1}, "undefined"},
        {"method", {ball, ball}, "undefined"},
        {"method", {ball, 199999}, "undefined"},
        {"method", {-16, script}, "method"},
        {"method", {123456, script}, "error: Unable to find instance for id 123456"},
    });
}

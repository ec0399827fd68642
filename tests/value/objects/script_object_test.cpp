#include "value/object_world.h"

#include <random>
#include <string>
#include <vector>

#include "script/errors.h"
#include "script/variables.h"
#include "value/arguments.h"
#include "value/ref_array.h"
#include "value/text/text_form.h"

namespace {

class ScriptObject : public ObjectWorld {
  protected:
    ~ScriptObject() override { Arg_ResetStringScratch(); }

    static std::string TextOf(WZObjectBase* object) {
        std::string text;
        RValue_AppendAsText(text, RValue::Object(object));
        return text;
    }
};

// An engine struct whose property "size" stands for a number that is not kept in the struct.
class Box : public WZObjectBase {
  public:
    Box() : WZObjectBase(OBJECT_NINE_SLICE) {
        static constexpr ClassMember MEMBERS[] = {{"size", GetSize, SetSize}, {"area", GetArea, nullptr}};
        InitClass(Prototype, "Box", "BoxPrototype", MEMBERS);
    }

    double size = 3;
    static WZObjectBase* Prototype;

  private:
    static Box& Of(CInstance* self) { return *static_cast<Box*>(reinterpret_cast<WZObjectBase*>(self)); }
    static void GetSize(CInstance* self, CInstance*, RValue& result, int, RValue**) {
        result = RValue::Real(Of(self).size);
    }
    static void SetSize(CInstance* self, CInstance*, RValue&, int, RValue** args) {
        Of(self).size = args[0]->real;
    }
    static void GetArea(CInstance* self, CInstance*, RValue& result, int, RValue**) {
        RValue_SetString(result, "nine");
    }
};
WZObjectBase* Box::Prototype = nullptr;

TEST_F(ScriptObject, CellsStayInPlaceAndUnknownNamesHaveNone) {
    WZObjectBase* object = NewStruct(GlobalObject, "object");
    EXPECT_EQ(object->FindVarByName("nobody uses this name"), nullptr);
    object->AddInt("first", 7, PROPERTY_NORMAL);
    RValue* first = object->FindVarByName("first");
    for (int i = 0; i < 100; ++i)
        object->AddInt(std::to_string(i).c_str(), i, PROPERTY_NORMAL);
    object->AddString("", "the empty name", PROPERTY_NORMAL);
    EXPECT_EQ(object->FindVarByName("first"), first);
    EXPECT_EQ(first->real, 7);
    EXPECT_EQ(object->FindVarByName("57")->real, 57);
    EXPECT_STREQ(RValue_GetText(*object->FindVarByName("")), "the empty name");

    EXPECT_FALSE(NewStruct(GlobalObject, "other")->HasVar("first"));
    object->flags &= ~OBJECT_EXTENSIBLE;
    object->AddInt("first", 8, PROPERTY_NORMAL);
    EXPECT_EQ(first->real, 7);
}

// Game code sees the order of a plain hash table, whichever objects share what.
TEST_F(ScriptObject, VariablesComeAndGoAsInATableOfTheirOwn) {
    struct Twin {
        WZObjectBase* object = NewStruct().object;
        CRobinHoodMap<int32_t, RValue*> cells;
    };
    std::mt19937 random(1);
    for (const int ids : {3, 12, 70, 400}) {
        std::vector<Twin> twins(20);
        uint32_t place = 0;
        for (int turn = 0; turn < 60 * ids; ++turn) {
            const size_t which = turn % twins.size();
            auto& [object, cells] = twins[which];
            // Half of them get the same variables in the same order.
            const int id = FIRST_NAMED_VARIABLE + (which % 2 ? random() : turn / twins.size()) % ids;
            const auto* known = cells.Find(id);
            ASSERT_EQ(object->variables.FindAgain(id, place), known ? known->value : nullptr);
            if (!known) {
                cells.Insert(id, &(object->GetOrAddVar(id) = RValue::String(std::to_string(id).c_str())));
            } else if (which % 4 < 2) {
                cells.Remove(id);
                object->RemoveVar(id);
            }
        }
        for (const auto& [object, cells] : twins) {
            ASSERT_EQ(object->Variables()->Count(), cells.Count());
            auto expected = cells.begin();
            for (const VariableMap::Entry& variable : *object->Variables()) {
                ASSERT_EQ(variable.value, (*expected).value);
                ASSERT_EQ(RValue_GetText(*variable.value), std::to_string(variable.key));
                ++expected;
            }
        }
    }
}

TEST_F(ScriptObject, ReadsFromThePrototypeAndWritesToItself) {
    WZObjectBase* prototype = NewStruct(GlobalObject, "prototype");
    WZObjectBase* object = NewStruct(GlobalObject, "object");
    object->SetPrototype(prototype);
    prototype->AddString("name", "inherited", PROPERTY_NORMAL);
    const int id = Code_Variable_Lookup("name");

    EXPECT_EQ(&object->GetVarRef(id), prototype->FindVar(id));
    RValue& own = object->GetVarRefForWrite(id);
    EXPECT_NE(&own, prototype->FindVar(id));
    EXPECT_STREQ(RValue_GetText(own), "inherited");
    RValue_SetString(own, "own");
    EXPECT_STREQ(RValue_GetText(object->GetVarRef(id)), "own");
    EXPECT_STREQ(RValue_GetText(*prototype->FindVar(id)), "inherited");
}

TEST_F(ScriptObject, EngineStructsShowTheirPropertiesThroughOnePrototype) {
    auto* box = new Box;
    GlobalObject->AddObject("box", box, PROPERTY_NORMAL);
    GlobalObject->AddObject("other", new Box, PROPERTY_NORMAL);
    EXPECT_EQ(box->prototype, GlobalObject->FindVarByName("other")->object->prototype);

    EXPECT_EQ(box->GetVarRef(Code_Variable_Lookup("size")).real, 3);
    EXPECT_STREQ(RValue_GetText(box->GetVarRef(Code_Variable_Lookup("area"))), "nine");
    ScopedValue answer;
    JS_PutValue(box, RValue::Real(5), "size");
    JS_GetValue(box, answer, "size");
    EXPECT_EQ(answer.real, 5);
    EXPECT_EQ(box->size, 5);

    Clear(GlobalObject, "box");
    Clear(GlobalObject, "other");
    CollectAll();
    EXPECT_NE(Box::Prototype, nullptr) << "it lives as long as the game";
}

TEST_F(ScriptObject, TellItsMembersAsText) {
    WZObjectBase* object = NewStruct(GlobalObject, "object");
    Struct_InitAsObject(object);
    EXPECT_EQ(TextOf(object), "{  }");
    object->Add("b", RValue::Undefined(), PROPERTY_NORMAL);
    EXPECT_EQ(TextOf(object), "{ b : undefined }");
    object->RemoveVar(Code_Variable_Lookup("b"));
    object->AddObject("itself", object, PROPERTY_NORMAL);
    EXPECT_EQ(TextOf(object), "{ itself : \"Warning: recursive struct found\" }");

    auto* box = new Box;
    GlobalObject->AddObject("box", box, PROPERTY_NORMAL);
    box->AddString("label", "a box", PROPERTY_NORMAL);
    const std::string text = TextOf(box);
    EXPECT_EQ(text.find("{ label : \"a box\", "), 0u) << text;
    EXPECT_NE(text.find("size : 3"), std::string::npos) << text;
}

TEST_F(ScriptObject, SlotsGrowWithWhatIsStoredInThem) {
    WZObjectBase* object = WZObjectBase_Alloc(2, VALUE_UNDEFINED, OBJECT_STRUCT, true);
    GlobalObject->AddObject("object", object, PROPERTY_NORMAL);
    EXPECT_EQ(object->GetSlot(1).kind, VALUE_UNDEFINED);
    object->GrowSlots(1, ScopedValue("text"));
    object->GrowSlots(20, object->slots[1]); // moves the value that is being stored
    EXPECT_EQ(object->slotCount, 21);
    EXPECT_EQ(object->slots[10].kind, VALUE_UNDEFINED);
    EXPECT_STREQ(RValue_GetText(object->slots[20]), "text");
    // A name is no position, and must not be taken for one.
    object->AddInt("name", 1, PROPERTY_NORMAL);
    EXPECT_EQ(object->FindVarByName("name")->real, 1);
}

TEST_F(ScriptObject, ReleasedObjectsLeaveNothingBehind) {
    auto* reference = new CWeakRef;
    GlobalObject->AddObject("reference", reference, PROPERTY_NORMAL);
    std::vector<Box*> boxes(100);
    for (Box*& box : boxes) {
        box = new Box;
        Watch(box);
        GCObjectContainer_Add(box);
    }
    reference->SetTarget(boxes[0]);
    boxes[0]->AddWeakRef(reference);
    GC_SetTargetFrameTime(0);
    GC_CollectGenerations(-1); // stops in the middle of them
    ASSERT_EQ(GC_GetStatistics().frame, 0);
    for (Box* box : boxes) {
        if (box == boxes[0] || box == boxes[99])
            delete box;
        else
            WZObjectBase::Dispose(box);
    }
    EXPECT_EQ(reference->target, nullptr);
    CollectAll();
    EXPECT_EQ(Deaths(), 100);
}

} // namespace

// A small engine for tests of game code: a global object, built-in functions and a "compiled game" whose
// functions are routines of the test.
#pragma once

#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "core/byte_reader.h"
#include "core/memory_manager.h"
#include "packer/data_writer.h"
#include "script/builtin_functions.h"
#include "script/game_code.h"
#include "script/link_record.h"
#include "script/scripts.h"
#include "script/variables.h"
#include "support/runtime_error.h"
#include "value/collector/collector.h"
#include "value/scoped_value.h"

class ScriptWorld : public testing::Test {
  protected:
    ScriptWorld() {
        MemoryManager_Init();
        Code_Variable_Init();
        GlobalObject = GlobalScope = WZObjectBase_Alloc(2, VALUE_UNSET, OBJECT_STRUCT, false);
        ObjectContainer = new GCObjectContainer();
        GlobalObject->AddObject("ObjectContainer", ObjectContainer, 0);
    }
    ~ScriptWorld() override {
        Script_Free();
        Function_FreeAll();
        Error_Reset();
        LinkRecord = {};
        GameCode = {};
        GlobalObject = GlobalScope = nullptr;
        GC_Shutdown();
    }

    // Makes a compiled game of these functions; scripts find them by their place in the list.
    void Compile(std::vector<LinkedEvent> list) {
        functions = std::move(list);
        LinkRecord.events = functions.data();
        LinkRecord.codeEntryCount = static_cast<int32_t>(functions.size());
    }

    // Scripts of these stored names, whose code entries count from 0. An empty name leaves an empty place.
    static void LoadScripts(const std::vector<std::string>& names) {
        packer::DataWriter writer;
        writer.Chunk("SCPT", [&] {
            writer.UInt32(static_cast<uint32_t>(names.size()));
            std::vector<packer::DataWriter::Place> places;
            for (const std::string& name : names) {
                if (name.empty())
                    writer.NoOffset();
                else
                    places.push_back(writer.OffsetToLater());
            }
            size_t next = 0;
            for (size_t index = 0; index < names.size(); ++index) {
                if (names[index].empty()) continue;
                writer.Mark(places[next++]);
                writer.Text(names[index]);
                writer.UInt32(static_cast<uint32_t>(index));
            }
        });
        const std::vector<uint8_t> bytes = writer.Finish();
        ByteReader file(bytes, "test");
        file.Seek(12);
        const uint32_t length = file.ReadUInt32();
        Script_Load(file.Range(16, length, "SCPT"), file);
        Script_Prepare();
    }

    static std::string TextOf(const RValue& value) { return RValue_GetText(value); }

  private:
    std::vector<LinkedEvent> functions;
};

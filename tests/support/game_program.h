// A game that consists of scripts, written as listings, packed and loaded as any other game is. Tests call
// the scripts and look at what they answer. Games with more than scripts come as a GameBuilder.
#pragma once

#include <concepts>
#include <initializer_list>
#include <stdexcept>
#include <string>
#include <vector>

#include "core/memory_manager.h"
#include "object/objects.h"
#include "packer/game_builder.h"
#include "runner/loading/game_data_file.h"
#include "runner/registration/variable_tables.h"
#include "script/builtin_functions.h"
#include "script/builtin_variables.h"
#include "script/code.h"
#include "script/errors.h"
#include "script/scripts.h"
#include "script/variables.h"
#include "value/collector/collector.h"
#include "value/collector/object_release.h"
#include "value/scoped_value.h"
#include "value/text/text_form.h"

// Functions that only tests offer to game code.
struct TestFunction {
    const char* name;
    BuiltinRoutine routine;
};

class Program {
  public:
    explicit Program(std::vector<packer::Script> scripts, std::initializer_list<TestFunction> functions = {})
        : Program(GameOf(std::move(scripts)), functions) {}
    template<std::same_as<packer::GameBuilder> Game> // and nothing that could be taken for a list of scripts
    explicit Program(const Game& game, std::initializer_list<TestFunction> functions = {}) {
        MemoryManager_Init();
        Variable_RegisterBuiltIns();
        file = game.Pack();
        Expect(Code_Load(file.data(), file.size()));
        for (const TestFunction& function : functions)
            Function_Add(function.name, function.routine, -1);
        Expect(LoadGameChunks(file.data(), file.size()));
        Expect(Script_Prepare());
        GC_SetGameRunning(true);
    }
    ~Program() {
        GC_SetGameRunning(false);
        Error_Reset();
        CInstance_FreeIdHash();
        Script_Free();
        Function_FreeAll();
        GlobalScope = nullptr;
        GC_Shutdown();
        GC_Collect();
        GC_ResetGenerations();
        WZObjectBase_FreePools();
        Object_Free();
        Variable_FreeBuiltIns();
    }
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;

    ScopedValue Call(const std::string& script, std::vector<RValue> arguments = {},
                     WZObjectBase* self = nullptr) {
        ScopedValue result;
        ArgumentList list{static_cast<int>(arguments.size()), arguments.data()};
        WZObjectBase* caller = self ? self : GlobalObject;
        Expect(Script_Perform(Script_FindByName(script.c_str()), caller, caller, list.count, result, list));
        return result;
    }
    // As text. What was thrown and not caught reads "error: ..."
    std::string Answer(const std::string& script, std::vector<RValue> arguments = {},
                       WZObjectBase* self = nullptr) {
        try {
            return TextOf(Call(script, std::move(arguments), self));
        } catch (const WZZVLException& error) {
            return std::string("error: ") + error.what();
        }
    }

    static std::string TextOf(const RValue& value) {
        std::string text;
        RValue_AppendAsText(text, value);
        return text;
    }

  private:
    static packer::GameBuilder GameOf(std::vector<packer::Script> scripts) {
        packer::GameBuilder game;
        game.scripts = std::move(scripts);
        return game;
    }
    static void Expect(bool success) {
        if (!success) throw std::runtime_error("The program cannot be loaded or has no such script");
    }

    std::vector<uint8_t> file;
};

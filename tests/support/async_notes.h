// For games of played_game.h: code of an asynchronous event that notes what async_load holds under some keys.
#pragma once

#include "support/played_game.h"

inline std::string NoteAsyncValues(std::initializer_list<std::string> keys) {
    std::string code;
    for (const std::string& key : keys)
        code += "push.s \"" + key + "\"\nconv.s.v\npush.v self.async_load\ncall.i ds_map_find_value 2\n" +
                "pop.v.v global.value\n" + NoteValue("global.value");
    return code;
}

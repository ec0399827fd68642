// A little game that really draws, with a save area of its own. Tests put files there for it to load, and
// look at the picture of its room.
#pragma once

#include "files/load_save.h"
#include "graphics/view/view.h"
#include "support/own_folder.h"
#include "support/pictured_game.h"

class OwnSaveArea : public OwnFolder {
  public:
    template<class Bytes> static void Put(const char* name, const Bytes& bytes) {
        ASSERT_TRUE(LoadSave_WriteFile(name, bytes.data(), bytes.size()));
    }
};

class ShownGame : public OwnSaveArea, public PicturedGame {
  public:
    explicit ShownGame(packer::GameBuilder game) : PicturedGame(std::move(game)) {}

    // Without its alpha, which nobody sees.
    static Picture TakePicture() {
        Picture picture = PictureOf(ApplicationSurface.surface);
        for (uint32_t& pixel : picture.pixels)
            pixel |= 0xFF000000;
        return picture;
    }
};

// The instructions that call a function and drop its answer. Texts stand in double quotes.
inline std::string CallCode(const std::string& function, const std::vector<std::string>& arguments = {}) {
    std::string code;
    for (auto argument = arguments.rbegin(); argument != arguments.rend(); ++argument)
        code += (*argument)[0] == '"' ? "push.s " + *argument + "\nconv.s.v\n"
                                      : "push.d " + *argument + "\nconv.d.v\n";
    return code + "call.i " + function + " " + std::to_string(arguments.size()) + "\npopz.v\n";
}

template<class Action> std::string LogOf(Action action) {
    testing::internal::CaptureStdout();
    action();
    return testing::internal::GetCapturedStdout();
}
